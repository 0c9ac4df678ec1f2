// A job that has left its save leaves the server's level as it likes, and each page setup makes its
// own ground there: what is printed behind it looks as on a fresh server.
#include "app/shell/jobs/job_requests.h"
#include "app/shell/jobs/job_sources.h"
#include "app/shell/output/throughput.h"
#include "tests/managers/office.h"
#include "tests/tools/page_buffer_reader.h"

namespace rip {
namespace {

class LastingJobs : public Office {
 protected:
  // The factory settings are rewritten before a test's first run, so the server starts with these
  // page setups.
  LastingJobs() {
    server_.add_plugin("softscreen", "Screenin");
    const std::string styles = "Config/Factory Settings/Devices/DevCSS/TIFF";
    FwCfgNode root;
    FwCfgError cause;
    EXPECT_EQ(FwCfgParse(server_.dv.read(styles), root, cause), FwCfgResult::ok);
    // Positions are fixed by the factory file: its second member is the list of styles, and entry
    // 4 is the one to copy. Another order there would copy the wrong style.
    FwCfgNode& list = root.members.at(1);
    // The copy gets a number of its own, 7, by which "Joined" below picks it, and differs from the
    // original in recombining separations.
    list.members.push_back(list.members.at(4));  // the plates
    *FwCfgNodeFind(list.members.back(), "InternalID") = FwCfgNode(7);
    *FwCfgNodeFind(list.members.back(), "RecombineSeparations") = FwCfgNode(true);
    server_.dv.write(styles, FwCfgFormat(root));
    const std::string board = "/AccelerationEnabled true /Device (softscreen) /ScreenOnOutput ";
    // The map yields its entries sorted by name, so setups_ and the jobs queued from it follow
    // that order.
    for (const auto& [name, keys] : std::map<std::string, std::string>{
             {"Gray, 1 bit", "/CSSID 1"},
             {"Gray", "/CSSID 2"},
             {"RGB", "/CSSID 3"},
             {"CMYK", "/CSSID 4"},
             {"Little black", "/CSSID 4 /BlackGenType (Light) /MaxInk 2.4 /OverprintBlack true"},
             {"Plates", "/CSSID 5"},
             {"Planes", "/CSSID 6"},
             {"Joined", "/CSSID 7"},
             {"Board", "/CSSID 1 " + board + "false"},
             {"Late board", "/CSSID 1 " + board + "true"}}) {
      const std::string plates = "Config/Factory Settings/Page Setups/Plates";
      // Each setup is Plates with some keys replaced. At 72 dpi the page buffers stay small enough
      // to compare sample by sample.
      server_.dv.write("Config/Factory Settings/Page Setups/" + name,
                       Server::changed(server_.dv.read(plates),
                                       keys + " /HWResolution [72 72] /FrequencyIndex 0"));
      setups_.push_back(name);
    }
  }

  // Queues the file and starts the queue without waiting. The job number returned is what ties
  // page buffers to their setup.
  int32_t queue(const std::string& file, const std::string& setup) {
    int32_t number = 0;
    op->run([&] {
      number = QueueJob("%os%" + file, setup);
      StartJobQueue(kRequestSource);
    });
    return number;
  }

  // What the job gives with each page setup.
  std::map<std::string, std::string> pages_of(const std::string& job) {
    std::map<int32_t, std::string> setup_of;
    std::map<std::string, std::string> pages;
    server_.dv.write("next.ps", "%!\n" + job);
    // The same file is queued once for each setup, and only then are the jobs waited for.
    for (const std::string& setup : setups_) setup_of[queue("next.ps", setup)] = setup;
    finish_jobs();
    for (const std::string& name : server_.files("PageBuffers", ".PGB")) {
      PageBufferReader page(server_.dv / ("PageBuffers/" + name));
      const auto setup = setup_of.find(page.number("JobNumber"));
      // The folder may also hold pages of earlier rounds and of the lasting jobs themselves; their
      // numbers are not in the map.
      if (setup == setup_of.end()) continue;
      std::string& seen = pages[setup->second];
      // Plates of one job are appended in the order of the files, so a missing, extra or renamed
      // plate shows up as well as a wrong sample.
      seen += page.text("ColorName") + " " + std::to_string(page.width());
      std::vector<uint8_t> samples;
      for (int y = 0; y < page.height(); ++y) {
        page.read_samples(y, samples);
        seen.append(samples.begin(), samples.end());
      }
    }
    return pages;
  }

  std::vector<std::string> setups_;
};

TEST_F(LastingJobs, LeaveNothingOnTheNextPages) {
  // Each job changes a different part of the state: marks left on the page, device parameters,
  // halftones, transfer and black generation, user and system parameters, overprint and trapping.
  const struct {
    const char *setup, *job;
  } kKinds[] = {
      {"RGB", "10 10 30 30 rectfill showpage"},
      {"Plates", "10 10 30 30 rectfill showpage 5 5 5 5 rectfill"},
      {"Board", "10 10 30 30 rectfill showpage"},
      {"Late board", "10 10 30 30 rectfill showpage"},
      {"Joined", "%%PlateColor: Cyan\n10 10 30 30 rectfill showpage"},
      {"CMYK",
       "<< /PageSize [40 40] /ProcessColorModel /DeviceRGB /MirrorPrint true /NegativePrint true "
       "/NumCopies 2 /Collate true /TrimPage true /Scaling [2 2] >> setpagedevice showpage"},
      {"Plates",
       "10 20 { pop } setscreen << /HalftoneType 1 /Frequency 9 /Angle 9 /SpotFunction { pop } "
       "/TransferFunction { sqrt } >> sethalftone 10 10 30 30 rectfill showpage"},
      {"Little black",
       "{ sqrt } settransfer { pop 0.3 } setblackgeneration { pop 0 } setundercolorremoval "
       "10 10 30 30 rectfill showpage"},
      {"CMYK",
       "<< /OverprintBlack true /OverprintProcess false /OverprintWhite true "
       "/IgnoreSetBlackGeneration true /VignetteReplacement true >> setuserparams "
       "<< /AutoShowpage false /OverrideFrequency 9 /OverrideAngle 9 /PoorPattern true "
       "/AccurateScreens true /ScreenRotate true >> setsystemparams 10 10 30 30 rectfill showpage"},
      {"CMYK",
       "true setoverprint << /TrapWidth 5 >> settrapparams 3 5 sethalftonephase "
       "<< /DetectSeparation true /Separation (Cyan) >> setsystemparams "
       "10 10 30 30 rectfill showpage"},
  };
  // Colours are set in CMYK, RGB and gray, with overprint, so that leftovers in any of these show.
  // There is no showpage at the end: an /AutoShowpage false left behind would cost the page.
  const std::string kJob =
      "0.3 0.2 0.1 0 setcmykcolor 0 0 40 144 rectfill 0.4 0.5 0.6 setrgbcolor 20 20 50 50 rectfill "
      "true setoverprint 0 setgray 10 10 40 20 rectfill 0.6 setgray 0 80 50 50 rectfill";
  server_.dv.write("quit.ps", "%!\nserverdict begin 0 exitserver quit");
  work([&] {
    op->run([] { DisableOutput(); });
    // The reference is taken before any lasting job has run, and each setup must have given pages,
    // or there would be nothing to compare.
    const auto fresh = pages_of(kJob);
    EXPECT_EQ(fresh.size(), setups_.size());
    for (const auto& [setup, job] : kKinds) {
      // After exitserver the rest of the job runs outside its save, so what it sets is not undone
      // when it ends.
      server_.dv.write("lasting.ps", "%!\nserverdict begin 0 exitserver " + std::string(job));
      queue("lasting.ps", setup);
      auto pages = pages_of(kJob);
      for (const auto& [next, expected] : fresh) {
        // Texts are compared inside EXPECT_TRUE, which keeps raw samples out of the message. A
        // setup without pages reads as empty and fails.
        EXPECT_TRUE(pages[next] == expected) << next << " behind " << job << " with " << setup;
      }
      // A quit at the same level ends this round, so that the next kind does not start on what the
      // last one left.
      queue("quit.ps", setup);
    }
  });
}

}  // namespace
}  // namespace rip
