// The commands of PJL and PCL that stand around the rows of a job.
#pragma once

#include <string>

#include "plugins/jetprint/page_plan.h"

namespace rip::plugin::jetprint {

// Of a page's name in the queue: what the printer shows, and what the spooler does.
std::string printer_job_name(std::string_view page_name);
std::string document_name(std::string_view page_name);

// Each adds to `out`.
void write_pjl_header(std::string& out, std::string_view name, const PagePlan& plan, bool top_bin);
void write_page_setup(std::string& out, const PagePlan& plan, int32_t copies);
void write_short_page_setup(std::string& out, const PagePlan& plan, const PagePlan& first);
// One dot in the last row, or the printer would not give out the sheet.
void write_blank_page(std::string& out, const PagePlan& plan);
// For the front of a sheet whose page is on another. A white dot is enough for the printer.
void write_empty_front(std::string& out, const PagePlan& plan);
void end_pcl_page(std::string& out);
void write_pjl_trailer(std::string& out, std::string_view name);

}  // namespace rip::plugin::jetprint
