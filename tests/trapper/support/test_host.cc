// The test host's side of the trapping interface.
#include "tests/trapper/support/test_host.h"

#include <cstdlib>

#include "plugins/trapper/front/calls.h"

namespace rip::plugin::trapper {
namespace {

// Plays the RIP around the trapper: it sends a scene through the engine's call table, answers the
// engine's callbacks from that scene, and keeps the traps that come back. The callbacks are plain
// functions without captures, so they reach the host through this pointer, and one host can serve
// at a time. `bind` clears the last run, `send_scene` sends parameters and objects, and during
// generation the engine selects an object, builds a path and paints it into that object's marks. A
// handle is an object's index plus 1, which leaves 0 for none.
TestHost* the_host = nullptr;
constexpr int kGridSize = 64;

// Compares the flattened rings, so two clips built separately but with equal outlines count as one
// in `send_object`.
bool same_figure(const Figure& a, const Figure& b) {
  return a.rule == b.rule && a.rings() == b.rings();
}

}  // namespace

struct Callbacks {
  static TestHost& h() { return *the_host; }
  // Handle 0 wraps to an index past the end, so `at` throws for it; callers that may hold 0 must
  // test it first.
  static SceneObject& object(TrapObject handle) { return h().objects.at(handle - 1); }

  // Does the work unless this is the callback to refuse.
  template <typename Work>
  static int32_t answer(Work work) {
    // Each call that gets here moves the countdown on by one. A refused callback leaves the host's
    // state and the out parameters handled by `work` as they were.
    if (h().refused_callback.now()) return 0;
    work();
    return 1;
  }
  template <typename T, typename Value>
  static int32_t answer(T* out, Value value) {
    // The value was worked out before the refusal is decided, so side effects of working it out
    // remain even when the answer is 0.
    return answer([&] { *out = T(value); });
  }

  static void* allocate(size_t size) {
    // The countdown stands first, so requests over the limit are counted too. Subtracting from the
    // limit, instead of adding to the memory in use, can't overflow when the limit is SIZE_MAX.
    if (h().refused_allocation.now() || size > h().memory_limit - h().memory_) return nullptr;
    auto* block = static_cast<TestHost::Block*>(std::malloc(sizeof(TestHost::Block) + size));
    *block = {&h().pool_, h().pool_.next, size};
    // The pool is a ring with `pool_` as its fixed head, so a block is linked and unlinked without
    // a special case for an empty list.
    block->previous->next = block->next->previous = block;
    h().memory_ += size;
    h().peak_memory = std::max(h().peak_memory, h().memory_);
    // The engine gets the memory just behind the header; the header itself isn't counted in
    // `memory_`.
    return block + 1;
  }

  static void release(void* memory) {
    // Steps back from the engine's pointer to the header, so the pointer must be one that
    // `allocate` gave.
    TestHost::Block* block = static_cast<TestHost::Block*>(memory) - 1;
    block->previous->next = block->next;
    block->next->previous = block->previous;
    h().memory_ -= block->size;
    std::free(block);
  }

  static float density(size_t separation, float tint) {
    // A tint covers that share of the paper, and light rather than density is averaged. For a
    // density of 1.7, a tint of 1 gives 1.7 back, but a tint of 0.5 gives about 0.29 and not 0.85.
    return -std::log10(1 - tint * (1 - std::pow(10.0f, -h().ink_density[separation])));
  }
  static bool is_black(size_t separation, float tint) {
    return h().ink_density[separation] >= h().params.black_density_limit &&
           tint >= h().params.black_color_limit;
  }

  // How many separations of a colour pass the test.
  template <typename Test>
  static int count(TrapColour colour, Test test) {
    // Colour 0 skips the loop and passes no test. The test runs for the separations in rising
    // order, which callers use to add up or to remember an index.
    int passed = 0;
    for (size_t i = 0; colour && i < kSeparations; i++)
      passed += test(i, object(colour).colour.tints[i]);
    return passed;
  }
  static int marks_of_type(TrapColour colour, InkType type) {
    // Above 0 leaves out both absent separations, whose tint is negative, and those present with
    // no ink.
    return count(colour, [&](size_t i, float tint) { return tint > 0 && h().ink_type[i] == type; });
  }
  static int marks(TrapColour colour) {
    return count(colour, [](size_t, float tint) { return tint > 0; });
  }
  static float total_density(TrapColour colour) {
    // Colour 0 has no tints to add, as for an image; the high sum keeps it from passing as white
    // under any limit below it.
    float sum = colour ? 0 : 666;
    count(colour, [&](size_t i, float tint) { return tint > 0 && (sum += density(i, tint)); });
    return sum;
  }

  static int32_t paint(FillRule rule, float width) {
    return answer([&] {
      // The mark takes a copy of the path, so the engine may begin a new one, and shares the clips
      // by pointer. The rule comes from the paint call and not from `path_`.
      object(h().selected_)
          .marks.push_back({{h().path_.elements, rule}, h().trap_colour_, width, h().clips_});
    });
  }
  static int32_t clip(FillRule rule) {
    return answer([&] {
      h().clips_.push_back(std::make_shared<Figure>(Figure{h().path_.elements, rule}));
    });
  }

  static void fill_in_output(trap_callback_table& t) {
    t.trapcb_select_object = [](void*, TrapObject handle) {
      return answer(&h().selected_, handle);
    };
    t.trapcb_trap_begin = [](void*, int32_t) { return answer(&h().path_, Figure()); };
    t.trapcb_newpath = [](void*) { return answer(&h().path_, Figure()); };
    t.trapcb_moveto = [](void*, double x, double y) {
      return answer([&] { h().path_.move({x, y}); });
    };
    t.trapcb_lineto = [](void*, double x, double y) {
      return answer([&] { h().path_.line({x, y}); });
    };
    t.trapcb_curveto = [](void*, double x1, double y1, double x2, double y2, double x3, double y3) {
      return answer([&] { h().path_.curve({x1, y1}, {x2, y2}, {x3, y3}); });
    };
    t.trapcb_closepath = [](void*) { return answer([] { h().path_.close(); }); };
    t.trapcb_stroke = [](void*, float width) {
      // A width of 0 would make the mark a fill, so it is turned down here, without moving the
      // countdown of refusals.
      return width > 0 ? paint(FillRule::nonzero, width) : 0;
    };
    t.trapcb_fill = [](void*) { return paint(FillRule::nonzero, 0); };
    t.trapcb_eofill = [](void*) { return paint(FillRule::even_odd, 0); };
    t.trapcb_clip = [](void*) { return clip(FillRule::nonzero); };
    t.trapcb_eoclip = [](void*) { return clip(FillRule::even_odd); };
    t.trapcb_clipsave = [](void*) {
      // Saves just the number of clips: clips are added at the end, so cutting the list back to
      // that length restores it.
      return answer([] { h().saved_clips_.push_back(h().clips_.size()); });
    };
    t.trapcb_cliprestore = [](void*) {
      return answer([] {
        // `at` with size - 1 throws when there is no save to restore, where `back` would be
        // undefined.
        h().clips_.resize(h().saved_clips_.at(h().saved_clips_.size() - 1));
        h().saved_clips_.pop_back();
      });
    };
    t.trapcb_set_trap_color = [](void*, const SpreadColor* colour) {
      return answer([&] {
        std::copy_n(colour->values(), kSeparations, h().trap_colour_.tints.begin());
        h().trap_colour_.overprint = colour->overprint;
      });
    };
  }

  static void fill_in_objects(trap_callback_table& t) {
    t.trapcb_glyph_bbox = [](TrapGlyph glyph, double* out) {
      const GPS_box box = object(glyph).figure.box();
      return answer([&] { std::ranges::copy(std::array{box.x0, box.y0, box.x1, box.y1}, out); });
    };
    t.trapcb_glyph_outline = [](TrapGlyph glyph, double dx, double dy) -> int32_t {
      // Counted even if the callback is then refused. The outline goes back through the engine's
      // own path calls while the engine is still waiting in this callback.
      h().outlines_sent++;
      return !h().refused_callback.now() && h().send_path(object(glyph).figure.moved(dx, dy));
    };
    t.trapcb_glyph_value = [](TrapGlyph glyph, float* size) {
      return answer(size, object(glyph).text_size);
    };
    t.trapcb_object_index = [](void*, TrapObject handle) { return int32_t(handle); };
    t.trapcb_object_set_prim = [](void*, TrapObject handle, TrapPrimitive primitive) {
      return answer(&object(handle).primitive, primitive);
    };
    t.trapcb_find_object = [](void*, const double* box, TrapObject after, TrapPrimitive* found) {
      const std::vector<TrapObject>& near = h().objects_near({box[0], box[1], box[2], box[3]});
      // The list is sorted, so this finds the next object above `after`. With handles 2, 5 and 9
      // near the box, 5 leads to 9, and 9 leads to the answer 0, which ends the walk.
      const auto next = std::ranges::upper_bound(near, after);
      return answer(found, next == near.end() ? 0 : object(*next).primitive);
    };
    t.trapcb_object_bbox = [](void*, TrapObject handle, double* x0, double* y0, double* x1,
                              double* y1) {
      const GPS_box& box = object(handle).box;
      return answer([&] { *x0 = box.x0, *y0 = box.y0, *x1 = box.x1, *y1 = box.y1; });
    };
  }

  static void fill_in_inks(trap_callback_table& t) {
    t.trapcb_separation_count = [](void*, int32_t* out) { return answer(out, kSeparations); };
    t.trapcb_tint_density = [](void*, int32_t i, float tint, float* out) {
      return answer(out, density(i, tint));
    };
    t.trapcb_density_tint = [](void*, int32_t i, float wanted, float* out) {
      // The inverse of `density`: the wanted absorption as a share of what the full ink absorbs.
      return answer(out,
                    (1 - std::pow(10.0f, -wanted)) / (1 - std::pow(10.0f, -h().ink_density[i])));
    };
    t.trapcb_tint_is_black = [](void*, int32_t i, float tint, int32_t* out) {
      return answer(out, is_black(i, tint));
    };
    t.trapcb_separation_step_limit = [](void*, int32_t, float* out) {
      return answer(out, h().params.step_limit);
    };
    t.trapcb_separation_color_scaling = [](void*, int32_t, float* out) {
      return answer(out, h().params.trap_color_scaling);
    };
  }

  // A colour's handle is that of an object which has it.
  static void fill_in_colours(trap_callback_table& t) {
    t.trapcb_object_color = [](void*, TrapObject handle, TrapColour* out) {
      const SceneObject& one = object(handle);
      // Relies on the order of `Kind`: images and vignettes come last, and get 0 for having no
      // single colour.
      if (one.kind >= SceneObject::kImage) return answer(out, 0);
      const auto key = std::pair(one.colour.tints, one.colour.overprint);
      // The first object asked about lends its handle to the colour, and later ones with equal
      // tints and overprint get the same handle. Equal colours can thus be compared by handle.
      return answer(out, h().colours_.try_emplace(key, handle).first->second);
    };
    t.trapcb_color_is_black = [](void*, TrapColour c, int32_t* out) {
      return answer(out, count(c, is_black) > 0);
    };
    t.trapcb_color_is_white = [](void*, TrapColour c, int32_t* out) {
      return answer(out, total_density(c) < h().params.white_density_limit);
    };
    t.trapcb_color_density = [](void*, TrapColour c, float* out) {
      return answer(out, total_density(c));
    };
    t.trapcb_color_lacks_opaque = [](void*, TrapColour c, int32_t* out) {
      return answer(out, marks_of_type(c, InkType::opaque) == 0);
    };
    t.trapcb_color_has_opaque = [](void*, TrapColour c, int32_t* out) {
      return answer(out, marks_of_type(c, InkType::opaque) > 0);
    };
    t.trapcb_color_has_nontransparent = [](void*, TrapColour c, int32_t* out) {
      return answer(out, marks(c) > marks_of_type(c, InkType::transparent));
    };
    t.trapcb_color_only_transparent = [](void*, TrapColour c, int32_t* out) {
      const auto other = [](size_t i, float tint) {
        // At least 0, not above 0: an ink of another type that is present with no tint also counts
        // against the colour. The test of `c` below is needed because colour 0 would otherwise
        // pass with a count of 0.
        return tint >= 0 && h().ink_type[i] != InkType::transparent;
      };
      return answer(out, c && count(c, other) == 0);
    };
    t.trapcb_color_knocks_out = [](void*, TrapColour c, int32_t* out) {
      // The count comes first because it is 0 for colour 0, which keeps `object` from being asked
      // for handle 0.
      return answer(out, count(c, [](size_t, float tint) { return tint < 0; }) > 0 &&
                             object(c).colour.overprint);
    };
    t.trapcb_color_is_super_black = [](void*, TrapColour c, int32_t* out, int32_t* black) {
      *black = -1;
      // Run for its side effect: the highest black separation is the one left in `black`, or -1 if
      // there is none. With black ink alone `marks` is 1, so a second ink must print for the
      // answer to be yes.
      count(c, [&](size_t i, float tint) { return is_black(i, tint) && (*black = int32_t(i)); });
      return answer(out, *black >= 0 && marks(c) > 1);
    };
    t.trapcb_color_value = [](void*, TrapColour c, int32_t i, float* tint, int32_t* present) {
      *tint = c ? object(c).colour.tints.at(size_t(i)) : kNo;
      return answer(present, *tint >= 0);
    };
  }

  static trap_callback_table table() {
    trap_callback_table t = {};
    t.trapcb_alloc = allocate;
    t.trapcb_free = release;
    t.trapcb_error = [](int32_t kind, int32_t number) { h().errors.emplace_back(kind, number); };
    // Gives 0 until the countdown runs out, then `poll_answer` once, then 0 again.
    t.trapcb_poll = [] { return h().refused_poll.now() ? h().poll_answer : 0; };
    fill_in_output(t);
    fill_in_objects(t);
    fill_in_inks(t);
    fill_in_colours(t);
    return t;
  }
};

TestHost::TestHost(int size, double dpi) : size(size), dpi(dpi), binder(bind_trapper) {
  the_host = this;
  // The paper is handle 1. Its spot tints are 0 and not absent, so it covers all six separations.
  // It is added before `bind`, which works out its box.
  add(rectangle(0, 0, size, size), {{0, 0, 0, 0, 0, 0}}, SceneObject::kRectangle);
  bind();
  calls->trap_reset();
}

TestHost::~TestHost() {
  drop_pool();
}

SceneObject& TestHost::add(const Figure& figure, const Colour& colour, SceneObject::Kind kind) {
  // A deque keeps references to its elements valid when it grows at the end, so a test may hold on
  // to earlier objects. The box is filled in by the next `bind`.
  return objects.emplace_back(SceneObject{kind, figure, colour});
}

SceneObject& TestHost::add_glyph(const Figure& figure, GPS_point origin, const Colour& colour) {
  SceneObject& glyph = add(figure, colour, SceneObject::kGlyph);
  glyph.origin = origin;
  // Taken after the object is added, so it equals the glyph's own handle and differs from one
  // glyph to the next.
  glyph.glyph_index = int32_t(objects.size());
  return glyph;
}

void TestHost::drop_pool() {
  while (pool_.next != &pool_) Callbacks::release(pool_.next + 1);
}

void TestHost::bind() {
  colours_.clear();
  // The table holds no state of a host, so one serves them all for the whole run.
  static const trap_callback_table kTable = Callbacks::table();
  drop_pool();
  trapping_binding binding;
  binding.countdown = &countdown;
  binding.callbacks = &kTable;
  // Without a successful binding of the expected version `calls` is null, and must not be used.
  calls = binder(binding) && binding.version == trapping_binding::kVersion ? binding.functions
                                                                           : nullptr;
  // Cleared after binding, so errors reported during it are dropped too. `peak_memory` is left
  // alone and covers all runs of this host.
  errors.clear();
  clips_.clear();
  saved_clips_.clear();
  grid_.clear();
  searches_.clear();
  for (SceneObject& object : objects) {
    const GPS_box box = object.outline().box();
    // Rounded outwards to whole pixels: 10.2 to 19.7 becomes 10 to 20.
    object.box = {std::floor(box.x0), std::floor(box.y0), std::ceil(box.x1), std::ceil(box.y1)};
    object.primitive = 0;
    object.marks.clear();
  }
}

const std::vector<TrapObject>& TestHost::objects_near(const GPS_box& box) {
  const auto for_each_cell = [&](const GPS_box& area, auto each) {
    const auto cell = [&](double v) {
      // Scales a coordinate to a cell and holds it on the grid. On a page of 120, 30 falls in cell
      // 16, and 120 would give 64 but is held at 63.
      return int(std::clamp(v * kGridSize / size, 0.0, kGridSize - 1.0));
    };
    for (int y = cell(area.y0); y <= cell(area.y1); y++) {
      for (int x = cell(area.x0); x <= cell(area.x1); x++) each(grid_[size_t(y * kGridSize + x)]);
    }
  };
  // For a small scene a look at each object will do. The grid is built once and lasts until
  // `bind`, so objects added in between aren't in it.
  if (objects.size() > 50 && grid_.empty()) {
    grid_.resize(kGridSize * kGridSize);
    for (size_t i = 0; i < objects.size(); i++) {
      for_each_cell(objects[i].box, [&](std::vector<TrapObject>& cell) { cell.push_back(i + 1); });
    }
  }
  // A walk asks again and again with one box, and other walks come between.
  auto search = std::ranges::find(searches_, box, &decltype(searches_)::value_type::first);
  if (search == searches_.end()) {
    std::vector<TrapObject> near;
    for (size_t i = 0; grid_.empty() && i < objects.size(); i++) near.push_back(i + 1);
    if (!grid_.empty()) {
      for_each_cell(box,
                    [&](const auto& cell) { near.insert(near.end(), cell.begin(), cell.end()); });
    }
    // An object lies in each cell that its box touches and may have been gathered several times.
    // Sorting brings the copies together for `unique`, and the search in `trapcb_find_object`
    // needs the order.
    std::ranges::sort(near);
    near.erase(std::unique(near.begin(), near.end()), near.end());
    // Cells are coarse, so boxes are compared exactly here. Objects without a primitive are left
    // out as they stand at the time of this search, since the list is then kept.
    std::erase_if(near, [&](TrapObject i) {
      return !objects[i - 1].primitive || !objects[i - 1].box.meets(box);
    });
    // Holds four lists and overwrites the last, which the rotation below makes the one unused for
    // longest. The rotation also moves lists about, so a returned reference must be used up before
    // the next call.
    searches_.resize(4);
    searches_.back() = {box, std::move(near)};
    search = searches_.end() - 1;
  }
  std::rotate(searches_.begin(), search, search + 1);
  return searches_.front().second;
}

bool TestHost::send_path(const Figure& figure) {
  // Stops at the first call that the engine refuses.
  return std::ranges::all_of(figure.elements, [&](const GPS_pathelement& e) {
    if (e.kind == SegmentKind::moveto) return calls->trap_moveto(e.to.x, e.to.y);
    if (e.kind == SegmentKind::lineto) return calls->trap_lineto(e.to.x, e.to.y);
    if (e.kind == SegmentKind::closepath) return calls->trap_closepath();
    return calls->trap_curveto(e.control1.x, e.control1.y, e.control2.x, e.control2.y, e.to.x,
                               e.to.y);
  });
}

bool TestHost::send_object(size_t index, std::vector<Figure>& open_clips) {
  const SceneObject& object = objects[index];
  // The number of outer clips that this object shares with the last one. With A and B open and A
  // and C wanted, it is 1: B is ended, A stays open, and C is begun.
  const auto kept =
      std::ranges::mismatch(open_clips, object.clips, same_figure).in1 - open_clips.begin();
  for (; open_clips.size() > size_t(kept); open_clips.pop_back()) {
    if (!calls->trap_end_clip()) return false;
  }
  while (open_clips.size() < object.clips.size()) {
    // The index is read before the list grows, so it names the first clip not yet open.
    const Figure& clip = open_clips.emplace_back(object.clips[open_clips.size()]);
    if (!calls->trap_newpath() || !send_path(clip) || !calls->trap_clip(int32_t(clip.rule)))
      return false;
  }
  if (!calls->trap_set_object(index + 1)) return false;
  const GPS_box box = object.figure.box();
  switch (object.kind) {
    case SceneObject::kPath:
      return calls->trap_newpath() && send_path(object.figure) &&
             calls->trap_fill(object.stroke_width, int32_t(object.figure.rule));
    case SceneObject::kRectangle:
      return calls->trap_rectfill(object.stroke_width, box.x0, box.y0, box.width(), box.height());
    case SceneObject::kGlyph:
      return calls->trap_show_glyph(object.glyph_index, index + 1, object.origin.x,
                                    object.origin.y);
    case SceneObject::kVignette:
      return calls->trap_newpath() && send_path(object.figure) && calls->trap_vignette();
    case SceneObject::kImage:
      break;
  }
  // An image goes as four corners cut to whole pixels, so its figure must have a first ring of at
  // least four points.
  const Ring p = object.figure.rings()[0];
  const TrapImageCorners corners = {int32_t(p[0].x), int32_t(p[0].y), int32_t(p[1].x),
                                    int32_t(p[1].y), int32_t(p[2].x), int32_t(p[2].y),
                                    int32_t(p[3].x), int32_t(p[3].y)};
  return calls->trap_image(&corners);
}

bool TestHost::send_scene() {
  // Throws away the marks and boxes of the last run, so a scene can be sent again after changes.
  bind();
  if (!calls->trap_reset()) return false;
  if (after_reset) after_reset();
  if (!calls->trap_set_resolution(dpi, dpi) || !calls->trap_set_params(&params) ||
      !calls->trap_begin_area(0, 0, size, size) || !calls->trap_rectclip(0, 0, size, size)) {
    return false;
  }
  std::vector<Figure> open_clips;
  for (size_t i = 0; i < objects.size(); i++) {
    if (!send_object(i, open_clips)) return false;
  }
  // One round more than there are object clips, for the page's own clip from `trap_rectclip`: two
  // still open make three ends.
  for (size_t i = 0; i <= open_clips.size(); i++) {
    if (!calls->trap_end_clip()) return false;
  }
  return calls->trap_prepare();
}

std::vector<Mark> TestHost::marks() const {
  std::vector<Mark> all;
  for (const SceneObject& object : objects)
    all.insert(all.end(), object.marks.begin(), object.marks.end());
  return all;
}

}  // namespace rip::plugin::trapper
