/** What a user changes by a command, by a control and by a file. */
import { readFileSync } from 'node:fs';
import type { Page } from 'playwright-core';
import type { Registry } from '../app/core/kit/registry.ts';
import type { LatLng } from '../app/core/model/place.ts';
import { qvKm } from '../app/geo/distance.ts';
import { expect, test, WORK_STATE } from './support.ts';

/** With a saved plan and archive entries. */
const STORED = JSON.parse(
  readFileSync('tests/stored/work-state-2026-12-23.json', 'utf8'),
) as typeof WORK_STATE;
const NAME = (WORK_STATE.lines[0] as { name: string }).name;

declare const qv: Registry;

test('the command chat understands its vocabulary', async ({ open }) => {
  const { page } = await open();
  await page.evaluate(() => qv.toggleChat());
  const questions: string[] = [];
  // Gives the command and reads one result in the same call, so only the immediate effect counts.
  // A few field names stand for something shown or counted; any other is looked up in qv.state.
  const after = (text: string, field: string) =>
    page.evaluate(
      ([text, field]) => {
        qv.parseCommand(text);
        const { intersections, ...state } = qv.state;
        if (field === 'count') return intersections.length;
        // The green time of a junction is that of its coordinated phase, not of the first in the
        // list.
        if (field === 'greens') return intersections.map((it) => it.phases.find((p) => p.coord)?.time);
        if (field === 'reply') return document.getElementById('toastMsg')!.textContent;
        // The last line of the chat is the end of the newest answer.
        if (field === 'help') return document.getElementById('chatMessages')!.innerText.split('\n').at(-1);
        if (field === 'slider')
          return document.querySelector<HTMLInputElement>('#weightSlider')!.disabled ? 'off' : 'on';
        if (field === 'distances') return intersections.map((it) => it.distance);
        return state[field as keyof typeof state];
      },
      [text, field],
    );
  // The rows build on each other, so their order matters. '没有这个指令' is no command and changes
  // nothing; it serves to read a second field after the row above. For example, '权重 6，4' gives 6 /
  // (6 + 4) = 0.6 up, and the next such row finds 0.4 down. Values out of range leave the former
  // one: '速度 200' stays at 55, and in '绿灯 40,0,35' the second junction keeps its 30.
  for (const [text, field, expected] of [
    ['不搭接', 'phaseScheme', 'sync'],
    ['自动搭接', 'phaseScheme', 'auto'],
    ['开启搭接', 'phaseScheme', 'single-side'],
    ['上行权重 0.7', 'direction', 'two-way'],
    ['上行权重 70', 'reply', '上行权重可设 0–1，未作任何改动'],
    ['没有这个指令', 'outWeight', 0.7],
    ['权重 6，4', 'outWeight', 0.6],
    ['权重 70', 'reply', '请输入上行和下行的权重，如 60:40，不能都为 0。未作任何改动'],
    ['权重 0,0', 'reply', '请输入上行和下行的权重，如 60:40，不能都为 0。未作任何改动'],
    ['没有这个指令', 'inWeight', 0.4],
    ['上行', 'direction', 'outbound'],
    ['没有这个指令', 'slider', 'off'],
    ['双向协调', 'direction', 'two-way'],
    ['没有这个指令', 'slider', 'on'],
    ['车速 55', 'designSpeed', 55],
    ['速度 200', 'designSpeed', 55],
    ['第2个路口周期 90', 'help', '未作任何改动。'],
    ['速度45，周期110', 'help', '未作任何改动，请分开输入。'],
    ['周期 90', 'cycleTime', 90],
    ['周期 400', 'cycleTime', 90],
    ['绿灯 30', 'greens', [30, 30, 30, 30, 30]],
    ['绿灯 40,0,35', 'greens', [40, 30, 35, 30, 30]],
    ['25个路口', 'count', 5],
    ['3 个路口', 'count', 5],
    ['重置', 'count', 5],
    ['3个路口', 'count', 3],
    ['间距 400,500,300', 'distances', [0, 400, 500]],
    ['间距 0', 'reply', '路口间距没有变化'],
    ['绿灯 0', 'reply', '绿灯时间没有变化'],
    ['20个路口', 'count', 20],
    ['怎么清空聊天记录', 'count', 20],
    ['上行速度改为45', 'designSpeed', 45],
    ['把下行速度调到50', 'designSpeed', 50],
    ['为什么上行带宽这么窄', 'direction', 'two-way'],
    ['绿灯设为 40', 'direction', 'two-way'],
    ['清空', 'count', 2],
  ] as const) {
    // Junctions go only after a question. The first two times the answer is no.
    if (text === '3个路口')
      page.on('dialog', (dialog) => {
        // Playwright dismisses a dialog by itself while nobody listens, which is the "no" to '3
        // 个路口' and '重置'. The text without a space occurs once, so the listener is added once and
        // says yes for all later rows.
        questions.push(dialog.message());
        return dialog.accept();
      });
    // The command is compared along with the value so that a failure shows which row it was.
    expect([text, await after(text, field)]).toEqual([text, expected]);
  }
  // Going from five junctions to three drops the last two, and the question must name both.
  const [, , , fourth, fifth] = (WORK_STATE.lines[0] as { intersections: { name: string }[] }).intersections;
  expect(questions[0]).toContain(`2 个路口及其相位、配时将被删除：${fourth.name}、${fifth.name}。`);
  // What it has cleared is there to be compared with.
  expect(await page.evaluate(() => qv.qvCurLine().history?.at(-1))).toMatchObject({ n: 20 });
  // Other arterials that it lays have junctions of their own, under the same names.
  const spots = await page.evaluate(() => {
    // The first line is left out, so the seven spots are four of one new line followed by three of
    // the other.
    for (const count of [4, 3]) {
      // Begins a new line each time. Without it the second command would change the number of
      // junctions in the line just laid.
      qv.qvBeginLine();
      qv.parseCommand(`${count}个路口`);
    }
    return qv.state.lines
      .slice(1)
      .flatMap((line) => line.intersections.map((it) => [it.name, it.lat, it.lng]));
  });
  expect(spots.map(([name]) => name).join()).toBe('路口1,路口2,路口3,路口4,路口1,路口2,路口3');
  // Each entry is name, latitude, longitude; cutting off the name leaves the pair that qvKm takes.
  const km = (a: unknown[], b: unknown[]) => qvKm(a.slice(1) as LatLng, b.slice(1) as LatLng);
  for (const one of spots.slice(0, 4))
    for (const other of spots.slice(4)) expect(km(one, other)).toBeGreaterThan(0.6);
  // One decimal place allows less than 0.05 km either way, so the two lines begin about 1 km
  // apart.
  expect(km(spots[0], spots[4])).toBeCloseTo(1, 1);
});

test('the head of the command chat names the arterial that a command changes', async ({ open }) => {
  const [line] = WORK_STATE.lines;
  // Lies in another city than the first two lines and has no junctions, so a command has nothing
  // to change in it.
  const far = { id: 'far', name: '西湖大道', city: '杭州市', intersections: [] };
  const { page } = await open({ work: { lines: [line, { ...line, id: 'second', name: '乙路' }, far] } });
  await page.locator('#chatToggle').click();
  const head = () => page.locator('#chatPanel > header').innerText();
  // Another machine may leave one of another city current.
  for (const current of ['second', 'far']) {
    // Sets the current line directly and then has the page take it over, as when the choice came
    // from the data service and not from a click.
    await page.evaluate((id) => {
      qv.state.currentLineId = id;
      qv.qvApplyAfterCloud();
    }, current);
    // Read before the command, since the head has to tell in advance which line will change.
    const told = await head();
    await page.evaluate(() => qv.parseCommand('周期 90'));
    const changed = await page.evaluate(() => qv.qvCurLine().name);
    // With 'second' current, 乙路 changes. With 'far' current the command goes to the first line,
    // which is in the city being shown, and the head must say so as well.
    expect([current, changed]).toEqual([current, current === 'far' ? NAME : '乙路']);
    expect(told).toContain(`修改「${changed}」`);
  }
  // No line of the work lies in this city, so there is none to be named.
  await page.evaluate(() => qv.onCityChange('苏州市'));
  await expect.poll(head).not.toContain('修改');
});

test('another list of junctions does not show the solution of the former one', async ({ open }) => {
  const { page } = await open();
  // Comes out true in two cases: the same solution is still there, or there was none to begin
  // with. The second would make the test empty, so it has to fail as well.
  const kept = await page.evaluate(() => {
    const [line] = qv.state.lines;
    qv.optimizeNow();
    const { solution } = line;
    qv.parseCommand('7个路口');
    return !solution || line.solution === solution;
  });
  expect(kept).toBe(false);
});

/**
 * Imports the text as a file, answers the question if one comes, and returns its wording. An empty
 * result means that the page did not ask.
 */
const choose = async (page: Page, text: string, accept = true): Promise<string> => {
  let question = '';
  page.once('dialog', (dialog) => {
    question = dialog.message();
    void (accept ? dialog.accept() : dialog.dismiss());
  });
  // Waited for before importConfig is called, because the chooser can open before evaluate
  // returns.
  const chooser = page.waitForEvent('filechooser');
  await page.evaluate(() => qv.importConfig());
  await (await chooser).setFiles({
    name: '干线.json',
    mimeType: 'application/json',
    buffer: Buffer.from(text),
  });
  // There is no event for a file that is silently taken or refused, so the page gets a fixed time
  // to read it and to ask.
  await page.waitForTimeout(100);
  return question;
};
const lineNames = (page: Page) => page.evaluate(() => qv.state.lines.map((line) => line.name));

test('an exported workspace comes back from its file, after a question', async ({ open }) => {
  const { savedPlans, spotLedger } = STORED;
  const { page } = await open({ work: { savedPlans, spotLedger } });
  // Only ids are compared, in their order. The names may differ after the import, and one of them
  // does.
  const held = () =>
    page.evaluate(() => {
      const { lines, savedPlans: plans, spotLedger: entries } = qv.state;
      return [lines, plans, entries].map((list) => (list as { id: unknown }[]).map(({ id }) => id));
    });
  const before = await held();
  const download = page.waitForEvent('download');
  await page.evaluate(() => qv.exportConfig());
  const saved = await download;
  expect(saved.suggestedFilename()).toBe('绿波干线配置.json');
  const text = readFileSync(await saved.path(), 'utf8');
  expect(Object.keys(JSON.parse(text)).slice(0, 2)).toEqual(['version', 'city']);

  // Replacing with a plain text changes the first match only. The city is the second key of the
  // file, so its first mention is the one near the top.
  const changed = text.replace(`"name": "${NAME}"`, '"name": "世纪大道"').replace('上海市', '杭州市');
  // Answered with no at first, and the old name must stay. The same file is then accepted, so the
  // answer alone makes the difference.
  expect(await choose(page, changed, false)).toContain('1 条干线');
  expect(await lineNames(page)).toEqual([NAME]);
  await choose(page, changed);
  expect(await lineNames(page)).toEqual(['世纪大道']);
  // Makes sure that there were plans and entries at all. Two empty lists would be equal after any
  // import.
  expect(before.map((list) => list.length)).toEqual([1, savedPlans.length, spotLedger.length]);
  expect(await held()).toEqual(before);
  await page.reload();
  expect(await page.evaluate(() => qv.state.city)).toBe('杭州市');
  // A line that can't be read replaces nothing.
  for (const junctions of ['"?"', '[5, null]'])
    expect(await choose(page, `{"lines": [{"name": "甲", "intersections": ${junctions}}]}`)).toBe('');
  expect(await lineNames(page)).toEqual(['世纪大道']);
});

test('a file asks for whatever it would replace, and leaves alone what it does not hold', async ({
  open,
}) => {
  const { page } = await open({ work: { lines: [], currentLineId: null } });
  // A file with junctions at the top and no list of lines. It is read as a single line, which gets
  // the name 导入干线.
  const file = (more = {}) => JSON.stringify({ intersections: [{ name: 'A' }, { name: 'B' }], ...more });
  // The function is turned into text and run in the page, so it can use its parameter and literals
  // but nothing else from this file.
  const edit = (work: (qv: Registry) => void) => page.evaluate(`(${work})(globalThis.qv)`);
  // One changed green time makes the example the user's own, and replacing it now needs a
  // question. Taking the 5 seconds back further down makes it an untouched example again.
  await edit((qv) => {
    qv.state.intersections[0].phases[0].time += 5;
  });
  expect(await choose(page, file(), false)).toContain('1 条干线');
  await edit((qv) => {
    qv.state.intersections[0].phases[0].time -= 5;
  });
  // What the page begins with counts as saved.
  await expect.poll(() => page.evaluate('!!qv.spotEnsure().__savedSig')).toBe(true);
  await edit((qv) => {
    Object.assign(qv.spotEnsure(), {
      name: '民生路口',
      type: 'custom',
      carms: [{ name: '东北', lanes: [] }],
    });
  });
  const design = { name: '新', arms: { N: {}, E: {}, S: {}, W: {} } };
  // Here the file brings a design of its own, so the unsaved one is at stake. The answer is no,
  // and it must survive.
  expect(await choose(page, file({ spot: design }), false)).toContain('未保存的单点配时「民生路口」');

  // Nothing but the example of a new workspace is replaced.
  expect(await choose(page, file())).toBe('');
  expect(await lineNames(page)).toEqual(['导入干线']);
  // The last file has no design, so the user's remains, still with its one arm, and no question
  // was due for it although it is unsaved.
  expect(await page.evaluate(() => qv.spotEnsure().carms)).toHaveLength(1);
});

test('a file gives its user what was his under any name and what strangers have shared, and nothing of colleagues', async ({
  open,
}) => {
  const { page } = await open({ work: { spotLedger: [] } });
  await page.evaluate(async () => {
    // A service that is new to the accounts knows no former names.
    await qv.qvCloudPush();
    const { users } = qv.state.__platform!;
    // A second account next to the user's own. The two marks below say that 老测试员 is now 测试员 and
    // that wang is now li.
    users.push({ ...users[0], id: 'u_2', username: 'li', role: 'user' });
    qv.qvRenameMark('u_1', '老测试员', '测试员');
    qv.qvRenameMark('u_2', 'wang', 'li');
    qv.savePlatform();
    await qv.qvCloudPush();
    await qv.qvCloudPull();
  });
  // An entry as it stands in an exported file when it was shared by someone. For chen and SL2 the
  // id is SH_SL2 and __srcPk is chen|point|SL2.
  const shared = (id: string, name: string, __srcOwner: string) => ({
    id: `SH_${id}`,
    name,
    C: 90,
    ...{ __shared: true, __shareBy: __srcOwner, __creator: __srcOwner },
    __sharedRef: true,
    __srcId: id,
    __srcPk: `${__srcOwner}|point|${id}`,
    __srcOwner,
  });
  const spotLedger = [
    { id: 'SL1', name: '东门路口', C: 80 },
    { id: 'SL5', name: '中门路口', C: 80 },
    // As everybody has it.
    { id: 'SL1763256600001', name: '南门路口', C: 80 },
    // The user has made another junction of his: the writer's arterials still pass this one.
    { id: 'SL1763256600002', name: '东南门路口', C: 80 },
    shared('SL1763256600002', '西南门路口', '测试员'),
    shared('SL2', '西门路口', 'chen'),
    shared('SL3', '东门路口', 'chen'),
    shared('SL4', '南门路口', '测试员'),
    shared('SL5', '北门路口', '老测试员'),
    shared('SL6', '前门路口', 'li'),
    shared('SL7', '后门路口', 'wang'),
  ];
  // The entries meet in three ways: an id used twice, a name used twice, and an owner under a
  // former name. Those of li and wang belong to the colleague and must not arrive.
  await choose(page, JSON.stringify({ ...WORK_STATE, spotLedger }));
  // Only names with 门 are from the file, so the page's other entries don't disturb the list. The
  // user's own entries have nobody who shared them and end in a space.
  const own = () =>
    page.evaluate(() =>
      qv.state.spotLedger.flatMap(({ id, name, __shareBy: by = '' }) =>
        name.includes('门') ? [`${id} ${name} ${by}`] : [],
      ),
    );
  // What the user had shared comes back under its first id, without SH_. The entry of 老测试员 now
  // bears the present name.
  const kept = ['SL1763256600002 西南门路口 测试员', 'SL4 南门路口 测试员', 'SL5 北门路口 测试员'];
  // These two lose their ids, SL5 and SL1763256600002, to the entries above and get new ones. The
  // longer old id has 13 digits, so asking for at least 14 can't be met by it.
  const renumbered = ['中门路口', '东南门路口'].map((name) =>
    expect.stringMatching(new RegExp(`^SL\\d{14,} ${name} $`)),
  );
  await expect.poll(own).toEqual([...kept, 'SL1 东门路口 ', ...renumbered, 'SL2 西门路口 ']);
});

test('a file that is none changes nothing', async ({ open }) => {
  const { page } = await open();
  // Broken JSON, an empty list, an array, null, and lines that are no objects. Each must be
  // refused before any question is asked.
  for (const text of ['{"lines":[', '{"lines":[]}', '[]', 'null', '{"lines":[1,null]}']) {
    expect(await choose(page, text)).toBe('');
    expect(await lineNames(page)).toEqual([NAME]);
  }
});

/** The diagram's picture, as the button in the header hands it over. */
async function pictureHere(page: Page): Promise<Buffer> {
  const download = page.waitForEvent('download');
  await page.locator('.app-header').getByRole('button', { name: '导出时距图' }).click();
  return readFileSync(await (await download).path());
}

/**
 * Shows the line's details on the tab 'config' and then takes the picture from the header, so it
 * passes through the same button as for a user.
 */
async function exported(page: Page, line?: string): Promise<Buffer> {
  await page.evaluate((line) => {
    qv.switchTab('config');
    qv.configShowDetail(line);
  }, line);
  return pictureHere(page);
}

/** Its width and height. */
async function pictured(page: Page): Promise<number[]> {
  const png = await exported(page);
  // A PNG has 8 bytes of signature, then the length and the name of its first chunk with 4 bytes
  // each. Width and height follow at 16 and 20 as big-endian numbers.
  return [png.readUInt32BE(16), png.readUInt32BE(20)];
}

test('the diagram becomes a picture of one size in every window', async ({ open }) => {
  const { page } = await open({ size: [1100, 680] });
  // The picture is wider and higher than the window of 1100 by 680, so its size can't be that of
  // the diagram on the screen.
  expect(await pictured(page)).toEqual([2300, 1360]);
});

test('the picture of a diagram tells where its wave ends', async ({ open }) => {
  const { page } = await open({ work: null, seed: true });
  // The example archive comes in after the start; a picture taken earlier could be of another
  // line.
  await page.waitForFunction(() => qv.state.lines.length > 1);
  const [width, height] = await pictured(page);
  await page.evaluate(() => {
    // Opens the second junction and takes it off the line's plan. The picture then needs 40 more
    // pixels in height for what it has to tell, at the same width.
    qv.openIntersectionSpot(qv.state.lines[0].id, 1);
    qv.spotFollowLine(false);
  });
  expect(await pictured(page)).toEqual([width, height + 40]);
});

test('every tab hands over the picture of the current arterial, whatever 详情 drew last', async ({
  open,
}) => {
  const [line] = WORK_STATE.lines as { id: string; intersections: object[] }[];
  const short = { ...line, id: 'short', name: '杨高北路', intersections: line.intersections.slice(0, 3) };
  const { page } = await open({ work: { lines: [line, short] } });
  // The reference pictures. The short line is drawn last here, so a button that went by the last
  // drawing would give the wrong picture for the other one.
  const pictures = { [line.id]: await exported(page, line.id), short: await exported(page, 'short') };
  // If both lines gave the same picture, the comparisons below could not tell them apart.
  expect(pictures.short.equals(pictures[line.id])).toBe(false);
  for (const tab of ['solution', 'evaluation', 'config'])
    for (const [id, picture] of Object.entries(pictures)) {
      await page.evaluate(
        ([tab, id]) => {
          qv.switchTab(tab);
          qv.selectLine(id);
        },
        [tab, id],
      );
      // Compared byte for byte, so drawing the same line twice must give the very same file. The
      // message names the tab and the line that failed.
      expect((await pictureHere(page)).equals(picture), `${tab} ${id}`).toBe(true);
    }
});

test('a picture has the emoji of a name', async ({ open }) => {
  const { page } = await open();
  const named = async (name: string): Promise<Buffer> => {
    await page.evaluate((name) => qv.qvJunctionRename(qv.qvCurLine().intersections[0], name), name);
    // The first picture with an emoji may lack it.
    await exported(page);
    return exported(page);
  };
  // The two names differ in nothing but the emoji. If it were left out or drawn as the same empty
  // box, both pictures would be equal.
  const school = await named('🏫路口');
  expect((await named('🍎路口')).equals(school)).toBe(false);
});
