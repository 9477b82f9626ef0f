/** The page's fixed elements. Whoever writes into them skips a missing one without a word. */
import { expect, test } from './support.ts';

/**
 * In the order of the page, which the first test compares. The last one, usermgmt, is left out
 * when the tabs are clicked through below.
 */
const TABS = 'monitor solution archive spot config evaluation videoanalysis usermgmt'.split(' ');

const FIXED = `
  cityPickBtn cityPickLabel themeSelect qvUserBar qvHelpBtn toast toastMsg chatToggle chatPanel chatMessages chatInput
  resultsBar solSummary diagram phaseGridV2 schemeList qvQvList
  cfgTreeSearch lineCount lineList cfgSidebarFoot activeLineName cloudSyncTip
  cfgViewMap addPtBtn trafficBtnConfig mapContainer cfgMapEmpty mapPlaceholder
  cfgViewDetail cfgDetailTitle schematicBody qvSchedBoxSol selDirection weightSlider weightLabel selPhaseScheme
  minOverlapTime minBandWidth cycleSingle adaptiveBtn adaptiveBtnTxt cycleGroup cycleLabel cycleMin cycleMax
  cfgTrial qvHcQuiz cfgSolSummary cfgSolTable cfgDiagram qvHcFab cfgSolOverlap
  qvWiz qvWizHd qvWizStep qvWizDots qvWizBody qvWizPrev qvWizNext
  spotHome spotTreeIco spotTreeCnt spotTreeSearch spotTree spotHomeMapStat spotHomeMap spotPickBar spotHomeCount
  spotHomeList spotCalc spotCalcName spotCalcTip spotLineSyncTip spotCtrlTip spotTip
  spotJnameTop spotGpsTop spotGpsCity spotSubTop spotType spotMode spotCtrlMode spotAlgo spotK spotKWrap
  spotYellow spotAllRed spotLost spotPhf spotSat spotLeftTh spotManualC spotAllowOl spotMedian spotChanIsle
  spotJname spotAddArmBtn spotZoomLabelA spotDiaScroll spotDiagram spotZoomLabelB spotFlowScroll spotFlow
  spotSummary spotPhaseBand spotCycleRing spotPhaseTable
  spotSchemeSaveThisBtn spotSchemeExitBtn spotLiveStatus spotSchemeTimeline spotSchemeForm spotSchemeList
  schName schDays schDateRange schStartDate schEndDate schStart schEnd schAllDay
  spotLanePop spotNewWizard spotNewWizardTitle spotNewWizardBody`
  .trim()
  .split(/\s+/);

test('every fixed element stands in the page, and none of its ids twice', async ({ open }) => {
  const { page } = await open();
  const ids = await page.evaluate(() => [...document.querySelectorAll('[id]')].map((el) => el.id));
  // The missing ids are collected and compared with an empty list, so a failure names them all at
  // once.
  expect(FIXED.filter((id) => !ids.includes(id))).toEqual([]);
  // Keeps each id that stood earlier in the list: of a, b, a it leaves the second a.
  expect(ids.filter((id, i) => ids.indexOf(id) !== i)).toEqual([]);
  const tabs = await page.evaluate(() => [...document.querySelectorAll('.tab-content')].map((el) => el.id));
  expect(tabs).toEqual(TABS.map((key) => `tab-${key}`));
});

test('Tab leads through the header, the open page and the dock, and through the wizard as it is seen', async ({
  open,
}) => {
  const { page } = await open();
  // The wizard lies over the config tab, so both ways below can be walked without opening anything
  // in between.
  await page.evaluate('qv.switchTab("config"), qv.qvWizOpen(3)');
  /** Where the next controls lie, up to the last one in `area`. */
  const way = async (from: string, area: string) => {
    // Presses Tab from the given control and notes where the focus lands. The walk ends at the
    // first place outside the area once the area has been reached, and that place is not included.
    // If the focus never gets there, the test's time limit ends the loop.
    await page.locator(from).focus();
    const places: { area: string; row: number; left: number }[] = [];
    for (;;) {
      const place = await page.evaluate(() => {
        const at = document.activeElement!;
        const { top, left } = at.getBoundingClientRect();
        const area = at.closest('header.app-header, .tab-content, .tab-bar, #qvWizBody');
        // Rows are steps of 20 pixels, so controls that differ a little in height still count as
        // one row: tops of 101 and 108 both give 5. An area without an id goes by its class, as
        // the header does; outside all of them it is an empty text.
        return { area: area?.id || area?.className || '', row: Math.round(top / 20), left };
      });
      if (places.some((before) => before.area === area) && place.area !== area) return places;
      places.push(place);
      await page.keyboard.press('Tab');
    }
  };
  const areas = (await way('#cityPickBtn', 'tab-bar')).map(({ area }) => area);
  // Drops repeated neighbours, so many controls in one area count once. An area that the focus
  // entered a second time would show up twice and fail.
  expect(areas.filter((area, i) => area !== areas[i - 1])).toEqual(['app-header', 'tab-config', 'tab-bar']);
  const fields = await way('#qvWizBody select', 'qvWizBody');
  expect(fields).toHaveLength(5);
  // The order of Tab has to be the order of reading: row by row, and from left to right within a
  // row. The copy is needed because sort changes the array it is called on.
  expect(fields).toEqual([...fields].sort((a, b) => a.row - b.row || a.left - b.left));
});

test('every control, in sight or not, has its operation', async ({ open }) => {
  const { page } = await open();
  // Controls name their operation in a data attribute, and the name has to be a function of qv. A
  // misspelt name would otherwise show itself when somebody clicks. Hidden elements are included,
  // but just those that stand in the page at the start.
  const dead = await page.evaluate(() => {
    const { qv } = globalThis as unknown as { qv: Record<string, unknown> };
    return ['click', 'change', 'input', 'enterkey']
      .flatMap((type) =>
        [...document.querySelectorAll(`[data-${type}]`)].map((el) => el.getAttribute(`data-${type}`)!),
      )
      .filter((name) => typeof qv[name] !== 'function');
  });
  expect(dead).toEqual([]);
});

/** What opens over the tabs or in place of them, with the example archive's first line and junction. */
const VIEWS = {
  design: 'qv.openSpotFromLedger(qv.state.spotLedger[0].id, null)',
  detail: "qv.spotHomeBack(), qv.switchTab('config'), qv.configShowDetail(qv.state.lines[0].id)",
  'one direction alone': "selDirection.value = 'outbound', qv.onDirectionChange(), qv.optimizeNow()",
  'line editor': 'qv.openLineDetail(qv.state.lines[0].id)',
  plans: 'qv.closeLineDetail(), qv.openSchemeListPop()',
  help: "qv.qvCloseModal('schemeListModal'), qv.qvOpenHelp()",
  accounts: "qv.qvCloseModal('qvHelpModal'), qv.switchTab('usermgmt'), qv.qvUserAdd()",
  organisations: "qv.qvCloseModal('qvUserEditModal'), qv.qvUmNav('org')",
  rights: "qv.qvUmNav('perm')",
  regions: "qv.qvUmNav('region')",
  log: "qv.qvUmNav('audit')",
};

test('no control in sight is dead, and no view is wider than the smallest window', async ({ open }) => {
  const { page } = await open({ size: [1090, 680], work: null, seed: true });
  const check = async (view: string) => {
    // Looks at what is visible at this moment, so controls that are drawn later are covered view
    // by view. For sideways scrolling, a box 300 pixels wide is reported with contents of 302 to
    // 339: one pixel more may be rounding, and 340 or more is taken as intended.
    const faults = await page.evaluate(() => {
      const { qv } = globalThis as unknown as { qv: Record<string, unknown> };
      const events = ['click', 'dblclick', 'change', 'input', 'enterkey'];
      const dead = events.flatMap((event) =>
        [...document.querySelectorAll(`[data-${event}]`)]
          .filter((el) => el.checkVisibility())
          .map((el) => el.getAttribute(`data-${event}`) ?? '')
          .filter((name) => typeof qv[name] !== 'function'),
      );
      // What scrolls sideways on purpose has more to show than a few pixels.
      const sideways = [...document.querySelectorAll('body *')]
        .filter((el) => el.scrollWidth > el.clientWidth + 1 && el.scrollWidth < el.clientWidth + 40)
        .filter((el) => el.checkVisibility() && /auto|scroll/.test(getComputedStyle(el).overflowX))
        .map((el) => el.id || el.className);
      const { scrollWidth, scrollHeight } = document.documentElement;
      return { dead, sideways, tooWide: scrollWidth - innerWidth, tooHigh: scrollHeight - innerHeight };
    });
    // All faults of a view are compared at once, and the view's name is the message, since the
    // same check runs for each of them.
    expect(faults, view).toEqual({ dead: [], sideways: [], tooWide: 0, tooHigh: 0 });
  };
  // usermgmt has no click here: the view called accounts opens it by qv.switchTab.
  for (const key of TABS.slice(0, -1)) {
    await page.click(`.tab-btn[data-tab="${key}"]`);
    await check(key);
  }
  // The order of VIEWS matters: several entries first close what an earlier one opened. A new
  // entry has to leave the page as the next one expects it.
  for (const [view, opening] of Object.entries(VIEWS)) {
    // void drops the value of the expression, so nothing has to be passed back from the page, and
    // a promise is not waited for.
    await page.evaluate(`void (${opening})`);
    await check(view);
  }
}, 90_000);
