foreach(case shapes coarse fine unequal_resolutions centre_lines separations spread choke center
             normal recombined knockouts shadows_on_grounds pictures_on_pictures underbases
             underbases_of_one_shape artwork_on_white separate_layers varnish_by_panels
             colours_on_overprints picture_below_panel black_panel_below_picture same_look
             frames_of_joined_boxes heat_map any_artwork artwork_keeps_its_inks
             title_on_turned_photograph shadow_on_panel spot_boxes language_versions relief_varnish
             imposed side_by_side signs_beside_roads small_text specks specks_of_shapes
             scans_under_white contours_on_specks specks_and_rich_black specks_on_artwork
             artwork_on_tones dithered_pictures halftones_as_bitmaps lettering_on_worn_scans worn_lettering scanned_logos
             claims_of_scanned_logos fringes scanned_maps specks_beside_solid_areas line_art
             traced_engravings engravings_piece_by_piece rules_of_any_make boxes_of_one_sample
             rich_black_frames line_art_beside_silver scribbles scribbles_beside_pictures
             lines_on_pictures hatching_on_pictures pen_lines_beside_blends networks_on_blends
             opaque_inks tints_of_opaque_inks lettering_on_hatching roads_on_pictures
             touching_cells_on_blends
             shapes_on_joints photographs_in_pieces halves_of_spreads clips_line_by_line
             cut_out_photographs slim_pictures_with_highlights pictures_as_dark_as_their_ground
             rays_in_a_round_blend guilloches_on_blends pen_hatching random_drawings meeting_colours
             crowds gaps_between_areas gaps_within_shapes frames_of_fading_boxes
             contours_beside_crowds caps contours closed_letters letters_that_touch thickened_shapes
             contours_keep_their_colour contours_of_any_make slim_shapes
             black_shadows_on_spot_colours title_bars turned_panels hard_shadows_on_blends
             shadows_of_lettering enlarged_pages covered_tips pasted_prices new_boxes_on_old_ones
             black_panels cased_roads blends_in_letters converted_names parts_of_one_picture
             rims_of_pictures badges copies_of_one_picture copies_of_labels motifs_in_patterns
             lettering_across_cut_outs gold_on_dark_grounds lettering_down_to_silver twisted_ribbons
             boxes_on_brush_strokes rich_black_on_pictures lettering_on_fading_metal
             lines_side_by_side chrome_on_rich_black lettering_across_soft_pictures
             lettering_within_pictures contours_at_frames shapes_that_a_clip_hides tones_of_dots
             cut_swatches hidden_grounds scratch_cards slivers pictures_beside_crowds comics
             white_above_labels joints drawings_as_pictures
             drawings_in_strips maps_beside_photographs)
  add_test(NAME trapping.plates.${case}
           COMMAND ${CMAKE_CURRENT_LIST_DIR}/plates $<TARGET_FILE:runjob> ${case})
  set_tests_properties(trapping.plates.${case} PROPERTIES TIMEOUT 300)
endforeach()
foreach(case clip_art graph bars text_on_colour)
  add_test(NAME trapping.real_files.${case}
           COMMAND ${CMAKE_CURRENT_LIST_DIR}/real_files $<TARGET_FILE:runjob> ${case})
  set_tests_properties(trapping.real_files.${case} PROPERTIES TIMEOUT 300)
endforeach()
add_dependencies(test_trapping ripserver)
tests_need(trapping runjob)
