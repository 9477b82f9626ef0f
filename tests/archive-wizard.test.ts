/** The wizard of the archive: a new junction by keyboard alone, and an existing one that keeps what it had. */
import type { Page } from 'playwright-core';
import type { ArchWizState } from '../app/archive/wizard/wizard-state.ts';
import { spotDefault } from '../app/core/junction/design.ts';
import type { Registry } from '../app/core/kit/registry.ts';
import type { ArchiveEntry } from '../app/core/model/archive.ts';
import { expect, test } from './support.ts';

/**
 * The wizard's state isn't part of the registry's type. It is added here for the tests that read
 * the design and the periods directly; it is null while nothing is open.
 */
declare const qv: Registry & { __archWiz: ArchWizState | null };

/** Goes from control to control until one says this. */
async function tabTo(page: Page, text: string, key: 'Tab' | 'Shift+Tab' = 'Tab'): Promise<void> {
  // The limit turns a control that the keyboard can't reach into an error with its name, where
  // focus would otherwise go round for ever. The check comes before the key, so a control that has
  // the focus already costs no step.
  for (let i = 0; i < 40; i++) {
    const here = await page.evaluate(() => {
      const at = document.activeElement;
      // Visible text and `aria-label` are searched as one string, since icon buttons and inputs
      // may have just the latter. Focus on anything else yields an empty string, and the walk goes
      // on.
      return at?.matches('button, input') ? `${at.textContent} ${at.getAttribute('aria-label')}` : '';
    });
    if (here.includes(text)) return;
    await page.keyboard.press(key);
  }
  throw new Error(`no way to ${text}`);
}

async function press(page: Page, text: string): Promise<void> {
  // Uses Enter on the focused control where a click would do, because a click would also succeed
  // on a button that can't be reached by keyboard.
  await tabTo(page, text);
  await page.keyboard.press('Enter');
}

test('a junction is entered by keyboard, its gaps are filled, and it runs at every hour', {
  timeout: 60_000,
}, async ({ open }) => {
  const { page } = await open({ map: true });
  // What is open for editing has not been saved, and must come through. How it stood is noted a moment after the start, or
  // when somebody asks.
  await page.evaluate(() => {
    qv.qvSpotDirty();
    qv.spotEnsure().yellow = 5;
    qv.switchTab('archive');
  });
  await press(page, '＋ 新建路口');
  await press(page, '确定');
  // There is no `tabTo` before this: the second step has to put the focus into the name field by
  // itself, or the text would go elsewhere.
  await page.keyboard.press('Control+A');
  await page.keyboard.type('云山路口');
  await page.keyboard.press('Enter');
  await tabTo(page, '北进口第1车道流量');
  await page.keyboard.press('Control+A');
  await page.keyboard.type('333');
  // The button is approached backwards from the lane's field, so the order of focus has to work in
  // both directions. Going on and back again must leave the typed 333 in place, which is checked
  // before the wizard is finished.
  await tabTo(page, '下一步：生成流量图', 'Shift+Tab');
  await page.keyboard.press('Enter');
  await tabTo(page, '← 上一步', 'Shift+Tab');
  await page.keyboard.press('Enter');
  expect(await page.getByLabel('北进口第1车道流量').inputValue()).toBe('333');
  await press(page, '下一步：生成流量图');
  await press(page, '下一步：确认生成');
  await press(page, '确认生成 →');
  // The periods on offer don't cover the whole week. This answer fills the gaps, and the two lists
  // of hours below show with what.
  await press(page, '同步补齐并继续');
  await press(page, '确认生成档案');

  const running = await page.evaluate(() => {
    const entry = qv.spotLedgerFind('云山路口')!;
    const day = (date: string) =>
      Array.from({ length: 24 }, (_, h) => {
        // Samples each hour at half past: h = 7 gives 07:30. Without a zone in the text the date
        // is read in the local time of the page, as are the hours of the periods. 无 stands for an
        // hour at which no scheme runs.
        const at = new Date(`${date}T${String(h).padStart(2, '0')}:30`);
        return qv.archRunningScheme(entry, at)?.name ?? '无';
      });
    return { workday: day('2026-03-04'), sunday: day('2026-03-08'), flow: entry.periodFlow?.早高峰['N.L'] };
  });
  expect(running.workday).not.toContain('无');
  expect(running.sunday).not.toContain('无');
  // 2026-03-04 is a Wednesday, 2026-03-08 a Sunday. At 07:30 the workday runs 早高峰 itself, while
  // the Sunday runs the scheme that was made from it to fill the gap from 07:00 to 09:00.
  expect([running.workday[7], running.sunday[7]]).toEqual(['早高峰', '补齐·早高峰 07:00–09:00']);
  // The flow typed for the first lane from the north arrives as the left turn of the peak.
  expect(running.flow).toBe(333);
  // The design that was open beforehand must still be the same one: yellow 5 and no name. The
  // junction from the wizard may not have taken its place.
  expect(await page.evaluate(() => [qv.spotEnsure().yellow, qv.spotEnsure().name])).toEqual([5, '']);
});

test('the button that leads on stays under the pointer through all steps, and a double click leads one step on', async ({
  open,
}) => {
  const { page } = await open();
  await page.evaluate(() => {
    qv.switchTab('archive');
    qv.archiveNew();
  });
  // Measured once, in the first step. The clicks that lead on go to this spot and not to the
  // button, so a button that moves or shrinks by more than a few pixels in a later step is missed
  // and the title stays behind.
  const button = (await page.locator('#archWizModal .dialog-foot .main').boundingBox())!;
  // As near to its corner as one may click.
  const [x, y] = [button.x + button.width - 3, button.y + button.height - 3];
  const title = page.locator('#archWizModal-title');
  // The round with double clicks comes first. If the second half of a double click reached the
  // button of the next step, the title would be one step ahead of the expected number.
  for (const press of ['dblclick', 'click'] as const) {
    for (const step of [2, 3, 4, 5]) {
      await page.mouse[press](x, y);
      expect(await title.textContent()).toContain(`第 ${step} 步`);
      if (step === 2) await page.locator('#awName').fill('甲路口');
    }
    // Goes back to step 1 by the same gesture, so that the round with single clicks starts where
    // this one did.
    for (const step of [4, 3, 2, 1]) {
      await page.getByRole('button', { name: '← 上一步' })[press]();
      expect(await title.textContent()).toContain(`第 ${step} 步`);
    }
  }
});

test('an entry keeps what the wizard did not change, and all of it when that is cancelled', async ({
  open,
}) => {
  const { page } = await open();
  await page.evaluate(() => qv.switchTab('archive'));
  await page.evaluate(() => qv.archiveNew());
  const foot = page.locator('#archWizModal .dialog-foot');
  const next = () => foot.locator('.main').click();
  await next();
  await page.locator('#awName').fill('甲路口');
  await next();
  await next();
  // With a period for the whole day there is no gap to fill, so the wizard can be finished without
  // the question that other tests answer with 同步补齐并继续.
  await page.getByRole('button', { name: '设为全天' }).click();
  await next();
  await next();
  await page.getByRole('button', { name: '确认生成档案' }).click();
  // The synchronisation notes who made an entry whenever it gets to it.
  const stored = () =>
    page.evaluate(() =>
      JSON.stringify([qv.spotLedgerFind('甲路口'), qv.spotEnsure()], (key, value) =>
        key === '__creator' ? undefined : value,
      ),
    );
  // Entry and open design as one JSON string. Comparing strings is stricter than comparing values:
  // a changed order of keys or a key that was added shows as well.
  const before = await stored();

  // Tries the way out from each of the five steps, because a step might write to the entry as soon
  // as it is drawn. A flow of 999 that got through would show in the string.
  for (const step of [1, 2, 3, 4, 5] as const) {
    await page.evaluate((step) => {
      qv.archiveEditWizard(qv.spotLedgerFind('甲路口')!.id);
      qv.archWizStep(step);
      qv.archWizLaneSet('N', 0, 'q', '999');
    }, step);
    // The listener has to be there before the click, since the question comes up while the click
    // is carried out.
    page.once('dialog', (question) => question.accept());
    await foot.getByRole('button', { name: '取消' }).click();
    expect(await stored()).toBe(before);
  }

  const edit = () => page.getByRole('button', { name: '编辑', exact: true }).click();
  const wizard = page.locator('#archWizModal');
  const asked: string[] = [];
  page.on('dialog', (question) => {
    asked.push(question.message());
    // Dismisses the first two questions and accepts those from the third on. The order in which
    // the questions come below is therefore part of the test.
    void (asked.length > 2 ? question.accept() : question.dismiss());
  });
  await edit();
  await page.keyboard.press('Escape');
  // With nothing changed, Escape closes the wizard at once and asks nothing.
  expect([await wizard.isVisible(), asked]).toEqual([false, []]);
  await edit();
  await page.evaluate(() => qv.archWizStep(4));
  const field = (label: string) => wizard.getByLabel(label, { exact: true });
  const enter = async (label: string, text: string) => {
    await field(label).fill(text);
    await field(label).press('Enter');
    return field(label).inputValue();
  };
  // 700 becomes 07:00, and the full-width colon is understood. 24:00 is a valid end and isn't
  // turned into 00:00. The text 9点 in the check after this is refused, and the field shows its
  // last good value.
  expect([await enter('时段开始', '700'), await enter('时段结束', '24：00')]).toEqual(['07:00', '24:00']);
  expect(await enter('时段结束', '9点')).toBe('24:00');
  await field('北进口pcu/h').fill('9000');
  await field('北进口pcu/h').press('Enter');
  expect(await wizard.innerText()).toContain('总流量比 Y≥1');
  await wizard.getByRole('button', { name: '＋ 添加时段' }).click();
  // The whole-day period bears that name already. Names are the keys of the flows, so a second 全天
  // would share them; the field goes back to 新时段.
  expect(await enter('时段名', '全天')).toBe('新时段');
  await wizard.getByRole('button', { name: '删除时段 新时段' }).click();
  // The deletion brings the first question, and that is dismissed. Both cards stay: the one for
  // the whole day and the one that was just added.
  expect(await wizard.locator('.aw-card').count()).toBe(2);
  // The first Escape raises question two, which is dismissed, so the wizard stays open. The second
  // raises question three, which is accepted, and it closes. What guards the end of the page has
  // to agree with that in both rounds.
  for (const open of [true, false]) {
    await page.keyboard.press('Escape');
    expect([await wizard.isVisible(), asked.length]).toEqual([open, open ? 2 : 3]);
    // The end of the page would lose as much.
    expect(await page.evaluate(() => qv.anyDirty())).toBe(open);
  }
  expect(await stored()).toBe(before);

  await edit();
  await next();
  await next();
  await page.getByLabel('北进口第1车道饱和流量').fill('1700');
  await next();
  await next();
  await next();
  await page.getByRole('button', { name: '确认更新档案' }).click();
  // The other period gets the timing that the fourth step has shown.
  expect(await page.locator('#toast').innerText()).not.toContain('已过期');
  // The first element of the stored pair is the entry. Both versions are parsed afresh, so they
  // can be altered below without touching the page.
  const [was, is] = [before, await stored()].map((text) => JSON.parse(text)[0]);
  expect(is.plan.arms.N.lanes[0].sat).toBe(1700);
  // The changed lane is put back to its old state, and what follows then compares the rest of the
  // plan. A second field altered by the wizard would show here.
  is.plan.arms.N.lanes[0] = was.plan.arms.N.lanes[0];
  // These keys may differ after a save. `delete` yields true for a missing key too, so the part
  // after && runs and both objects lose the key.
  for (const key of ['savedAt', 'createdAt', 'planSig', 'delay']) delete was[key] && delete is[key];
  expect(is.plan).toEqual(was.plan);
  // Periods and schemes are set to 0 on both sides, which leaves them out: new saturation leads to
  // new timings. The other fields of the entry must be equal.
  expect({ ...is, periods: 0, schemes: 0 }).toEqual({ ...was, periods: 0, schemes: 0 });
});

test('a junction of custom approaches is filed with the flows that were entered for its lanes', async ({
  open,
}) => {
  const { page } = await open();
  await page.evaluate(() => qv.switchTab('archive'));
  await page.getByRole('button', { name: '＋ 新建路口' }).click();
  const wizard = page.locator('#archWizModal');
  // A name given as a string matches parts of names as well, so several buttons may fit; the last
  // one is taken.
  const press = (name: string) => wizard.getByRole('button', { name }).last().click();
  await press('确定');
  await wizard.locator('input').first().fill('三岔口');
  await wizard.locator('select').last().selectOption('custom');
  await press('下一步');
  // Three approaches 120 degrees apart with one lane each, so the lanes can be told apart by the
  // number of their approach alone.
  for (const angle of ['0', '120', '240']) {
    await wizard.locator('#awNewArmAng').fill(angle);
    await wizard.locator('#awNewArmLanes').fill('1');
    await press('＋ 添加进口');
  }
  // Nobody comes from the second.
  const flows = ['330', '0', '440'];
  for (const [i, flow] of flows.entries()) {
    await wizard.getByLabel(`进口${i + 1}第1车道流量`).fill(flow);
    // Tab leaves the field, so that the flow is taken over before the next one is filled in.
    await page.keyboard.press('Tab');
  }
  await press('下一步：生成流量图');
  await press('设为全天');
  await press('下一步：确认生成');
  await press('确认生成 →');
  await page.getByRole('button', { name: '确认生成档案' }).click();
  // The flows are turned into strings to compare them with what was typed. The 0 in the middle
  // matters: code that treated it as no entry would put the figure from the drawing in its place.
  const lanes = () => qv.spotLedgerFind('三岔口')!.plan!.carms!.map((arm) => String(arm.lanes[0].q));
  expect(await page.evaluate(lanes)).toEqual(flows);
});

test('junctions of every shape that were drawn first are judged by the counts that are typed later', async ({
  open,
}) => {
  const { page } = await open();
  // Each shape is saved once before a count is typed, so the entry already holds the traffic of
  // its drawing. The later counts have to win over that wherever they exist.
  const judged = await page.evaluate(() =>
    (['cross', 'T_east', 'ring', 'custom'] as const).map((type) => {
      qv.archiveNew();
      qv.archWizInfoSet('name', type);
      qv.archWizInfoSet('type', type);
      qv.archWizInfoGo();
      // Five approaches are added for `custom` alone. With 100 on each of them the expected flow
      // is 500.
      for (let i = 0; type === 'custom' && i < 5; i++) qv.archWizArmAdd();
      qv.archWizSaveDo();
      qv.archiveEditWizard(qv.spotLedgerFind(type)!.id);
      const { design, periods } = qv.__archWiz!;
      // The west is left out on purpose. Cross and ring keep their drawn 455 and 800 there, which
      // gives 755 and 1100; T_east comes to 300 from the three approaches that were typed.
      const refs = type === 'custom' ? design.carms!.map((_, i) => `c${i}`) : ['N', 'E', 'S'];
      for (const ref of refs) qv.archWizPeriodArmSet(periods[0].id, ref, '100');
      qv.archWizSaveDo();
      const figures = qv.qvItHcmOf(qv.spotLedgerFind(type));
      // Missing or invalid figures come out as something other than a number, so they fail the
      // comparison and don't pass for a flow of 0.
      return figures && !figures.invalid && Math.round(figures.flow);
    }),
  );
  // From the west as drawn.
  expect(judged).toEqual([300 + 455, 300, 300 + 800, 500]);
});

test('what was entered in the wizard outlives the end of the page, and is gone once the wizard is closed', async ({
  open,
}) => {
  const { page } = await open();
  const wizard = page.locator('#archWizModal');
  const flow = wizard.getByLabel('北进口第1车道流量');
  const begin = async () => {
    // The predicate may run before the scripts have, when a bare `qv` would throw; `typeof`
    // doesn't. A user must be known as well before the wizard is opened.
    await page.waitForFunction(() => typeof qv === 'object' && !!qv.qvCurrentUser());
    await page.evaluate(() => qv.archiveNew());
  };
  await begin();
  await wizard.locator('.main').click();
  await page.locator('#awName').fill('云山路口');
  await wizard.locator('.main').click();
  await flow.fill('333');
  await flow.press('Enter');
  const asked: string[] = [];
  // Registered before the reload, because the page holds back when a wizard with entries is open.
  // Accepting lets the reload go ahead.
  page.on('dialog', (question) => {
    asked.push(question.type());
    void question.accept();
  });
  await page.reload();
  await page.waitForFunction(() => typeof qv === 'object' && !!qv.qvCurrentUser());
  // Another entry is opened and closed first.
  await page.evaluate(() => {
    // The design is saved as an entry, which is then opened in the wizard and cancelled. A session
    // for another junction may neither overwrite nor remove the draft of the new one.
    qv.spotEnsure().name = '甲路口';
    qv.archiveEditWizard(qv.spotLedgerSave()!.id);
  });
  await wizard.getByRole('button', { name: '取消' }).click();
  // Whoever doesn't answer has nothing open, and nothing lost.
  await begin();
  // Escape leaves the offer of the draft unanswered. The next `begin` has to make the same offer
  // again, with 333 and the third step intact.
  await page.keyboard.press('Escape');
  expect(await wizard.isVisible()).toBe(false);
  await begin();
  await page.getByRole('button', { name: '继续填写' }).click();
  expect([await flow.inputValue(), await wizard.innerText()]).toEqual([
    '333',
    expect.stringContaining('第 3 步'),
  ]);
  await wizard.getByRole('button', { name: '取消' }).click();
  await begin();
  // With the draft gone, a new junction starts at its first step straight away, where the latitude
  // is asked. The two recorded questions came from the reload and the last 取消: nothing was asked
  // in between.
  expect([await page.locator('#awLat').isVisible(), asked]).toEqual([true, ['beforeunload', 'confirm']]);
});

test('the draft of a junction stays on disk until the junction itself has had time to get there', async ({
  open,
}) => {
  const { page } = await open();
  const onDisk = () =>
    page.evaluate(async () => {
      // Opened without a version, the database keeps the one that it has. The listener is added in
      // the same turn as the request, so the success can't be missed.
      const opening = indexedDB.open('quilvane-accounts');
      await new Promise((done) => opening.addEventListener('success', done));
      const records = opening.result.transaction('records').objectStore('records');
      const reading = records.get('quilvane_v2_archive_wizard|测试员|');
      await new Promise((done) => reading.addEventListener('success', done));
      // A connection left open could hold up a later upgrade of the database.
      opening.result.close();
      // The template turns a missing record into text too, so the polls compare strings in each
      // case.
      return `${reading.result}`;
    });
  await page.evaluate(() => {
    qv.archiveNew();
    qv.archWizInfoSet('name', '云山路口');
    qv.archWizStep(3);
    qv.archWizLaneSet('N', 0, 'q', '333');
  });
  await expect.poll(onDisk).toContain('云山路口');
  await page.evaluate(async () => {
    // Both are started at once, the saving of the junction and the writing of other records. If
    // the draft went with the first write that completes, a page that ended at this point could
    // have neither the draft nor the junction.
    qv.archWizSaveDo();
    // Other records are written meanwhile.
    qv.savePlatform();
    await new Promise((done) => setTimeout(done, 200));
  });
  // Read 200 ms after the save: the draft has to be there still. Just the poll after this waits
  // for it to go.
  expect(await onDisk()).toContain('云山路口');
  await expect.poll(onDisk).toBe('');
});

test('once the key of the map service is in order, the wizard finds the name that it was refused', async ({
  open,
}) => {
  const { page, map } = await open({ map: true });
  // Makes the map service answer the lookup of the name with an error. The hint has to tell of the
  // used-up quota, and the name stays to be found.
  map!.switches.push({ path: '/v3/geocode/regeo', answer: 'error' });
  await page.evaluate(() => qv.archiveNew());
  await page.locator('#archWizModal .main').click();
  const hint = page.locator('#awGeoHint');
  await hint.getByText('当日配额已用尽').waitFor();
  map!.switches.length = 0;
  // With the error switched off, this button alone has to start the lookup again. The place isn't
  // picked anew and the wizard isn't reopened.
  await hint.getByRole('button', { name: '检查或更换 Key' }).click();
  await hint.getByText('已按位置识别').waitFor();
  expect(await page.locator('#awName').inputValue()).not.toBe('');
});

test('a new junction gets its name and its roads by where it lies', async ({ open }) => {
  const { page } = await open({ map: true });
  /** Goes on to the lanes of a new junction at the crossing, and tells what is said of its name there. */
  const begin = async (at = 1) => {
    await page.evaluate((at) => {
      const { lat, lng } = qv.qvCurLine().intersections[at];
      qv.archiveNew();
      // 0.0002 degrees of latitude are about 22 metres, so the marker stands near the arterial's
      // junction but not exactly on it.
      qv.archWizPickSync(lat + 0.0002, lng);
    }, at);
    await page.getByRole('button', { name: '确定', exact: true }).click();
    const hint = page.locator('#awGeoHint');
    await expect.poll(() => hint.innerText()).toMatch(/^(已按位置识别|该位置已有路口档案)/);
    // The first six characters are just the length of 已按位置识别, which leaves out whatever the hint
    // says after it.
    return [(await hint.innerText()).slice(0, 6), await page.locator('#awName').inputValue()];
  };
  const [, found] = await begin();
  // Takes the found name apart into the road along the arterial and the one across it. A name of
  // another form gives null, and the test stops here.
  const [, along, across] = /^(.+)与(.+)交叉口$/.exec(found)!;
  await page.evaluate((name) => {
    qv.archWizCancel();
    qv.switchTab('config');
    // An arterial that is laid on the map gets the number as well. Nobody has calculated it yet.
    const { intersections: its } = qv.qvCurLine();
    // Gives the arterial's junctions the road name that the map reports, so that both sources
    // agree on it. The second junction then gets the found name with （2） behind it, which the map
    // alone can't know.
    for (const it of its) qv.qvJunctionRename(it, it.name.replace('杨高中路', name.split('与')[0]));
    qv.qvJunctionRename(its[1], `${name}（2）`);
    qv.autoDetectDirs(qv.qvCurLine(), true);
    // Puts an entry of the same name straight into the archive under another city, once with a
    // place far off and once with none. Neither may be taken for the crossing at the marker.
    const file = (id: string, place: object) => {
      const plan = { ...qv.spotDefault(), name, ...place };
      qv.state.spotLedger.push({ id, name, city: '苏州市', ...place, plan } as unknown as ArchiveEntry);
    };
    file('placed', { lat: 31.3, lng: 120.6 });
    file('unplaced', { lat: null, lng: null });
  }, found);

  // Another city's crossing of that name is another one.
  expect(await begin()).toEqual(['已按位置识别', `${found}（2）`]);
  await page.getByRole('button', { name: '下一步 →' }).click();
  // The arterial runs from west to east.
  const roads = await page.evaluate(() => {
    const { N, E } = qv.__archWiz!.design.arms;
    return [N.name, E.name];
  });
  // The arterial runs from west to east, so its own road meets the junction at the east arm and
  // the crossing road at the north arm. Names that went by the order in the junction's name would
  // be the wrong way round.
  expect(roads).toEqual([across, along]);

  // So does one that is named in 单点优化.
  const named = await page.evaluate((name) => {
    qv.archWizCancel();
    const { lat, lng } = qv.qvCurLine().intersections[1];
    qv.spotWizStart('', lat, lng);
    qv.spotSetJname(`${name}（2）`);
    const { N, E } = qv.spotEnsure().arms;
    return [N.name, E.name];
  }, found);
  expect(named).toEqual([across, along]);

  // On the map of 单点优化 as well, and nobody files the same junction twice.
  const pick = async () => {
    await page.evaluate(() => {
      const { lat, lng } = qv.qvCurLine().intersections[1];
      // Closes what an earlier call has left open, so `pick` can be used twice. The confirmation
      // isn't awaited; its outcome is read from the toast.
      qv.spotWizAbort();
      qv.switchTab('spot');
      qv.spotPickStart('', lat, lng);
      void qv.spotPickConfirm();
    });
    const toast = page.locator('#toastMsg');
    await expect.poll(() => toast.textContent()).toMatch(/自动取名为|已有路口/);
    return toast.textContent();
  };
  await page.evaluate(() => {
    // Drops the entry without a place, so what is left under that name lies elsewhere.
    qv.state.spotLedger = qv.state.spotLedger.filter(({ id }) => id !== 'unplaced');
  });
  expect(await pick()).toContain(`已自动取名为「${found}（2）」`);
  // Files the junctions of the arterial in the archive. The same pick that led to a name before
  // must now report the junction that exists.
  await page.evaluate(() => qv.lineToSpotSync(qv.qvCurLine(), qv.solveLine(qv.qvCurLine())));
  expect(await pick()).toContain(`此处已有路口「${found}（2）」`);

  // An arterial's junction is filed as that junction, also where another city has filed one of its name since.
  const [, next] = await begin(2);
  await page.evaluate((name) => {
    qv.archWizCancel();
    qv.qvJunctionRename(qv.qvCurLine().intersections[2], name);
    const place = { lat: 31.3, lng: 120.6 };
    const plan = { ...qv.spotDefault(), name, ...place };
    // Replaces the whole archive with one entry that has the junction's name but lies in another
    // city. The arterial's junction itself has no entry now.
    qv.state.spotLedger = [{ id: 'later', name, city: '苏州市', ...place, plan } as unknown as ArchiveEntry];
  }, next);
  expect(await begin(2)).toEqual(['已按位置识别', next]);
  page.once('dialog', (question) => question.accept());
  await page.getByRole('button', { name: '下一步 →' }).click();
  const filed = await page.evaluate(() => {
    qv.archWizSaveDo();
    // Asks by way of the arterial's junction, not by name alone: the namesake in 苏州市 wouldn't do
    // as an answer.
    return qv.qvEntryOf(qv.qvCurLine().intersections[2])?.name;
  });
  expect(filed).toBe(next);
});

test('of two junctions with one name, a new one replaces that at whose place it lies', async ({ open }) => {
  const entry = (id: string, lat: number, lng: number) => ({
    id,
    name: '人民路口',
    city: '上海市',
    lat,
    lng,
  });
  // The two are far apart: 0.1 degrees of latitude alone are about 11 km. They share name and
  // city, so the place has to decide.
  const spotLedger = [entry('far', 31.3, 121.3), entry('near', 31.2, 121.5)];
  const { page } = await open({ work: { spotLedger } });
  const wizard = page.locator('#archWizModal');
  const next = () => wizard.locator('.dialog-foot .main').click();
  const goTo = async (lat: number, lng: number) => {
    await page.locator('#awLat').fill(String(lat));
    await page.locator('#awLng').fill(String(lng));
    await next();
    await page.locator('#awName').fill('人民路口');
    await next();
  };
  await page.evaluate(() => qv.archiveNew());
  // 31.3001 is about 11 metres from `far`, so the consent that follows is to replacing that one.
  await goTo(31.3001, 121.3);
  await page.getByRole('button', { name: '替换已有档案' }).click();
  // Whoever then moves the junction has agreed to something else.
  for (const step of [2, 1]) {
    await wizard.getByRole('button', { name: '← 上一步' }).click();
    await expect.poll(() => wizard.innerText()).toContain(`${step} / 5`);
  }
  // The marker goes to `near`. The question must come a second time, since the consent to replace
  // `far` doesn't extend to another entry.
  await goTo(31.2001, 121.5);
  await page.getByRole('button', { name: '替换已有档案' }).click();
  for (const step of [3, 4, 5]) {
    await expect.poll(() => wizard.innerText()).toContain(`${step} / 5`);
    await next();
  }
  await page.getByRole('button', { name: '同步补齐并继续' }).click();
  await page.getByRole('button', { name: '确认生成档案' }).click();
  await wizard.waitFor({ state: 'hidden' });
  const kept = () => qv.state.spotLedger.map(({ id, lat, plan }) => [id, lat, !!plan]);
  // `far` has kept its place and still has no plan; `near` has the new latitude and the plan.
  // There is no third entry.
  expect(await page.evaluate(kept)).toEqual([
    ['far', 31.3, false],
    ['near', 31.2001, true],
  ]);
});

test('what is open in the wizard can be asked by name, and is what its screens show', async ({ open }) => {
  const { page } = await open();
  await page.evaluate(() => {
    qv.archiveNew();
    qv.archWizStepFlow();
  });
  const wizard = page.locator('#archWizModal');
  const north = wizard.getByLabel('北进口pcu/h', { exact: true });
  await north.fill('901');
  await north.press('Enter');
  // Collects the answers of the page's functions under the selectors where the wizard shows the
  // same. Cells of a table row are joined by tabs and rows by line breaks, which is how
  // `innerText` renders a table.
  const answers = await page.evaluate(() => {
    const period = qv.archWizPeriodCur()!;
    const phases = qv.archWizPeriodPhaseList(period);
    return {
      '.aw-card.on .sum': `Σ ${qv.archWizPeriodTotal(period.id)} pcu/h`,
      '.aw-phases > .hint b': `${qv.archWizPeriodSolveInfo(period).C}s`,
      '.aw-phases tbody': phases.map(({ name, time }, i) => `${i + 1}\t${name}\t${time} s`).join('\n'),
    };
  });
  // The selector is passed along as the message, so a failure tells which of the places differs.
  for (const [where, answer] of Object.entries(answers))
    expect(await wizard.locator(where).first().innerText(), where).toBe(answer);
  expect(await page.evaluate(() => qv.archWizPeriodArmTotal(qv.archWizPeriodCur()!.id, 'N'))).toBe(901);

  await page.evaluate(() => qv.archWizStepConfirm());
  const gaps = await page.evaluate(() =>
    qv.archWizCoverage().gaps.map(({ start, end }) => `${start}–${end}`),
  );
  // Without a gap the loop after this would check nothing and pass.
  expect(gaps.length).toBeGreaterThan(0);
  for (const gap of gaps) expect(await wizard.locator('.banner').innerText()).toContain(gap);
});

test('a junction that the archive moves far away stays that of its arterial', async ({ open }) => {
  const { page } = await open();
  const after = await page.evaluate(() => {
    const [line] = qv.state.lines;
    qv.lineToSpotSync(line, qv.solveLine(line));
    const it = line.intersections.at(-1)!;
    const entry = qv.qvEntryOf(it)!;
    // Read before the move, because the saving writes the new spacing into the same object.
    const spacing = it.distance;
    qv.archiveEditWizard(entry.id);
    qv.archWizPickSync(it.lat, it.lng + 0.01);
    qv.archWizSaveDo();
    // Three things have to hold after the move: the junction still leads to this entry, it has
    // followed to the new longitude, and its spacing was worked out anew.
    return [qv.qvEntryOf(it)?.id === entry.id, it.lng === entry.lng, it.distance !== spacing];
  });
  expect(after).toEqual([true, true, true]);
  expect(await page.locator('#toastMsg').textContent()).toContain('中的位置与间距随之更新');

  // Its new timing would go into the wave: whoever saves is asked first.
  const asked = new Promise<string>((resolve) => {
    page.once('dialog', (question) => {
      resolve(question.message());
      void question.dismiss();
    });
  });
  const phases = () =>
    page.evaluate(() => JSON.stringify(qv.state.lines[0].intersections.map((it) => it.phases)));
  const before = await phases();
  await page.evaluate(() => {
    const entry = qv.qvEntryOf(qv.state.lines[0].intersections.at(-1)!)!;
    // With the times that it has from the arterial it would bring that nothing.
    entry.plan!.ctrlMode = 'standalone';
    qv.archiveEditWizard(entry.id);
    qv.archWizLaneSet('N', 0, 'sat', '1000');
    qv.archWizFinalModal();
  });
  await page.getByRole('button', { name: '确认更新档案' }).click();
  expect(await asked).toContain('「杨高中路」');
  // With the question dismissed, the phases of the arterial must be the same as before the edit.
  expect(await phases()).toBe(before);
});

test('a marker that nobody has moved says nothing of where a junction lies: its arterial does, if it has one', async ({
  open,
}) => {
  const intersections = ['人民路口', '建设路口'].map((name, i) => {
    // i / 200 gives a step of 0.005 degrees of longitude. At latitude 32.5 that is about 470
    // metres, which fits the distance.
    return { name, lat: 32.535, lng: 120.465 + i / 200, distance: i * 470 };
  });
  const spotLedger = ['人民路口', '人民路口', '建设路口', '滨海路口'].map((name, i) => {
    return { id: String(i), name, city: '南通市', lat: null, lng: null, plan: spotDefault() };
  });
  const work = {
    city: '南通市',
    lines: [{ id: '1', name: '海安大道', city: '南通市', intersections }],
    spotLedger,
  };
  const { page } = await open({ work, map: true });
  const place = page.locator('#awLL');
  const confirm = () => page.getByRole('button', { name: '确定', exact: true }).click();
  /** Goes on to the second step, back, and on again. */
  const readPlace = async () => {
    await confirm();
    const shown = await place.inputValue();
    await page.getByRole('button', { name: '← 上一步' }).click();
    await confirm();
    expect(await place.inputValue()).toBe(shown);
    return shown;
  };
  // What the second step must show for entries 0 to 3. The first takes the place of the arterial's
  // junction, its namesake none; the third is moved by hand, and the fourth has no junction on the
  // arterial.
  const [here, nowhere, away] = ['32.535000, 120.465000', '未定位', '32.390000, 120.470000'];
  // Two bear one name, and one that lies in another town the name of a junction here.
  for (const [id, shown] of [here, nowhere, away, nowhere].entries()) {
    await page.evaluate((id) => qv.archiveEditWizard(id), String(id));
    // Just the latitude is typed. The longitude of 120.47 in the expected text is where the marker
    // stood, at the arterial's second junction.
    if (shown === away) await page.locator('#awLat').fill('32.39');
    // Going back and on again inside `readPlace` mustn't count as placing the marker, or 未定位 would
    // turn into coordinates at the second look.
    expect(await readPlace(), spotLedger[id].name).toBe(shown);
    await page.evaluate(() => qv.archWizSaveDo());
  }
  const after = await page.evaluate(() => ({
    places: qv.state.spotLedger.map(({ lat, lng }) => qv.qvFmtLL(lat, lng)),
    lng: qv.state.lines[0].intersections.map((it) => it.lng),
    entry: qv.qvEntryOf(qv.state.lines[0].intersections[0])?.id,
  }));
  // The saves have written a place to two entries and left the others without one. The arterial's
  // junctions haven't moved, and the first of them belongs to entry 0, not to its namesake.
  expect(after).toEqual({
    places: [here, '', away, ''],
    lng: intersections.map(({ lng }) => lng),
    entry: '0',
  });

  // Who keeps the name that was found at the marker has said that the new junction lies there.
  await page.evaluate(() => qv.archiveNew());
  await confirm();
  // Waits until the lookup at the marker has filled in a place. Another name is typed after that,
  // so the found one isn't kept and the place must go back to 未定位.
  await expect.poll(() => place.inputValue()).toMatch(/^3/);
  await page.locator('#awName').fill('新城路口');
  await page.getByRole('button', { name: '← 上一步' }).click();
  expect(await readPlace()).toBe(nowhere);
  const isThatOf = (lat: number) => {
    qv.archWizSaveDo();
    // The entry was saved without a place. A junction of the same name and city has to lead to it
    // nevertheless, wherever that junction lies.
    return qv.qvEntryOf({ name: '新城路口', city: '南通市', lat, lng: 120.465 })?.name;
  };
  expect(await page.evaluate(isThatOf, 32.53)).toBe('新城路口');
});

test('a junction without a place leaves the arterials of its namesakes alone', async ({ open }) => {
  const intersections = ['人民路口', '建设路口'].map((name, i) => {
    return { name, lat: 32.535, lng: 120.465 + i / 200, distance: i * 470 };
  });
  const spotLedger = ['南通市', '南通市', '泰州市'].map((city, i) => {
    // The first entry lies where the arterial's first junction does. The other two bear its name
    // but have no place, one in the same city and one in another.
    const place = i ? { lat: null, lng: null } : { lat: 32.535, lng: 120.465 };
    return { id: String(i), name: '人民路口', city, ...place, plan: spotDefault() };
  });
  const lines = [{ id: '1', name: '海安大道', city: '南通市', intersections }];
  const { page } = await open({ work: { city: '南通市', lines, spotLedger } });
  // Accepts whatever is asked, so a question can't be what keeps the arterial unchanged.
  page.on('dialog', (question) => question.accept());
  const phases = () =>
    page.evaluate(() => qv.state.lines[0].intersections.map((it) => it.phases.map(({ k }) => k)));
  const before = await phases();
  await page.evaluate(() => {
    // The second has other roads, the third other traffic.
    for (const id of ['1', '2']) {
      // Both entries lose the traffic of the first lane from east and west, and the second gets
      // another shape as well. Timings made from that would bring other phases if they reached the
      // arterial.
      qv.archiveEditWizard(id);
      if (id === '1') qv.archWizInfoSet('type', 'T_east');
      qv.archWizInfoGo();
      for (const dir of ['E', 'W'] as const) qv.archWizLaneSet(dir, 0, 'q', '0');
      qv.archWizSaveDo();
    }
    // Among all cities, a new one belongs to that in which its marker stands.
    for (const city of ['武汉市', '全国']) qv.onCityChange(city);
    qv.archiveNew();
    // This is the name of the arterial's second junction. The new entry must become the fourth one
    // and leave that junction's phases alone.
    qv.archWizNameInput('建设路口');
    qv.archWizSaveDo();
  });
  expect(await page.evaluate(() => qv.state.spotLedger.length)).toBe(4);
  expect(await phases()).toEqual(before);
});

test('whoever tries another shape loses no traffic by it, and reads what is missing', async ({ open }) => {
  const { page } = await open();
  const wizard = page.locator('#archWizModal');
  const leadOn = () => wizard.locator('.dialog-foot .main').click();
  const goBack = () => wizard.getByRole('button', { name: '← 上一步' }).click();
  const flow = (where: string) => wizard.getByLabel(`${where}流量`);
  const enter = async (where: string, pcu: string) => {
    await flow(where).fill(pcu);
    await flow(where).press('Enter');
  };
  // The shape is chosen one step before the lanes, so each change goes there and back. The fields
  // are then read as drawn for the new shape.
  const drawAs = async (shape: string) => {
    await goBack();
    await wizard.locator('#awType').selectOption(shape);
    await leadOn();
  };
  await page.evaluate(() => {
    qv.switchTab('archive');
    qv.archiveNew();
  });
  await leadOn();
  await page.locator('#awName').fill('甲路口');
  await leadOn();
  await enter('西进口第2车道', '783');
  await drawAs('T_west');
  // West-to-east traffic has no road to leave by in this shape. The loss is named in the banner,
  // and the field shows 0 and is locked.
  expect(await wizard.locator('.banner').innerText()).toContain('已去掉驶往该侧的流量和绿灯：西进口直行');
  expect([await flow('西进口第2车道').isEnabled(), await flow('西进口第2车道').inputValue()]).toEqual([
    false,
    '0',
  ]);
  expect(await wizard.getByLabel('北进口第1车道类型').locator('option[value="sl"]').isDisabled()).toBe(true);
  await enter('西进口第1车道', '61');
  // Nobody turns left from the north while there is no road to the east.
  await enter('北进口第1车道', '222');
  await drawAs('cross');
  // The 783 is back although the field showed 0 in between, so the flow was kept aside. The 61
  // that was typed meanwhile isn't overwritten by that return.
  expect(await flow('西进口第2车道').inputValue()).toBe('783');
  expect(await flow('西进口第1车道').inputValue()).toBe('61');
  expect(await wizard.getByLabel('南进口第3车道类型').inputValue()).toBe('right');
  // The 222 was typed while the lane had no left turn. It can't be split between the movements of
  // the cross, so the wizard asks for the left turn and doesn't make up a figure. The banner must
  // hold this one sentence and no more.
  const missing = '北进口左转流量需重新录入';
  expect(await wizard.locator('.banner').innerText()).toBe(missing);

  await leadOn();
  await wizard.getByRole('button', { name: '设为全天' }).click();
  await leadOn();
  await leadOn();
  await page.getByRole('button', { name: '确认生成档案' }).click();
  // Whoever passed over the banner reads the same again on saving.
  expect(await page.locator('#toastMsg').textContent()).toContain(missing);
  expect(await page.evaluate(() => qv.spotLedgerFind('甲路口')!.plan!.arms.W.lanes[1].q)).toBe(783);
});

test('a new roundabout begins with a timing, and whoever saves it reads where that comes from', async ({
  open,
}) => {
  const { page } = await open();
  const wizard = page.locator('#archWizModal');
  const leadOn = () => wizard.locator('.dialog-foot .main').click();
  await page.evaluate(() => {
    qv.switchTab('archive');
    qv.archiveNew();
  });
  await leadOn();
  await page.locator('#awName').fill('甲路口');
  await wizard.locator('#awType').selectOption('ring');
  await leadOn();
  await leadOn();
  await wizard.getByRole('button', { name: '设为全天' }).click();
  const phases = wizard.locator('.aw-phases');
  // With a flow ratio of 1 or more the formula has no usable cycle: Webster divides by 1 - Y. The
  // suggested greens stand in, with a cycle of 120 s, and the text says so.
  expect(await phases.innerText()).toMatch(/周期合计 120s · 总流量比 Y≥1，暂按建议绿灯配时/);
  await leadOn();
  await leadOn();
  await page.getByRole('button', { name: '确认生成档案' }).click();
  expect(await page.locator('#toastMsg').textContent()).toContain('总流量比 Y≥1，暂按建议绿灯配时');
  // The cycle that was shown as provisional is also the one that runs after the save.
  expect(await page.evaluate(() => qv.qvRunsNow(qv.spotLedgerFind('甲路口')!).C)).toBe(120);

  // Once the flows allow it, the formula takes over.
  await page.evaluate(() => {
    qv.archiveEditWizard(qv.spotLedgerFind('甲路口')!.id);
    qv.archWizStep(4);
  });
  const east = wizard.getByLabel('东进口pcu/h', { exact: true });
  await east.fill('500');
  await east.press('Enter');
  await wizard.getByLabel('西进口pcu/h', { exact: true }).fill('500');
  // The field still has the focus from `fill`, so the key needs no locator. The ratio has to fall
  // on both sides, east and west, before the formula can work.
  await page.keyboard.press('Enter');
  expect(await phases.innerText()).toContain('Webster 配时');
});

test('a lane that comes leaves the junction the plan that was saved last for the whole day', async ({
  open,
}) => {
  const hours = { name: '全天', start: '00:00', end: '23:59', days: 'all' };
  const times = { cycleMode: 'custom', cycleBy: 'user', C: 77 };
  const plan = { ...spotDefault(), manualC: 130 };
  // The plan for the whole day, with a cycle of 130. Beside it stands a scheme from the period
  // with 77, issued at 3, and the later of the two is the one that runs.
  const own = { id: 'SC2_S', name: '单点全天方案', start: '00:00', end: '23:59', source: 'self', C: 130 };
  const entry = (name: string, issuedAt: number) => {
    const schemes = [
      { ...own, issuedAt },
      { ...hours, id: 'SC3_P', source: 'self', fromPeriod: true, C: 77, issuedAt: 3 },
    ];
    return { id: name, name, plan, periods: [{ ...hours, ...times }], schemes };
  };
  // In 甲路口 the own plan was issued at 2, before the period's 3, so 77 runs. In the other two it
  // was issued at 4, so 130 runs there.
  const spotLedger = [entry('甲路口', 2), entry('乙路口', 4), entry('丙路口', 4)];
  const { page } = await open({ work: { spotLedger } });
  const run = await page.evaluate(() =>
    ['甲路口', '乙路口', '丙路口'].map((id) => {
      qv.archiveEditWizard(id);
      // The lane is the sole change to the first two. It leads to new timings, and these may not
      // change which of the two schemes counts as the later one.
      qv.archWizLaneAdd('N');
      // Greens that are typed for the whole day along with the lane are meant to run.
      if (id === '丙路口') {
        const [{ id: period }] = qv.__archWiz!.periods;
        // The order matters: the period is switched to typed times, then the popup of its first
        // phase is opened, then the time goes in there.
        qv.archWizPeriodPhaseMode(period, 'custom');
        qv.archWizPeriodPhasePopOpen(period, 0);
        qv.archWizPeriodPhasePopTime('90');
      }
      qv.archWizSaveDo();
      const saved = qv.spotLedgerFind(id)!;
      const { C } = qv.qvRunsNow(saved);
      // The cycle that runs and the cycle that the figures are based on are returned side by side,
      // so a pair that differs points to an evaluation of the wrong scheme.
      return [C, Math.round((qv.qvItHcmOf(saved) as { C: number }).C)];
    }),
  );
  // What runs is what the junction is judged by.
  expect(run).toEqual([
    [77, 77],
    [130, 130],
    [126, 126],
  ]);
});

test('a junction of one design gets its first periods with the traffic that it has, and a holiday beside them', async ({
  open,
}) => {
  const plan = spotDefault();
  // Changes one lane, so the total differs from that of an untouched default design and can't be
  // reached by falling back on one.
  plan.arms.N.lanes[1].q = 500;
  const { page } = await open({ work: { spotLedger: [{ id: '1', name: '甲路口', plan, tplSeeded: true }] } });
  const wizard = page.locator('#archWizModal');
  const next = () => wizard.locator('.dialog-foot .main').click();
  const enter = async (texts: Record<string, string>) => {
    // The fields are filled in the order in which the texts are written, since string keys keep
    // it. Tab then leaves the field, so its value is taken over.
    for (const [label, text] of Object.entries(texts)) {
      await wizard.getByLabel(label, { exact: true }).fill(text);
      await wizard.getByLabel(label, { exact: true }).press('Tab');
    }
  };
  /** Saves what the last step shows, and reads there how much comes in each period. */
  const save = async () => {
    await next();
    // The table is read before the wizard moves on. It gives one sum for each period, so the
    // length of the list tells the number of periods.
    const shown = (await wizard.locator('table').innerText()).match(/Σ \d+/g);
    await next();
    await page.getByRole('button', { name: '确认更新档案' }).click();
    await wizard.waitFor({ state: 'hidden' });
    return shown;
  };
  const edit = () =>
    page.evaluate(() => {
      qv.switchTab('archive');
      qv.archiveEditWizard('1');
      qv.archWizStep(4);
    });
  const total = Object.values(plan.arms)
    .flatMap(({ lanes }) => lanes)
    .reduce((sum, { q }) => sum + q, 0);
  await edit();
  await enter({ 时段名: '早高峰', 时段开始: '07:00', 时段结束: '09:00' });
  await wizard.getByRole('button', { name: '＋ 添加时段' }).click();
  // This period runs over midnight, from 09:00 to 07:00. Together with the peak it covers 24
  // hours, so no gap has to be filled. Both must begin with the full traffic of the design.
  await enter({ 时段名: '其余', 时段开始: '09:00', 时段结束: '07:00' });
  expect(await save()).toEqual([`Σ ${total}`, `Σ ${total}`]);
  await page.evaluate(() => qv.archiveGoOptimize('1'));
  const periods = page.locator('#archOptPeriodModal');
  // The second alternative makes a period without flows appear in the list as text. If just the
  // sums were searched, it would drop out unnoticed.
  expect((await periods.innerText()).match(/Σ \d+|未录入流量/g)).toEqual([`Σ ${total}`, `Σ ${total}`]);
  await page.keyboard.press('Escape');

  await edit();
  await wizard.getByRole('button', { name: '＋ 添加时段' }).click();
  await enter({ 时段名: '国庆', 时段开始: '07:30', 时段结束: '21:00' });
  // Choosing `custom` comes first: the two dates are asked for that kind of day.
  await wizard.locator('.aw-open select').first().selectOption('custom');
  await enter({ 开始日期: '2026-10-01', 结束日期: '2026-10-07' });
  expect(await save()).toHaveLength(3);
  const runs = await page.evaluate(() =>
    ['02:00', '08:00', '22:00'].map((time) =>
      qv.archRunningName(qv.spotLedgerFind('甲路口')!, new Date(`2026-10-02T${time}`)),
    ),
  );
  // 2026-10-02 lies within the holiday. At 08:00 the peak would fit as well, but the period with
  // dates goes first; at 02:00 and 22:00, outside 07:30 to 21:00, the ordinary 其余 runs.
  expect(runs).toEqual(['其余', '国庆', '其余']);
});
