/*
 * Drives the app in a browser page and checks what a chosen city does to the picker, the maps, the
 * lists of work and the stored state. The helpers run on the test's side, while functions handed
 * to `page.evaluate` run in the page, so values pass between them as arguments and results and not
 * through closures. District requests are answered by handlers that a test hands to `open` as
 * `before`, which lets it make the map service quick, slow, failing or empty. Results that arrive
 * later are polled, and those read once must hold as soon as the action returns.
 */
import type { Page, Route } from 'playwright-core';
import type { Registry } from '../app/core/kit/registry.ts';
import { atRest, expect, test, WORK_STATE } from './support.ts';

/**
 * The import brings in types alone. The value lives in the page, so `qv` can be used inside
 * functions that run there, and not in the test's own code.
 */
declare const qv: Registry;

/** Answers district requests with what `reply` says about a city; nothing leaves the request open. */
const districts = (reply: (city: string, levels: string) => object | 'fail' | undefined) => {
  // Keeps the requests in the order in which they came. Tests compare the whole list, so a request
  // too many, too few or out of turn makes them fail.
  const asked: string[] = [];
  const answer = async (route: Route): Promise<void> => {
    const query = new URL(route.request().url()).searchParams;
    const [city, levels] = [query.get('keywords') ?? '', query.get('subdistrict') ?? ''];
    // Noted before the reply is worked out, so requests that fail or stay open count as well. A
    // request for 北京市 with two levels is kept as "北京市 2".
    asked.push(`${city} ${levels}`);
    const body = reply(city, levels);
    // This case has to come first: 'fail' is a non-empty string, and the next branch would send it
    // to the page as a normal answer. That branch wraps an object in the callback named by the
    // request, because the page loads the answer as a script.
    if (body === 'fail') await route.fulfill({ status: 502, body: 'down' });
    else if (body) await route.fulfill({ body: `${query.get('callback')}(${JSON.stringify(body)});` });
  };
  return { asked, before: (page: Page) => page.route('**/.amap/v3/config/district?*', answer) };
};
/**
 * The centre is written as longitude, then latitude, the reverse of what the maps take:
 * "87.65,43.80" has to show up in `centers` as "43.80, 87.65".
 */
const area = (name: string, center: string, level = 'district', kids: object[] = []) => ({
  name,
  center,
  level,
  adcode: '1',
  districts: kids,
});
/**
 * The outer area has the same name and centre whichever city was asked for. A map that took its
 * place from here would stand at 39.9, 116.4, which the test with 乌鲁木齐市 would notice.
 */
const region = (level: string, kids: object[]) => ({
  status: '1',
  districts: [area('甲', '116.4,39.9', level, kids)],
});

/** Three maps that follow the city and show nothing else, on a page whose tabs may not have theirs yet. */
const addMaps = (page: Page) =>
  page.evaluate(() => {
    for (const city of ['config', 'evaluation', 'evalSpot'] as const) {
      const container = document.createElement('div');
      // The map needs a container with a real size to have bounds and a centre. Lying behind the
      // page, it doesn't take the clicks meant for the picker.
      container.style.cssText = 'position:fixed;inset:0 auto auto 0;width:300px;height:200px;z-index:-1';
      document.body.append(container);
      qv.createMap(container, { city });
    }
  });
/**
 * Gives the distinct places at which the maps stand, to two decimals. Three maps in Shanghai give
 * the one entry "31.23, 121.47", and a map left behind adds a second entry, so one comparison
 * covers them all.
 */
const centers = (page: Page) =>
  page.evaluate(() => [
    ...new Set(
      qv.qvCityMaps().flatMap(({ map }) => {
        const { lat, lng } = map.getCenter();
        // The monitor map is left out by returning an empty list, which `flatMap` drops. It is
        // compared by identity with the page's own map.
        return map === qv.monitorMap ? [] : `${lat.toFixed(2)}, ${lng.toFixed(2)}`;
      }),
    ),
  ]);
const openPicker = (page: Page) => page.evaluate(() => qv.openHeaderCityPicker());
const picker = (page: Page) => page.locator('.city-picker');
const city = (page: Page) => page.evaluate(() => qv.state.city);

// Choosing a city leaves the picker open for its districts, and choosing a district closes it. The
// test uses the same search box throughout, so a picker that closed too early would stop it at the
// next `fill`.
test('the keyboard alone chooses what a search has left: a city, its district, the whole country', async ({
  open,
}) => {
  const service = districts(() =>
    region('city', [area('思明区', '118.08,24.45'), area('湖里区', '118.15,24.51')]),
  );
  const { page } = await open({ before: service.before });
  const search = page.locator('#cityPickerSearch');
  await openPicker(page);
  // 市 occurs in the names of many cities, so this search leaves more than one. Enter must not
  // close the picker here, as the next search is typed into the same box.
  await search.fill('市');
  await search.press('Enter');
  await search.fill('厦门');
  await search.press('Enter');
  await picker(page).getByText('思明区').waitFor();
  expect(await city(page)).toBe('厦门市');
  await search.fill('湖里');
  await search.press('Enter');
  expect(await picker(page).count()).toBe(0);
  expect(await page.locator('#cityPickLabel').innerText()).toContain('湖里区');
  await openPicker(page);
  await search.fill('全国');
  await search.press('Enter');
  expect(await city(page)).toBe('全国');
});

test('the page follows the city on every map, and remembers it', async ({ open }) => {
  // A line without a city and without junctions gives no hint of where it lies. It takes the city
  // that is chosen next, while the line that already has 上海市 keeps it.
  const elsewhere = { id: 'far', name: '友好路', city: '', intersections: [] };
  const service = districts(() =>
    region('city', [area('天山区', '87.65,43.80'), area('沙依巴克区', '87.60,43.79')]),
  );
  const { page } = await open({ work: { lines: [...WORK_STATE.lines, elsewhere] }, before: service.before });
  await addMaps(page);
  expect(await centers(page)).toEqual(['31.23, 121.47']);

  await openPicker(page);
  await picker(page).locator('input').fill('乌鲁木齐');
  await picker(page).getByText('乌鲁木齐市').click();
  // Read once, without polling: the maps stand in the new city as soon as the click is done,
  // whatever the district service answers.
  expect(await centers(page)).toEqual(['43.83, 87.62']);
  expect(await page.evaluate(() => qv.state.lines.map((line) => line.city))).toEqual([
    '上海市',
    '乌鲁木齐市',
  ]);

  await picker(page).getByText('天山区').click();
  expect(await picker(page).count()).toBe(0);
  // The district's centre comes from the service's "87.65,43.80". The city stays 乌鲁木齐市, since a
  // district narrows the view and is no city of its own.
  await expect.poll(() => centers(page)).toEqual(['43.80, 87.65']);
  expect(await city(page)).toBe('乌鲁木齐市');

  await openPicker(page);
  await expect
    .poll(() => picker(page).locator('.cp-foot').textContent())
    .toContain('乌鲁木齐市 · 天山区（区县视图）');
  await picker(page).locator('.cp-provinces').getByText('全国').click();
  // The whole country has no centre to go to, so the maps stay at the district that was shown
  // last.
  expect([await city(page), await centers(page)]).toEqual(['全国', ['43.80, 87.65']]);
  const fitted = await page.evaluate(() => {
    const [{ map }] = qv.qvCityMaps();
    const how = qv.qvMapFit(map, [
      [39.9, 116.4],
      [23.1, 113.2],
    ]);
    // The entries are worked out from left to right, so the bounds are read after the sync. With
    // the whole country chosen the sync gives 0 and the fitted view still holds the first point.
    return [how, qv.qvSyncMapsToCity(), map.getBounds().contains([39.9, 116.4])];
  });
  expect(fitted).toEqual(['fit', 0, true]);

  await page.reload();
  expect(await city(page)).toBe('全国');
  // The reload has thrown away the maps that were added before, while the chosen city has been
  // kept. Maps have to be made anew before their places can be compared.
  await addMaps(page);
  await page.evaluate(() => qv.onCityChange('上海市'));
  expect(await centers(page)).toEqual(['31.23, 121.47']);
  // One request for the whole test: reopening the picker, choosing the whole country, the reload
  // and the change to 上海市 ask for nothing more.
  expect(service.asked).toEqual(['乌鲁木齐市 1']);
});

// The first visit to the tab has its map made, and the second click hides it. The city then
// changes while the map is out of sight, and the map has to have caught up once the tab is open
// again.
test('the map of a closed tab stands in the new city when the tab opens', async ({ open }) => {
  const { page } = await open();
  await page.locator('[data-tab="config"]').click();
  await page.locator('[data-tab="archive"]').click();
  await page.evaluate(() => qv.onCityChange('北京市'));
  await page.locator('[data-tab="config"]').click();
  await expect.poll(() => centers(page)).toEqual(['39.90, 116.41']);
});

/** The maps that follow the city, each with its tab. */
const MAPS = [
  ['monitor', 'monitorMap'],
  ['solution', 'solutionMap'],
  ['spot', 'spotHomeMap'],
  ['config', 'mapContainer'],
  ['evaluation', 'evalMap'],
  ['evaluation', 'evalSpotMap'],
];

test.for(MAPS)(
  'of %s, %s shows its arterials as before when the city is chosen again, or comes back',
  async ([tab, id], { open }) => {
    const { page } = await open({ work: null, seed: true });
    // The seeded work arrives after the page has opened. Going on with fewer than two lines would
    // take the reference view too early.
    await page.waitForFunction(() => qv.state.lines.length > 1);
    await page.evaluate(
      ([tab, id]) => {
        qv.switchTab(tab);
        // Two of the maps share the evaluation tab, so switching the tab is not enough to bring
        // this one into view.
        if (id === 'evalSpotMap') qv.evalSwitchSub('spot');
      },
      [tab, id],
    );
    const view = () =>
      page.evaluate((id) => {
        const shown = qv.qvCityMaps().find(({ map }) => map.getContainer().id === id);
        const { lat, lng } = shown?.map.getCenter() ?? {};
        // Zoom and centre go into one string, so a change in either counts. Three decimals let
        // through shifts of less than about a hundred metres.
        return `${shown?.map.getZoom()} ${lat?.toFixed(3)} ${lng?.toFixed(3)}`;
      }, id);
    const fitted = await atRest(view);
    await page.evaluate(() => qv.onCityChange('上海市'));
    expect(await atRest(view)).toBe(fitted);
    // Leaving for another city and coming back has to end at the same fitted view as choosing the
    // same city again did. The view in between is awaited, so that the way back starts from the
    // other city.
    await page.evaluate(() => qv.onCityChange('北京市'));
    await atRest(view);
    await page.evaluate(() => qv.onCityChange('上海市'));
    expect(await atRest(view)).toBe(fitted);
  },
);

test('in a county town far from its city’s centre, every map stays with the junctions there until a district is chosen', async ({
  open,
}) => {
  const [line] = WORK_STATE.lines as { intersections: object[] }[];
  const [lat, lng] = [32.533, 120.467];
  // Sets the junctions in a row towards the east, 0.005 degrees apart: the third lies at 120.477.
  // The first lies exactly at the place that the maps are checked for.
  const intersections = line.intersections.map((it, i) => ({ ...it, lat, lng: lng + i / 200 }));
  const { page } = await open({
    work: { city: '南通市', lines: [{ ...line, city: '南通市', intersections }] },
  });
  /** The maps on which the junctions can't be seen, once each has been looked at. */
  const away = () =>
    page.evaluate(
      async ([maps, place]) => {
        const found: string[] = [];
        for (const [tab, id] of maps) {
          qv.switchTab(tab);
          if (tab === 'evaluation') qv.evalSwitchSub(id === 'evalSpotMap' ? 'spot' : 'line');
          // The tab's own check of its maps comes a little later than its picture.
          await new Promise((done) => setTimeout(done, 400));
          const shown = qv.qvCityMaps().find(({ map }) => map.getContainer().id === id);
          // A map that isn't found counts as away too, because the negation of `undefined` is
          // true. An empty result therefore means that all six maps exist and show the place.
          if (!shown?.map.getBounds().contains(place)) found.push(id);
        }
        return found;
      },
      [MAPS, [lat, lng] as [number, number]] as const,
    );
  await expect.poll(away).toEqual([]);
  await page.evaluate(() => qv.onCityChange('南通市'));
  await expect.poll(away).toEqual([]);
  // This changes the city of 单点评价 alone, so its map leaves the junctions while the city of the
  // page stays 南通市.
  await page.evaluate(() => qv.qvEvalCitySet('北京市'));
  await expect.poll(away).toContain('evalSpotMap');
  const chooseDistrict = () =>
    page.evaluate(() => {
      const center: [number, number] = [32, 120.85];
      // The district's centre lies about half a degree south of the junctions and 0.4 degrees east
      // of them, far enough for a map that goes there to lose sight of them.
      qv.qvApplyDistrictCenter('南通市', { name: '崇川区', adcode: '320602', center });
      const shown = qv.qvCityMaps().find(({ map }) => map.getContainer().id === 'evalSpotMap');
      return shown!.map.getBounds().contains([39.9, 116.4]);
    });
  // 单点评价 goes on showing the city that was picked there.
  expect(await chooseDistrict()).toBe(true);
  // Choosing the city for the whole page ends the separate choice made in 单点评价. The same district
  // then moves that map as well, and Beijing is out of its bounds.
  await page.evaluate(() => qv.onCityChange('南通市'));
  expect(await chooseDistrict()).toBe(false);
  await expect.poll(away).toEqual(MAPS.map(([, id]) => id));
});

test('districts of a municipality; a slow, a failing and an empty map service', async ({ open }) => {
  const service = districts((name, levels) => {
    if (name === '北京市') {
      // Beijing comes as a province with one city below it, whose districts are given when two
      // levels are asked for. The page thus has to ask twice, and must list the districts and not
      // 北京城区.
      const kids = levels === '2' ? [area('东城区', '116.42,39.92'), area('西城区', '116.37,39.91')] : [];
      return region('province', [area('北京城区', '116.4,39.9', 'city', kids)]);
    }
    if (name === '天津市') return 'fail';
    // One city gets a well-formed answer that reports an error, and the others get none at all.
    // Together with the 502 above, that makes three ways of having no districts.
    return name === '重庆市' ? { status: '0', info: 'AMAP_SERVICE_NOT_CONFIGURED' } : undefined;
  });
  const { page } = await open({
    allow: [/502/],
    before: async (p) => {
      // Puts the page's timers under the test's control, so that its time limit can pass without
      // real waiting. It comes first, because timers started earlier would run on the real clock.
      await p.clock.install();
      await service.before(p);
    },
  });
  await addMaps(page);
  await openPicker(page);
  // A municipality stands both in the column of provinces and in that of cities, so its name is
  // clicked twice.
  const choose = async (name: string) => {
    await picker(page).locator('.cp-provinces').getByText(name).click();
    await picker(page).locator('.cp-item').getByText(name).click();
  };
  await choose('北京市');
  await expect.poll(() => picker(page).locator('.cp-item b').allTextContents()).toEqual(['东城区', '西城区']);
  for (const name of ['天津市', '重庆市']) {
    await choose(name);
    await picker(page).getByText('暂未获取到该市区县数据').waitFor();
    expect(await city(page)).toBe(name);
  }
  await choose('上海市');
  await picker(page).getByText('正在读取「上海市」区县…').waitFor();
  // Nobody answers for 上海市. Moving the clock on by six seconds runs the timers due within them,
  // and by then the page has to have given up waiting.
  await page.clock.runFor(6000);
  await picker(page).getByText('暂未获取到该市区县数据').waitFor();
  await picker(page).locator('.cp-wide').click();
  expect([await picker(page).count(), await centers(page)]).toEqual([0, ['31.23, 121.47']]);
  // Beijing needs two requests, and the other cities one each: neither a failure nor an empty
  // answer is followed by a second try.
  expect(service.asked).toEqual(['北京市 1', '北京市 2', '天津市 1', '重庆市 1', '上海市 1']);
});

test('a late answer about a city already left moves nothing and says nothing', async ({ open }) => {
  let late: (() => Promise<void>) | undefined;
  const { page } = await open({
    before: (p) =>
      p.route('**/.amap/**', (route) => {
        const callback = new URL(route.request().url()).searchParams.get('callback');
        const body = `${callback}({"status":"1","districts":[{"center":"120.3,22.6"}]})`;
        // Keeps the means to answer and leaves the request waiting, so the test decides when the
        // answer arrives. A later request would take the place of this one.
        late = () => route.fulfill({ body });
      }),
  });
  await addMaps(page);
  await page.evaluate(() => qv.onCityChange('高雄市'));
  expect(await centers(page)).toEqual(['31.23, 121.47']);
  await page.evaluate(() => qv.onCityChange('北京市'));
  await expect.poll(() => late).toBeDefined();
  await late?.();
  // The answer is still worth keeping for the next time. Waiting for it here also proves that it
  // has been taken in before the maps are looked at.
  await expect.poll(() => page.evaluate(() => qv.CITY_COORDS.has('高雄市'))).toBe(true);
  await expect.poll(() => centers(page)).toEqual(['39.90, 116.41']);
});

test('a city that nobody can find shows its junctions, and leaves the maps where they are without any', async ({
  open,
}) => {
  const place = { lat: 29.31, lng: 120.07 };
  const spotLedger = [{ id: 'e1', name: '稠州路口', city: '义乌市', ...place, plan: { arms: {}, ...place } }];
  const { page } = await open({ work: { spotLedger } });
  await page.evaluate(() => qv.switchTab('monitor'));
  const at = () =>
    page.evaluate(() => {
      const { lat, lng } = qv.monitorMap!.getCenter();
      return `${lat.toFixed(1)}, ${lng.toFixed(1)}`;
    });
  await page.evaluate(() => qv.onCityChange('北京市'));
  // Gives the map a known place first. Without it, "stays where it is" could not be told from a
  // map that was never moved.
  await expect.poll(at).toBe('39.9, 116.4');
  await page.evaluate(() => qv.onCityChange('高雄市'));
  await page.getByText('暂未获取到「高雄市」的中心坐标，地图保持原位').waitFor();
  expect(await at()).toBe('39.9, 116.4');
  // Maps that are made later stand there as well.
  await page.evaluate(() => qv.switchTab('config'));
  expect(await page.evaluate(() => Math.round(qv.configMap!.getCenter().lat))).toBe(40);
  await page.evaluate(() => qv.switchTab('monitor'));
  await page.evaluate(() => qv.onCityChange('义乌市'));
  // The ledger has a junction in this city, and its place stands in for the centre: 29.31, 120.07
  // is read as "29.3, 120.1".
  await expect.poll(at).toBe('29.3, 120.1');
});

test('a user who is held to a region stays in it', async ({ open }) => {
  const { page } = await open();
  await page.evaluate(() => {
    qv.page.__qvRegionLock = { province: '江苏省', city: '苏州市' };
    qv.onCityChange('苏州市');
  });
  // The service has no more of a region for the account than this page.
  await page.evaluate(() => qv.qvCloudPush().then(() => qv.qvCloudPull()));
  await openPicker(page);
  expect(await picker(page).locator('.cp-provinces button').allTextContents()).toEqual(['江苏省']);
  expect(await picker(page).getByText('全国').count()).toBe(0);
  await picker(page).getByText('南京市').click();
  expect(await picker(page).locator('.cp-item.active b').allTextContents()).toEqual(['苏州市']);
  await page.evaluate(() => qv.onCityChange('全国'));
  expect(await city(page)).toBe('苏州市');

  // A junction elsewhere would be made, and never be seen by its maker.
  await page.evaluate(() => qv.archiveNew());
  const wizard = page.getByRole('dialog', { name: /新建路口/ });
  const confirmAt = async (lat: string, lng: string) => {
    await wizard.getByLabel('纬度').fill(lat);
    await wizard.getByLabel('经度').fill(lng);
    await wizard.getByRole('button', { name: '确定' }).click();
  };
  // This place lies outside the region. The wizard must refuse it and stay at its first step, so
  // the name field of the next step may not exist yet.
  await confirmAt('39.9', '116.4');
  expect(await page.locator('#toastMsg').textContent()).toContain('仅可配置「苏州市」区域');
  expect(await wizard.locator('#awName').count()).toBe(0);
  await confirmAt('31.3', '120.6');
  await wizard.locator('#awName').waitFor();
  // The same on both maps on which junctions are laid.
  const refused = await page.evaluate(() => {
    // Empties the message before the action, so that one left by the action before can't pass for
    // its answer.
    const said = (act: () => unknown) => {
      document.getElementById('toastMsg')!.textContent = '';
      act();
      return document.getElementById('toastMsg')!.textContent;
    };
    qv.archWizCancel();
    qv.switchTab('config');
    const laid = said(() => qv.qvAskAddPoint({ lat: 39.9, lng: 116.4 }, null));
    qv.switchTab('spot');
    qv.spotPickStart('', 39.9, 116.4);
    const picked = said(() => qv.spotPickConfirm());
    // Nor does one that is there already leave the region.
    qv.spotWizStart('边界路口', 31.3, 120.6);
    const typed = said(() => qv.spotSetGps('31.23, 121.47'));
    const line = { ...qv.newLine(), city: '苏州市' };
    const it = qv.newIntersection('路口1', 31.3, 120.6);
    line.intersections = [it];
    qv.state.lines.push(line);
    return [
      laid,
      picked,
      typed,
      said(() => qv.qvAskMovePoint(0, it, { lat: 31.23, lng: 121.47 }, null, line)),
    ];
  });
  expect(refused).toEqual(Array(4).fill(expect.stringContaining('仅可配置「苏州市」区域')));
  expect(await page.evaluate(() => qv.state.spot!.lat)).toBe(31.3);

  // Four rows for four cases: the right city, another city without a province, another province
  // without a city, and neither. The second and third are refused, while 丁 comes in because
  // nothing says that it lies elsewhere.
  const rows = ['路口名,省份,城市', '甲,江苏省,苏州市', '乙,,上海市', '丙,浙江省,', '丁,,'].join('\n');
  await page.evaluate((text) => qv.archImportExcel(new File([text], '路口.csv')), rows);
  expect(await page.locator('#toastMsg').textContent()).toContain('2 个不属于当前账号的区域，未导入');
  expect(await page.evaluate(() => qv.state.spotLedger.map(({ name }) => name))).toEqual(['甲', '丁']);

  // A county town nearer to another city has an arterial already. Its junction is edited where its region has it.
  await page.evaluate(() => {
    qv.page.__qvRegionLock = { province: '江苏省', city: '南通市' };
    qv.onCityChange('南通市');
    const line = { ...qv.newLine(), __geoFixed: { from: '南通市', to: '上海市' }, city: '上海市' };
    line.intersections = [qv.newIntersection('启东路口', 31.8081, 121.6574)];
    qv.state.lines.push(line);
    qv.state.spotLedger.push({ id: 'town', name: '启东路口', city: '南通市' });
    qv.archiveEditWizard('town');
  });
  await page.getByRole('button', { name: '确定', exact: true }).click();
  expect(await page.locator('#awLL').inputValue()).toBe('未定位');
});

test('the scope shows a city, hides what crosses several, and loses nothing', async ({ open }) => {
  const [line] = WORK_STATE.lines as { intersections: object[] }[];
  // Added to the line in Shanghai, this junction makes it cross two cities, so no scope shows that
  // line, not even the whole country.
  const beijing = { name: '远处', lat: 39.9, lng: 116.4, distance: 0 };
  const entry = (id: string, city: string, plan?: object) => ({ id, name: id, city, plan });
  const { page } = await open({
    work: {
      lines: [
        line,
        { ...line, id: 'crossing', name: '跨市', intersections: [...line.intersections, beijing] },
        { ...line, id: 'homeless', name: '无城市', city: '', intersections: [] },
      ],
      spotLedger: [
        entry('a', '上海'),
        entry('b', '苏州市'),
        entry('c', ''),
        entry('d', '', { sub: '上海市', arms: {} }),
      ],
    },
  });
  const shown = (name: string) =>
    page.evaluate((scope) => {
      // Sets the scope directly and reads the lists at once, so the filters are tested without the
      // rest of what a change of city does.
      qv.state.city = scope;
      const ids = [...qv.qvCityLines(), ...qv.qvCityLedger()].map((record) => record.id);
      return [ids.join(' '), qv.qvCityScopeEmpty('spot').text.includes('全部 4 条')];
    }, name);
  // The entry "a" counts although its city lacks the 市, and "d" because its plan names the city.
  // "homeless" and "c" have no city and show up under the whole country alone.
  expect(await shown('上海市')).toEqual(['line-yanggao a d', false]);
  expect(await shown('南京市')).toEqual(['', true]);
  expect(await shown('全国')).toEqual(['line-yanggao homeless a b c d', false]);
  expect(await page.evaluate(() => [qv.state.lines.length, qv.state.spotLedger.length])).toEqual([3, 4]);

  // Where it can be put right, it is named.
  await page.evaluate(() => qv.onCityChange('上海市'));
  await page.locator('.tab-btn[data-tab="config"]').click();
  await page.locator('#lineList .banner', { hasText: '「跨市」跨上海市、北京市' }).getByText('编辑').click();
  // `nth` counts from zero, so this is the sixth row, where the junction in Beijing was appended.
  // Without it the line lies in one city and its banner goes.
  await page.getByRole('button', { name: '删除路口' }).nth(5).click();
  await page.getByRole('button', { name: '保存并关闭' }).click();
  await expect.poll(() => page.locator('#lineList .at-label', { hasText: '跨市' }).count()).toBe(1);
  expect(await page.locator('#lineList .banner').count()).toBe(0);
});

test('the city last chosen wins over an older work state, never a name that no table holds', async ({
  open,
}) => {
  const { page } = await open({ allow: [/qv-city/] });
  const resolved = await page.evaluate(() =>
    (
      [
        [{ city: '天津市', at: 500 }, '上海市', 1000],
        [{ city: '天津市', at: 500 }, '上海市', 500],
        [{ city: '日照市', at: 500 }, '上海市', 0],
        [{ city: '全国', at: 500 }, '上海市', 0],
        [{ city: '某某市', at: 500 }, '上海市', 0],
        [{ city: '天津市', at: 500 }, '某某市', 1000],
        ['broken', '某某市', 0],
        ['broken', '', 0],
      ] as const
    ).map(([stored, prefer, at]) => {
      // Writes the stored choice anew for each row, so the rows don't depend on one another. A
      // lone brace is no valid JSON and stands for a damaged entry.
      localStorage.setItem('qv-city', typeof stored === 'string' ? '{' : JSON.stringify(stored));
      return qv.qvCityResolve(prefer, at);
    }),
  );
  // With the choice stored at 500, a work state from 1000 wins and one from 500 loses, so a tie
  // goes to the choice. A name that is in no table loses even when it is newer. With nothing
  // usable on either side the result is 上海市, or null if no city was preferred.
  expect(resolved).toEqual(['上海市', '天津市', '日照市', '全国', '上海市', '天津市', '上海市', null]);
});

test('a corrected city is told together with what the user has just done', async ({ open }) => {
  const entry = { id: 'SL1', name: '甲', city: '上海市', lat: 31.23, lng: 121.47 };
  const { page } = await open({ work: { spotLedger: [entry] } });
  await page.evaluate(() => {
    // Puts a city on the record that its coordinates contradict: 31.23, 121.47 lies in Shanghai.
    qv.state.spotLedger[0].city = '杭州市';
    // It pauses between two rounds. Nothing else may run meanwhile: a correction is told once.
    while (!qv.qvGeoRepairAll());
    qv.showToast('已更新路口档案');
  });
  expect(await page.locator('#toast').innerText()).toBe(
    '已更新路口档案；已按路口坐标校正「甲」的城市归属：杭州市 → 上海市',
  );
});
