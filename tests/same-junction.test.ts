/** One junction has one name and one archive entry, wherever it stands; a stranger of its name keeps its own. */
import { spotDefault } from '../app/core/junction/design.ts';
import type { Registry } from '../app/core/kit/registry.ts';
import { expect, test, WORK_STATE } from './support.ts';

/**
 * The callbacks given to page.evaluate run in the browser, where qv is a global; here it is only
 * declared for the type checker. Such a callback sees no variable of the test around it, so names
 * and coordinates go in as arguments and results come back as plain data.
 */
declare const qv: Registry & { __qvItEval: { ledId: string } | null };

const [LINE] = WORK_STATE.lines as {
  name: string;
  intersections: { name: string; lat: number; lng: number }[];
}[];
/**
 * The second junction, which has index 1 in LINE and in SIDE alike, so a test can address the
 * crossing as number 1 on either arterial. SIDE's copy of it lies 0.0001° further north, about 11
 * m.
 */
const [, CROSSING] = LINE.intersections;
/** An arterial that crosses the other one at its second junction, and has one of the same name 6 km away. */
const SIDE = {
  ...LINE,
  id: 'line-side',
  name: '支路',
  intersections: [
    { ...CROSSING, name: '南口', lat: CROSSING.lat - 0.005 },
    { ...CROSSING, lat: CROSSING.lat + 0.0001 },
    { ...CROSSING, name: '北口', lat: CROSSING.lat + 0.005 },
    { ...CROSSING, name: LINE.intersections[0].name, lat: CROSSING.lat + 0.054 },
  ],
};

// The steps run on one page and build on one another, so their order matters. After a rename, a
// move or a new arterial, entries() counts again and would show a second entry for the crossing.
test('a crossing keeps one entry when it is renamed, and when a new arterial is laid over it', async ({
  open,
}) => {
  const { page } = await open({ work: { lines: [...WORK_STATE.lines, SIDE] } });
  // Files the arterials anew before it counts, so a junction that no longer finds its entry would
  // get another one here and raise the total. The second number tells how many entries bear the
  // name 世纪路口.
  const entries = () =>
    page.evaluate((name) => {
      for (const line of qv.state.lines) qv.lineToSpotSync(line, qv.solveLine(line));
      const named = qv.state.spotLedger.filter((entry) => entry.name === name).length;
      return [qv.state.spotLedger.length, named];
    }, '世纪路口');
  // Four and five junctions, of which they share one.
  expect(await entries()).toEqual([8, 0]);

  // The rename is typed on the side arterial, so that it has to reach the other one, whose page
  // isn't open.
  await page.evaluate(() => {
    qv.switchTab('config');
    qv.openLineDetail('line-side');
  });
  const field = page.locator('#ldBody .ld-card').nth(1).getByLabel('路口名称').first();
  await field.fill('北口');
  await field.press('Enter');
  // 北口 is the side arterial's third junction, 0.0049° or some 545 m north of the crossing, so the
  // name belongs to another place. The refusal must also put the former name back into the field.
  await expect
    .poll(() => page.locator('#toastMsg').textContent())
    .toContain('上海市已有名为「北口」的另一个路口');
  await expect.poll(() => field.inputValue()).toBe(CROSSING.name);
  await field.fill('世纪路口');
  await field.press('Enter');
  await page.evaluate(() => qv.closeLineDetail());
  // Typed on one arterial only, the name must stand at index 1 of both.
  const names = await page.evaluate(() => qv.state.lines.map((line) => line.intersections[1].name));
  expect(names).toEqual(['世纪路口', '世纪路口']);
  // Still eight: the shared entry has taken the new name, and none was left behind under the old
  // one.
  expect(await entries()).toEqual([8, 1]);

  // Its entry goes along when it is moved, so that it doesn't get another.
  await page.evaluate(() => {
    const { intersections } = qv.state.lines[0];
    const [it] = intersections;
    // A move takes two calls: the first one names the junction and its target, about 950 m to the
    // west, and the second one confirms it.
    qv.qvAskMovePoint(0, it, { lat: it.lat, lng: it.lng - 0.01 }, null, qv.state.lines[0]);
    qv.qvMovePointConfirm();
  });
  expect(await entries()).toEqual([8, 1]);
  // The crossing itself takes the other arterial along, and comes back with it.
  for (const east of [0.01, -0.01]) {
    // If the other arterial's record stayed behind, the two would lie some 950 m apart and could
    // no longer pass for one junction, which the count below would show. The second round undoes
    // the first, so CROSSING's coordinates are right again for the steps that follow.
    await page.evaluate((east) => {
      const [line] = qv.state.lines;
      const [, it] = line.intersections;
      qv.qvAskMovePoint(1, it, { lat: it.lat, lng: it.lng + east }, null, line);
      qv.qvMovePointConfirm();
    }, east);
    expect(await entries()).toEqual([8, 1]);
  }

  // A new arterial over the crossing.
  await page.evaluate(({ lat, lng }) => {
    qv.addLine();
    // Eleven metres from the crossing, near enough for the dialog to suggest its name.
    qv.qvAskAddPoint({ lat: lat + 0.0001, lng }, 'add');
  }, CROSSING);
  const name = page.locator('#qvAddPtName');
  await expect.poll(() => name.inputValue()).toBe('世纪路口');
  // With this button the user denies that it is the known junction, and a numbered name replaces
  // the suggestion. He then types the known name after all, which must lead to the one entry as if
  // he had accepted it.
  await page.getByRole('button', { name: '是另一个路口' }).click();
  expect(await name.inputValue()).toBe('路口1');
  await name.fill('世纪路口');
  await page.getByRole('button', { name: '确认添加' }).click();
  await page.evaluate(
    ({ lat, lng }) => qv.qvDoAddPoint({ lat: lat + 0.006, lng: lng + 0.004 }, 'add', '新口'),
    CROSSING,
  );
  // The second point lies about 770 m from the crossing and is a junction of its own, so eight
  // entries become nine. The first point adds none, and the name still occurs once.
  expect(await entries()).toEqual([9, 1]);

  // From the other street the map names the same crossing the other way round.
  const known = await page.evaluate(({ lat, lng }) => {
    // Both questions give the two streets in reverse order. At 0.001°, about 110 m away, the
    // answer is the name that the junction already has; at 0.054°, about 6 km, it is the map's own
    // wording.
    qv.qvJunctionRename(qv.state.lines[0].intersections[1], '世纪大道与张杨路交叉口');
    return [0.001, 0.054].map((away) =>
      qv.qvCrossingName({ lat: lat + away, lng }, '张杨路与世纪大道交叉口'),
    );
  }, CROSSING);
  expect(known).toEqual(['世纪大道与张杨路交叉口', '张杨路与世纪大道交叉口']);

  // An import adds a namesake without a place. It takes another name, and the junction keeps name and entry.
  const after = await page.evaluate((name) => {
    const own = qv.state.spotLedger.find((entry) => entry.name === name)!;
    // The clone differs from the real entry only in its id and its missing place. The plan carries
    // coordinates of its own, so these are cleared as well.
    const twin = { ...structuredClone(own), id: 'twin', lat: null, lng: null };
    Object.assign(twin.plan!, { lat: null, lng: null });
    qv.state.spotLedger.push(twin);
    qv.openSpotFromLedger('twin', null);
    qv.spotEnsure().name = '甲路口';
    const [, it] = qv.state.lines[0].intersections;
    // Saving the twin under its new name must touch neither the arterial's junction nor the link
    // to its entry, which is why the junction's entry is compared by id and not by name.
    return [qv.spotLedgerSave()?.name, it.name, qv.qvEntryOf(it)?.id === own.id];
  }, known[0]);
  expect(after).toEqual(['甲路口', known[0], true]);
});

test('a junction that moves a little moves wherever it stands, and its neighbour of the same name stays', async ({
  open,
}) => {
  // The map gives one name to crossings that lie 180 m apart.
  const beside = [0.0016, 0.008].map((away) => ({ ...CROSSING, lat: CROSSING.lat + away }));
  // Its first junction bears the crossing's name but lies 0.0016° away, about 180 m. It must stay
  // put while the crossing is moved by less than half of that at a time.
  const near = {
    ...LINE,
    id: 'line-near',
    name: '邻路',
    intersections: [beside[0], { ...beside[1], name: '终点' }],
  };
  const { page } = await open({ work: { lines: [...WORK_STATE.lines, SIDE, near] } });
  const moved = await page.evaluate(() => {
    const [line, side, near] = qv.state.lines;
    qv.lineToSpotSync(line, qv.solveLine(line));
    // Two records of one crossing, one on each arterial. The moves change them in place, so these
    // references go on showing the current position.
    const [it, other] = [line.intersections[1], side.intersections[1]];
    const entry = qv.qvEntryOf(it)!;
    const drag = (own: typeof it, on: typeof line) => (to: { lat: number; lng: number }) => {
      qv.qvAskMovePoint(1, own, to, null, on);
      qv.qvMovePointConfirm();
    };
    // Five ways to move the same junction, each taking a target place, so that the loop below can
    // hold them to the same results. The last two go through the forms that a user fills in, and
    // take effect when these are saved.
    const ways = {
      'on one arterial': drag(it, line),
      'on the other': drag(other, side),
      'its entry on a map': (to: { lat: number; lng: number }) => qv.qvJunctionMoves(entry, to),
      'in the archive': ({ lat, lng }: { lat: number; lng: number }) => {
        qv.archiveEditWizard(entry.id);
        qv.archWizPickSync(lat, lng);
        qv.archWizSaveDo();
      },
      'in its design': ({ lat, lng }: { lat: number; lng: number }) => {
        qv.openSpotFromLedger(entry.id, null);
        qv.spotSetGps(`${lat}, ${lng}`);
        qv.spotLedgerSave();
      },
    };
    const metres = (a: typeof it, b: typeof it) => qv.qvKm([a.lat, a.lng], [b.lat, b.lng]) * 1000;
    /** By how much the ways to its neighbours are longer than the map has them. */
    const surplus = () =>
      [line, side].flatMap(({ intersections: [before, own, after] }) => [
        own.distance - metres(before, own),
        after.distance - metres(own, after),
      ]);
    // The place is kept in four records: the junction on either arterial, the archive entry and
    // that entry's plan. Formatted alike, they make a set of one element when they agree.
    const places = () =>
      [it, other, qv.qvEntryOf(it)!, qv.qvEntryOf(it)!.plan!].map((record) =>
        qv.qvFmtLL(record.lat, record.lng),
      );
    const found = Object.entries(ways).map(([way, move], i) => {
      // The numbers are copied before the move, because the move changes the record itself.
      const [former, { lat, lng }] = [surplus(), it];
      // North and south alternate in steps of about 67 m, so after five moves the crossing is only
      // 0.0006° north of its start. It thus keeps at least 0.001°, some 110 m, from the neighbour
      // of its name.
      move({ lat: lat + (i % 2 ? -0.0006 : 0.0006), lng: lng + 0.0002 });
      const off = surplus().map((more, k) => Math.abs(more - former[k]));
      // The road may be longer than the straight line, and a move must keep that surplus to within
      // 1.5 m. It is compared with the state just before the same move, so roundings don't add up
      // over the five.
      return [way, new Set(places()).size, it.lat !== lat, Math.max(...off) <= 1.5];
    });
    // Saved once more without another place, it measures nothing anew.
    side.intersections[1].distance = 777;
    // The side arterial's record is now 11 m off and its distance a typed one, while the entry is
    // saved with the place it already has. If saving measured again regardless, the 777 would be
    // lost.
    other.lat += 0.0001;
    ways['in the archive'](it);
    const typed = other.distance;

    // A plan that is older than a move brings the junction back to where it lies by now.
    qv.selectLine(line.id);
    qv.optimizeNow();
    qv.saveCurrentPlanExec(0, '原方案');
    // The crossing leaves the first arterial, so the move that follows reaches only the side
    // arterial and the entry. The saved plan still holds the former place.
    qv.ldDelIt(1);
    const former = other.lat;
    qv.qvJunctionMoves(qv.qvEntryOf(other)!, { lat: former + 0.0005, lng: other.lng });
    qv.applyPlan(qv.state.savedPlans.findIndex(({ name }) => name === '原方案'));
    // The junction is read from the arterial again, since applying the plan has put it back after
    // the deletion. Both differences must be the 0.0005° of the move; a first one near zero would
    // mean that the plan's old place had won.
    const back = [line.intersections[1].lat - former, other.lat - former];
    return { found, typed, back, stays: near.intersections[0].lat };
  });
  // The expected rows take their labels from the result, so a failure names the way that went
  // wrong. The 1 stands for four records in one place.
  expect(moved.found).toEqual(moved.found.map(([way]) => [way, 1, true, true]));
  expect(moved.back).toEqual([expect.closeTo(0.0005, 6), expect.closeTo(0.0005, 6)]);
  expect([moved.typed, moved.stays]).toEqual([777, beside[0].lat]);
});

test('what nobody has placed names and measures nothing, and takes the place that it is given', async ({
  open,
}) => {
  const { page } = await open({ work: { lines: [...WORK_STATE.lines, SIDE] } });
  const found = await page.evaluate(() => {
    const [line, side] = qv.state.lines;
    qv.selectLine(line.id);
    qv.ldAddIt();
    // The junction just appended. It has coordinates, but the program chose them, and so they must
    // not count as a known place.
    const it = line.intersections.at(-1)!;
    qv.qvJunctionRename(it, '望江路口');
    qv.lineToSpotSync(line, qv.solveLine(line));
    const there = { lat: it.lat, lng: it.lng };
    // Asked for exactly these coordinates, the search must still find nothing, because nobody has
    // confirmed them.
    const known = qv.qvJunctionAt(there, []);
    // The next junction is placed 0.02° away, about 2.2 km. Its distance must nevertheless be 400
    // and not that figure, as there is no real place to measure from.
    qv.qvDoAddPoint({ lat: it.lat - 0.02, lng: it.lng }, 'add', '下一路口');
    const beside = line.intersections.at(-1)!.distance;
    // The real one, far from where the program has put it.
    const isTaken = qv.qvJunctionNameTaken(
      { lat: it.lat + 0.03, lng: it.lng },
      '望江路口',
      side.intersections,
    );
    // Giving the design a place and saving it settles the matter for the junction too: the
    // unplaced mark goes, and the junction and its entry take the same latitude.
    qv.openSpotFromLedger(qv.qvEntryOf(it)!.id, null);
    qv.spotSetGps(`${there.lat + 0.001}, ${there.lng}`);
    qv.spotLedgerSave();
    const placed = [it.unplaced, it.lat - there.lat, qv.qvEntryOf(it)!.lat === it.lat];
    // Two crossings to which the map gives one name are two.
    const [, near] = line.intersections;
    const apart = { ...near, name: '路口9', lat: near.lat + 0.0016 };
    side.intersections.push(apart);
    // The two lie about 180 m apart, and the second one asks for the first one's name. Any other
    // answer than that name makes free false, which is what the test wants.
    return { known, beside, isTaken, placed, free: qv.qvJunctionFreeName(apart, near.name) === near.name };
  });
  expect(found).toEqual({
    known: null,
    beside: 400,
    isTaken: false,
    placed: [undefined, expect.closeTo(0.001, 5), true],
    free: false,
  });
});

test('one wrong digit in a coordinate is refused at once, and no arterial is measured anew', async ({
  open,
}) => {
  const { page } = await open();
  const found = await page.evaluate(() => {
    const [line] = qv.state.lines;
    const [, it] = line.intersections;
    qv.lineToSpotSync(line, qv.solveLine(line));
    const spacings = () => line.intersections.map(({ distance }) => distance).join();
    const before = [it.lng, spacings()].join();
    // Ten degrees of longitude are hundreds of kilometres here, far beyond the 50 km that the
    // refusal mentions.
    const far = { lat: it.lat, lng: it.lng + 10 };
    const { id } = qv.qvEntryOf(it)!;
    qv.openSpotFromLedger(id, null);
    const told = () => document.getElementById('toastMsg')!.textContent!;
    qv.spotSetGps(`${far.lat}, ${far.lng}`);
    // The message is read at once, since the next action writes over it.
    const typed = told();
    const kept = qv.state.spot!.lng === it.lng;
    // The counterpart to the refusal: far.lat is the junction's own latitude, so this text is its
    // true place and has to be accepted.
    qv.spotSetGps(`${far.lat}, ${it.lng}`);
    const isTaken = told().startsWith('已记录');
    qv.qvAskMovePoint(1, it, far, null, line);
    const dragged = told();
    // The entry was filed where the user worked, and the arterial runs there.
    const entry = qv.qvEntryOf(it)!;
    // A rough place equal to the entry's own marks it as filed where the user worked. Such an
    // entry may otherwise be dragged a long way, but here the arterial's neighbours still set the
    // limit.
    entry.plan!.roughLL = qv.qvFmtLL(entry.lat, entry.lng);
    const dropped = qv.qvMoveRefusal(entry, far);
    return { typed, dragged, dropped, kept, isTaken, stays: [it.lng, spacings()].join() === before };
  });
  const refusal = `该位置距干线「${(WORK_STATE.lines[0] as { name: string }).name}」的相邻路口超过 50 km，请检查坐标`;
  const refused = { typed: refusal, dragged: refusal, dropped: refusal };
  expect(found).toEqual({ ...refused, kept: true, isTaken: true, stays: true });
});

test('a junction that nobody has placed can be dragged to its place, but not onto another one of its name', async ({
  open,
}) => {
  const { page } = await open();
  const found = await page.evaluate(() => {
    const [{ lat, lng, name }] = qv.state.lines[0].intersections;
    // Rough because roughLL repeats the coordinates. It lies 0.1°, about 11 km, north of the
    // placed junction.
    const rough = { lat: lat + 0.1, lng, roughLL: qv.qvFmtLL(lat + 0.1, lng) };
    const entry = {
      id: 'SL1',
      name: '滨江路口',
      city: qv.state.city,
      ...rough,
      plan: { roughLL: rough.roughLL },
    };
    const placed = { id: 'SL2', name, city: qv.state.city, lat, lng };
    qv.state.spotLedger.push(...([entry, placed] as unknown as typeof qv.state.spotLedger));
    const to = { lat: lat + 0.05, lng };
    const moves = [qv.qvJunctionMoves(entry, to), entry.lat === to.lat];
    // Back to the rough place, but now with the name of the placed junction. The target in the
    // next move is some 110 m from that one, so the two would merge into one if it were allowed.
    Object.assign(entry, { ...rough, name });
    qv.spotLedgerApplyToSpot(entry as unknown as (typeof qv.state.spotLedger)[0]);
    const stays = !qv.qvJunctionMoves(entry, { lat: lat + 0.001, lng });
    // A refused move must leave both the entry and the design that is open for it where they were.
    return [...moves, stays, entry.lat === rough.lat, qv.spotEnsure().lat === rough.lat];
  });
  expect(found).toEqual([true, true, true, true, true]);
});

test('a junction that is typed to the place of its namesake by mistake keeps an entry of its own', async ({
  open,
}) => {
  const { page } = await open({ work: { lines: [...WORK_STATE.lines, SIDE] } });
  const entries = () =>
    page.evaluate(async (name) => {
      // The list is read after a pull, so that it shows what is left once the data have been
      // synchronised, not just what the page held.
      await qv.qvDataSync.pull();
      return qv.state.spotLedger.filter((entry) => entry.name === name).map(({ id }) => id);
    }, LINE.intersections[0].name);
  await page.evaluate(() => {
    for (const line of qv.state.lines) qv.lineToSpotSync(line, qv.solveLine(line));
  });
  const ids = await entries();
  expect(ids).toHaveLength(2);
  await page.evaluate(
    ([id, { lat, lng }]) => {
      qv.openSpotFromLedger(id);
      // The coordinates are written straight into the open design, so the check of a typed
      // position has no say and the save has to cope with two entries of one name in one place.
      Object.assign(qv.spotEnsure(), { lat, lng });
      qv.spotLedgerSave();
    },
    [ids[1], LINE.intersections[0]] as const,
  );
  expect(await entries()).toEqual(ids);
});

test('every view leaves a stranger of the same name its own figures', async ({ open }) => {
  const { page } = await open({ work: { lines: [...WORK_STATE.lines, SIDE] } });
  const [near, far] = await page.evaluate(() => {
    for (const line of qv.state.lines) qv.lineToSpotSync(line, qv.solveLine(line));
    const [first] = qv.state.lines[0].intersections;
    const stranger = qv.state.lines[1].intersections[3];
    const entries = [first, stranger].map((it) => qv.qvEntryOf(it)!);
    // Twice the traffic, so that grades and delays differ.
    for (const { lanes } of Object.values(entries[1].plan!.arms))
      for (const lane of lanes) lane.q = 2 * lane.q!;
    return entries.map(({ id }) => id);
  });
  expect(near).not.toBe(far);
  const shown = await page.evaluate(() => {
    const opened: (string | undefined)[] = [];
    // Pairs an arterial with a junction: the first one's junction 0 and the second one's junction
    // 3, which share a name.
    for (const [i, at] of [0, 3].entries()) {
      qv.selectLine(qv.state.lines[i].id);
      qv.switchTab('evaluation');
      qv.qvOpenItEval(at);
      opened.push(qv.__qvItEval?.ledId);
      qv.qvCloseModal('qvItEvalModal');
    }
    return opened;
  });
  expect(shown).toEqual([near, far]);
  // Opening the one after the other brings its own design.
  const flows = await page.evaluate(
    (ids) =>
      ids.map((id) => {
        qv.openSpotFromLedger(id, null);
        const { plan } = qv.state.spotLedger.find((entry) => entry.id === id)!;
        // The open design must match its own entry in flow and in id; a lookup by name could bring
        // the other one's.
        return qv.spotEnsure().arms.N.lanes[0].q === plan!.arms.N.lanes[0].q && qv.spotOpenEntry()?.id === id;
      }),
    [near, far],
  );
  expect(flows).toEqual([true, true]);

  // A new design at a third place leaves both alone.
  const kept = await page.evaluate(() => {
    const before = qv.state.spotLedger.length;
    const [{ name }] = qv.state.lines[0].intersections;
    // The third namesake lies far from both. It must get an entry of its own, hence the difference
    // of 1, and must not inherit periods from either of the others.
    qv.state.spot = { ...qv.spotDefault(), name, lat: 31.4, lng: 121.6 };
    qv.state.spot.__savedSig = '';
    qv.renderSpot();
    const entry = qv.spotLedgerSave();
    return [qv.state.spotLedger.length - before, entry?.periods ?? null];
  });
  expect(kept).toEqual([1, null]);
});

test('an arterial in a county town goes with the junctions that were imported for its city, not with their neighbours’ namesakes', async ({
  open,
}) => {
  // The first two lie nearer to the other city's centre, and the program itself gives the first one that city.
  const towns = [
    { town: '启东', city: '南通市', other: '上海市', lat: 31.8081, lng: 121.6574 },
    { town: '太仓', city: '苏州市', other: '上海市', lat: 31.4576, lng: 121.1309 },
    { town: '昆山', city: '苏州市', other: '常州市', lat: 31.3856, lng: 120.9807 },
    { town: '无锡', city: '无锡市', other: '常州市', lat: 31.5704, lng: 120.3055 },
    { town: '平陆', city: '运城市', other: '三门峡市', lat: 34.8372, lng: 111.217 },
    // Nobody has imported its own junctions, and it can't take the others' names.
    { town: '常熟', city: '苏州市', other: '常州市', lat: 31.6539, lng: 120.7525, isNew: true },
  ];
  const lines = towns.map(({ town, city, lat, lng }) => ({
    ...LINE,
    id: town,
    name: `${town}大道`,
    city,
    prov: '江苏省',
    intersections: ['0路口', '东口'].map((name, i) => ({
      ...CROSSING,
      name: town + name,
      lat,
      lng: lng + i / 200,
    })),
  }));
  const { page } = await open({ work: { lines } });
  const flows = ['北', '东', '南', '西'].map((side) => `${side}进口_直行车道数,${side}进口_直行流量`);
  // The other city's rows come before the right ones, so taking the first entry of a name would
  // pick the wrong junction. Five towns give four rows each and the new one two, 22 in all.
  const rows = towns.flatMap(({ town, city, other, isNew }) =>
    (isNew ? [other] : [other, city]).flatMap((its) =>
      [0, 1].map((i) => `${town}${i}路口,${its},2,400,2,400,1,200,1,200`),
    ),
  );
  const found = await page.evaluate(
    async (csv) => {
      await qv.archImportExcel(new File([csv], '路口.csv'));
      for (const line of qv.state.lines) {
        // The second junction gets its imported name only now, so a rename has to find the right
        // city's entry as well. In 常熟 the name is refused and 东口 stays.
        qv.qvJunctionRename(line.intersections[1], `${line.id}1路口`);
        qv.lineToSpotSync(line, qv.solveLine(line));
      }
      const timed = qv.state.spotLedger.filter((entry) => entry.linePhases);
      const others = qv.state.spotLedger.filter((entry) => !entry.linePhases);
      const phases = () => JSON.stringify(qv.state.lines.map(({ intersections }) => intersections));
      const before = phases();
      const given: string[] = [];
      // Each entry that no arterial has claimed is opened, synchronised both ways, saved and
      // moved. None of this may hand it an arterial's phases or change a junction on one, which
      // the snapshot in before would reveal.
      for (const { id, name } of others) {
        qv.openSpotFromLedger(id, null);
        for (const line of qv.state.lines) qv.lineToSpotSync(line, qv.solveLine(line));
        if (qv.spotEnsure().linePhases) given.push(name);
        qv.spotToLineSync();
        qv.spotLedgerSave();
        // It lies where the user worked until he drags it to its place.
        const entry = qv.state.spotLedger.find((own) => own.id === id)!;
        const [lat, lng] = qv.qvCityCenterLL(entry.city)!;
        Object.assign(entry, { lat, lng });
        entry.plan!.roughLL = qv.qvFmtLL(lat, lng);
        qv.qvJunctionMoves(entry, { lat: lat + 0.01, lng });
      }
      const controls = new Set(others.map((entry) => qv.archControlNow(entry)));
      const cities = timed.map(({ name, city }) => `${name} ${city}`);
      return {
        cities,
        count: qv.state.spotLedger.length,
        controls: [...controls],
        given,
        stays: phases() === before,
      };
    },
    [`路口名,城市,${flows}`, ...rows].join('\n'),
  );
  // The 22 imported entries and two new ones for 常熟 make 24. Twelve belong to arterials and are
  // listed with their cities; the other twelve remain under single-junction control.
  expect(found).toEqual({
    cities: towns.flatMap(({ town, city, isNew }) =>
      [`0路口 ${city}`, `${isNew ? '东口' : '1路口'} ${city}`].map((its) => town + its),
    ),
    count: 24,
    controls: ['单点优化'],
    given: [],
    stays: true,
  });
});

test('an arterial that a double click begins in a county town takes the junctions that were imported for the chosen city', async ({
  open,
}) => {
  // Both lie nearer to another city's centre; the program itself corrects the first one's.
  const towns = [
    { city: '黄冈市', lat: 29.844, lng: 115.561 },
    { city: '运城市', lat: 34.837, lng: 111.217 },
  ];
  const { page } = await open();
  const timed: string[] = [];
  for (const { city, lat, lng } of towns) {
    const names = [1, 2].map((n) => `${city}${n}路口`);
    const rows = [
      '路口名,城市,北进口_直行车道数,北进口_直行流量',
      ...names.map((name) => `${name},${city},2,400`),
    ];
    await page.evaluate(
      async ([city, csv]) => {
        // The city is chosen before the import and the clicks, because it is what the new arterial
        // should go by, rather than the nearest centre.
        qv.onCityChange(city);
        await qv.archImportExcel(new File([csv], '路口.csv'));
      },
      [city, rows.join('\n')],
    );
    for (const [i, name] of names.entries()) {
      // The first point begins the arterial, and the second one, 0.005° further east, continues
      // it.
      await page.evaluate((at) => qv.qvAskAddPoint(at, null), { lat, lng: lng + i / 200 });
      await page.locator('#qvAddPtName').fill(name);
      await page.getByRole('button', { name: '确认添加' }).click();
    }
    timed.push(...names);
  }
  const entries = await page.evaluate(() => {
    for (const line of qv.state.lines.slice(1)) qv.lineToSpotSync(line, qv.solveLine(line));
    // An entry without phases yields no name, so the comparison fails both for an imported
    // junction that was passed over and for a duplicate made beside it.
    return qv.state.spotLedger.map(({ name, linePhases }) => linePhases && name);
  });
  expect(entries).toEqual(timed);
});

test('a junction that an arterial has taken over without a place gets that of its entry, whatever its name', async ({
  open,
}) => {
  const [lat, lng] = [32.0162, 120.8646];
  // Both junctions have the same provisional coordinates, so the place can't tell them apart; 路口3
  // also looks like a name given by default.
  const junctions = ['人民路口', '路口3'].map((name) => ({ ...CROSSING, name, lat, lng, unplaced: true }));
  const spotLedger = junctions.map(({ name }) => {
    const plan = { ...spotDefault(), lat, lng, roughLL: `${lat.toFixed(6)}, ${lng.toFixed(6)}` };
    return { id: name, name, city: '南通市', lat, lng, plan };
  });
  const line = { ...LINE, id: 'picked', city: '南通市', intersections: junctions };
  const { page } = await open({ work: { city: '南通市', lines: [line], spotLedger } });
  const places = await page.evaluate(() => {
    // The loop runs over a copy of the list, so that saving an entry can't disturb it.
    for (const [i, { id }] of [...qv.state.spotLedger].entries()) {
      qv.archiveEditWizard(id);
      // The new places are nearly 70 km from the provisional ones. The move must still go through,
      // as no neighbour has a confirmed place so far away.
      qv.archWizPickSync(32.533, 120.467 + i / 200);
      qv.archWizSaveDo();
    }
    return qv.state.lines[0].intersections.map((it) => [qv.qvEntryOf(it)?.id, it.lng]);
  });
  expect(places).toEqual([
    ['人民路口', 120.467],
    ['路口3', 120.472],
  ]);
});
