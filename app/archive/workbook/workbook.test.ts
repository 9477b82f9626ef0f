/*
 * Checks the way of junction data through files: rows written as a workbook and read again, sheets
 * put together by hand from XML, comma-separated text, and the step from rows to archive entries
 * and back. Workbooks come from `buildWorkbook`, from members packed by `officeFile`, or from a
 * stored file that is read once when the module loads. `readWorkbook` turns them into rows of
 * text, `entriesOfRows` makes entries and messages of those, and `rowsOfEntries` leads back to
 * cells. Since `entriesOfRows` is a generator, `resultOf` runs it to its end before its result is
 * compared.
 */
import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { spotHcm } from '../../core/junction/delay.ts';
import { spotDefault } from '../../core/junction/design.ts';
import { spotSolveOf } from '../../core/junction/solver.ts';
import { solveAsSet } from '../../core/junction/suggested-greens.ts';
import { buildZip, xmlPart } from '../../core/kit/office-file.ts';
import type { ArchiveEntry, TimingScheme } from '../../core/model/archive.ts';
import { designOfScheme } from '../schemes/scheme-design.ts';
import { spotSchemeDaysOk } from '../schemes/windows.ts';
import { archCsvParse, csvText } from './csv.ts';
import { entriesOfRows, giveCity, heldAlready, rowsOfEntries } from './exchange.ts';
import { archParseSchemes, archSchemesToStr, isNamedAs } from './scheme-cell.ts';
import { Archive } from './unzip.ts';
import { readSheet, readWorkbook } from './workbook-read.ts';
import { buildWorkbook, type CellValue } from './workbook-write.ts';

/**
 * Drops what the generator yields on its way and hands back its return value. An error thrown
 * inside comes out here, which the `toThrow` checks rely on.
 */
function resultOf<T>(work: Generator<unknown, T>): T {
  for (;;) {
    const { done, value } = work.next();
    if (done) return value as T;
  }
}

/**
 * Packs just the members it is given, so a test can leave out the workbook part or the
 * relationships and see how the reader copes without them.
 */
const officeFile = (members: readonly (readonly [name: string, xml: string])[], type: string): Blob =>
  new Blob([buildZip(members.map(([name, xml]) => xmlPart(name, xml)))], { type });

const rewrite = async (rows: CellValue[][]) => readWorkbook(await buildWorkbook([{ rows }]).arrayBuffer());

test('every cell comes back as it was written', async () => {
  // The 27th cell is the first whose column has two letters, so a mistake in the column letters
  // would move it.
  const wide = [...Array<string>(26).fill(''), 'AA'];
  const cells = ['A&B <c> "d" \'e\' &amp;', '两\n行 ', '120', 0.5, 1e21, true];
  // Reading gives text for numbers and booleans too, hence `cells.map(String)`. Null comes back as
  // an empty string, and an empty row keeps its place.
  expect(await rewrite([cells, [], [null, 'x'], wide])).toEqual([cells.map(String), [], ['', 'x'], wide]);
  // XML 1.0 allows neither of these two characters, even escaped, so they have to be dropped for
  // the sheet to stay readable.
  expect(await rewrite([['铃\u0007声\ufffe']])).toEqual([['铃声']]);
  const empty = new DataView(await buildWorkbook([]).arrayBuffer());
  // The closing record of a ZIP file is 22 bytes long and holds the size of the central directory
  // 10 bytes before its end. Five members take 5 × 46 bytes of headers and 95 of names, which
  // makes 325.
  expect(empty.getUint32(empty.byteLength - 10, true)).toBe(325);
});

test('sheets of other programs', async () => {
  // Prefixed tags, single quotes around an attribute, a skipped column C and skipped rows are all
  // valid in a sheet.
  const sheet = `<x:worksheet><x:cols/><x:sheetData><x:row r="1"><x:c r="A1" t="s"><x:v>0</x:v></x:c><x:c r="B1" s="1"/>
    <x:c t="b" r='D1'><x:v>1</x:v></x:c></x:row><x:row r="5"/><x:row r="9"><x:c r="B9" t="s"><x:v>7</x:v></x:c></x:row></x:sheetData></x:worksheet>`;
  // Escapes are undone once, so `&amp;amp;` becomes `&amp;`. The runs of a string are joined,
  // while the phonetic text in `rPh` is left out.
  const shared =
    '<sst><si><r><t>南&amp;amp;</t></r><r><t xml:space="preserve"> 京&#x8def;</t></r><rPh sb="0" eb="1"><t>nán</t></rPh></si></sst>';
  const members = [
    ['xl/worksheets/sheet1.xml', '<worksheet/>'],
    ['xl/data.xml', sheet],
    ['xl/workbook.xml', '<workbook><sheets><sheet name="a>b" r:id="rId2"/></sheets></workbook>'],
    ['xl/_rels/workbook.xml.rels', '<R><Relationship Target="/xl/data.xml" Id="rId2"/></R>'],
    ['xl/sharedStrings.xml', shared],
  ] as const;
  // The first sheet is found through the workbook's relationship, not by its file name:
  // `sheet1.xml` is an empty decoy here. The skipped rows 2 to 4 aren't filled in, so `numbers`
  // has to tell that the third row is row 9 in the sheet. Its shared string 7 doesn't exist and
  // reads as empty.
  const { rows, numbers } = await readSheet(await officeFile(members, '').arrayBuffer());
  expect(rows).toEqual([['南&amp; 京路', '', '', '1'], [], ['', '']]);
  // Messages name the row that the user sees.
  const named = [['路口名', '城市'], [], ['', '苏州市']];
  expect(resultOf(entriesOfRows(named, numbers)).errors).toEqual(['第9行：缺少路口名']);
});

test('merged cells count for the rows below, but make no junctions', async () => {
  const rows = [
    ['路口名', '城市', '省份', '时间计划'],
    ['甲', '苏州市', '', '全天'],
    ['乙', '', '', ''],
    [],
    ['', '', '江苏省', ''],
    ['丙'],
  ];
  const cells = rows.map(
    (row) => `<row>${row.map((text) => `<c t="str"><v>${text}</v></c>`).join('')}</row>`,
  );
  // The last one is damaged: it names more cells than anybody could go through.
  const merged = ['A2:A5', 'B2:C3', 'C1:C6', 'D2:XFD1048576'];
  // The last range spans 16,381 columns and 1,048,575 rows, about 17 billion cells, so filling has
  // to stop at the rows and columns that the sheet really has.
  const references = merged.map((ref) => `<mergeCell ref="${ref}"/>`).join('');
  const sheet = `<sheetData>${cells.join('')}</sheetData><mergeCells>${references}</mergeCells>`;
  const file = officeFile([['xl/worksheets/sheet1.xml', sheet]], '');
  // 苏州市 goes down to B3 but not across to C3, and 全天 goes down column D. A5 stays empty although
  // A2:A5 covers it, since a repeated name would make another junction. The heading of C1:C6 isn't
  // copied into C6, and the empty fourth row stays empty.
  expect(await readWorkbook(await file.arrayBuffer())).toEqual([
    ...rows.slice(0, 2),
    ['乙', '苏州市', '', '全天'],
    [],
    ['', '', '江苏省', '全天'],
    ['丙', '', '', '全天'],
  ]);
});

test('other sheets count as left out when they hold anything', async () => {
  // The first sheet is the one that is read. The second and third hold a value, the fourth has
  // nothing but empty cells and a formula outside its rows, and the fifth is empty, so `others` is
  // 2.
  const sheets = [
    '<row><c><v>1</v></c></row>',
    '<row><c><v>2</v></c></row>',
    '<row><c t="inlineStr"><is><t xml:space="preserve">甲</t></is></c></row>',
    '<row><c s="1"/><c><v></v></c><c><v/> </c></row><extLst><x:f>Sheet1!A1</x:f></extLst>',
    '',
  ];
  const members = sheets.map(
    (rows, i) => [`xl/worksheets/sheet${i + 1}.xml`, `<worksheet>${rows}</worksheet>`] as const,
  );
  // The relationships lie under the same folder and contain text, yet they mustn't count as a
  // sheet.
  const file = officeFile([...members, ['xl/worksheets/_rels/sheet1.xml.rels', '<t>1</t>']], '');
  expect(await readSheet(await file.arrayBuffer())).toMatchObject({ rows: [['1']], others: 2 });
});

test('damaged sheets are read in one pass', async () => {
  // Searched to its end for each of the pieces, such a sheet would take minutes.
  for (const piece of ['<c>', '<c r="A1" ', '<row><c>', "<c r='"]) {
    // With `<c>` this is 600,000 characters of unclosed cells. A search to the end from each of
    // them would pass over some 60 billion characters.
    const sheet = `<row>${piece.repeat(200_000)}</row>`;
    const file = officeFile([['xl/worksheets/sheet1.xml', sheet]], '');
    expect(await readWorkbook(await file.arrayBuffer())).toEqual([[]]);
  }
});

const stored = readFileSync(new URL('from-libreoffice.xlsx', import.meta.url));
/**
 * Copies, because `.buffer` of a view is the whole memory behind it: for `stored.subarray(2000)`
 * it would still include the first 2000 bytes, and the file would not be cut at all.
 */
const bytes = (from: Uint8Array): ArrayBuffer => new Uint8Array(from).buffer;

test('what a spreadsheet program wrote becomes entries', async () => {
  const rows = await readWorkbook(bytes(stored));
  expect(rows[1][2]).toBe("原名“甲&乙”, '丙'\n<待核>");
  // The added row holds nothing but blanks. It must not turn up among the errors, unlike a row
  // that has data but no name.
  const { entries, turned, skipped, errors } = resultOf(entriesOfRows([...rows, ['', ' ']]));
  expect([skipped, errors]).toEqual([
    1,
    ['第4行：缺少路口名', '第5行「错列路口」：北进口的左转车道数（450）过大'],
  ]);
  const [stem, cross] = entries;
  expect(stem).toMatchObject({
    ...{ name: '八一大道与中山路', prov: '江西省', city: '南昌市', sub: '南昌市', ctrlMode: '单点定时控制' },
    plan: { type: 'T_east', ctrlMode: 'standalone' },
    schemes: [
      { name: '早高峰', start: '7:00', end: '9:00', days: 'workday', C: 150 },
      { name: '平峰', C: 0 },
    ],
  });
  // Writes the lanes of an arm as short text such as `left 120,straight 151`, so that order, kind
  // and flow are compared at once.
  const lanesOf = ({ plan }: ArchiveEntry) =>
    (['N', 'E', 'S'] as const).map((side) => plan!.arms[side].lanes.map(({ t, q }) => `${t} ${q}`).join());
  // Nobody can go straight on from the east, where the road ends.
  expect(lanesOf(stem)).toEqual(['left 120,straight 151,straight 151', 'lr 200', 'straight 180']);
  // The entry whose lanes had to be changed to suit the shape of its junction is reported; the
  // crossroads isn't.
  expect([...turned]).toEqual([stem]);
  expect(cross).toMatchObject({
    prov: '河北省',
    plan: { ctrlMode: 'arterial' },
    schemes: [{ name: '全天' }],
  });
  // A plan that comes without phases of its own takes over those of the junction's design.
  expect(cross.schemes![0].phases).toEqual(cross.plan!.phases);
});

const modeOf = ({ ctrlMode = '单点优化' }: ArchiveEntry) => ctrlMode;

test('an export reads back as it was', async () => {
  const plan = spotDefault();
  // A lane shared by two movements is the hard case: its 300 vehicles are split in halves, so the
  // left turn is exported with one lane and a flow of 150.
  for (const arm of Object.values(plan.arms)) arm.lanes = [{ t: 'sl', q: 300 }];
  const schemes = [
    { name: '全天', start: '00:00', end: '23:59', C: 120 },
    { name: '早高峰', start: '07:00', end: '09:00', days: 'workday' as const },
  ];
  const entry: ArchiveEntry = {
    ...{ id: '1', name: '甲', city: '大连市', ctrlMode: '单点定时控制', lat: 38.9, lng: 121.6 },
    ...{ plan, schemes },
  };
  const [headings, row] = rowsOfEntries([entry], modeOf);
  const cells = Object.fromEntries(headings.map((heading, i) => [heading, row[i]]));
  expect(cells).toMatchObject({
    北进口_左转车道数: 1,
    北进口_左转流量: 150,
    时间计划: '全天|00:00-23:59|all|C=120 / 早高峰|07:00-09:00|workday|',
    '位置(纬度,经度)': '38.9,121.6',
  });
  // A column that the import doesn't know is named in `unknown` and doesn't stop the rest from
  // being read.
  const written = await rewrite([
    [...headings, '备注'],
    [...row, '存疑'],
  ]);
  const { entries, unknown } = resultOf(entriesOfRows(written));
  expect(unknown).toEqual(['备注']);
  // The delay isn't taken from a cell: it has to equal what the solver gives for the plan that was
  // read.
  expect(entries[0].delay).toBe(spotHcm(spotSolveOf(entries[0].plan!)).delay);
  const [, again] = rowsOfEntries(entries, modeOf);
  const placed = ['周期(s)', '位置(纬度,经度)', '建档时间'];
  // Compares the two exports without the three columns in `placed`, whose values may differ after
  // the way there and back.
  const lasting = (values: CellValue[]) => values.filter((_, i) => !placed.includes(String(headings[i])));
  expect(lasting(again)).toEqual(lasting(row));
});

test('the exported cycle is that of the traffic beside it, or the arterial’s', () => {
  const flows = { 'E.T': 985, 'N.T': 445, 'N.L': 222 };
  // Both the entry and its phases say 50 s, so an export that simply copied the stored cycle would
  // be noticed.
  const entry: ArchiveEntry = {
    ...{ id: '1', name: '甲', C: 50, plan: { ...spotDefault(), phases: [{ k: 'ew_str', time: 50 }] } },
    periods: [{ name: '早高峰', start: '07:00', end: '09:00', days: 'all' }],
    ...{ periodFlow: { 早高峰: flows }, typedLast: { for: 'periods', at: '2026/3/4 10:00:00' } },
  };
  const linePhases = {
    ...{ line: '滨江大道', lineName: '滨江大道', savedAt: '', solutionAt: '', offset: 0 },
    ...{ C: 90, phases: [{ k: 'ew_str', time: 90, coord: true }] },
  };
  const rows = [...rowsOfEntries([entry, { ...entry, linePhases }], modeOf)];
  const [C, through] = ['周期(s)', '东进口_直行流量'].map((heading) => rows[0].indexOf(heading));
  // By Webster: two lanes each for through traffic, one for the left turn, and three phases.
  const webster = (1.5 * 15 + 5) / (1 - (985 + 445) / 2480 - 222 / 1240);
  // 27.5 / (1 − 0.5766 − 0.1790) is about 112.5, which rounds to 113. The second entry has phases
  // from an arterial, and their cycle of 90 s takes precedence over the calculated one.
  expect(rows.slice(1).map((row) => [row[C], row[through]])).toEqual([
    [Math.round(webster), 985],
    [90, 985],
  ]);
});

test('a junction is exported with its own approaches only, and one of another shape is told of', () => {
  const plan = spotDefault();
  const arm = (ang: number, q: number) => ({
    name: '',
    ang,
    crossLen: 20,
    lanes: [{ t: 'left' as const, q }],
  });
  // The flows are listed as north, east, south, west. An approach that the shape lacks exports 0,
  // even though `plan.arms` still holds lanes for it. Of the custom arms, 10° goes to the north,
  // while 150° and 215° are both nearest to the south and add up to 200 + 300 = 500.
  const shapes: [Partial<typeof plan>, number[]][] = [
    [{ type: 'T_south' }, [0, 70, 45, 60]],
    [{ type: 'custom', carms: [arm(10, 100), arm(150, 200), arm(215, 300)] }, [100, 0, 500, 0]],
  ];
  const entries = shapes.map(([design], i): ArchiveEntry => {
    return { id: String(i), name: `路口${i}`, plan: { ...plan, ...design } };
  });
  const rows = [...rowsOfEntries(entries, modeOf)].map((row) => row.map(String));
  const columns = ['北', '东', '南', '西'].map((side) => rows[0].indexOf(`${side}进口_左转流量`));
  expect(rows.slice(1).map((row) => columns.map((i) => Number(row[i])))).toEqual(
    shapes.map(([, flows]) => flows),
  );
  const type = rows[0].indexOf('路口类型');
  const asTyped = ['', '十字路口', 'T型路口（朝北）', 'T形路口(朝南)', '丁字路口'].map((label) =>
    rows[1].with(type, label),
  );
  // The same T-shaped row is read again under other labels. An empty label and 十字路口 raise no
  // notice; the other three do, as does the custom junction.
  const { reshaped } = resultOf(entriesOfRows([...rows, ...asTyped]));
  expect([...reshaped.values()]).toEqual(['自定义路口', 'T型路口（朝北）', 'T形路口(朝南)', '丁字路口']);
});

// The message tells at which step the reading failed: not a workbook at all, a broken archive, or
// a member that can't be unpacked.
test.each([
  ['', '文件不是有效的 Excel(xlsx)'],
  ['PK, but no archive at all', '文件不是有效的 Excel(xlsx)'],
  [Uint8Array.from([0xd0, 0xcf, 0x11, 0xe0, ...Array(600).fill(0)]), '另存为未加密的 .xlsx'],
  [stored.subarray(2000), '读取 Excel 失败：'],
  [Uint8Array.from(stored, (byte, i) => (i > 330 && i < 360 ? 255 : byte)), '解压 Excel 失败：'],
])('damaged files are refused with their reason', async (file, message) => {
  const content = typeof file === 'string' ? new TextEncoder().encode(file) : file;
  await expect(readWorkbook(bytes(content))).rejects.toThrow(message);
});

test('rows that hold nothing to import', () => {
  expect(() => resultOf(entriesOfRows([['路口名']]))).toThrow('没有可导入的数据行');
  expect(() => resultOf(entriesOfRows([['名称'], ['甲']]))).toThrow('缺少「路口名」列');
  // The parser splits at commas, and the one in 位置(纬度,经度) stands within quotes, so the whole
  // heading line becomes a single cell. The message should then name the separator, not a missing
  // column.
  const semicolons = archCsvParse('"路口名";"位置(纬度,经度)";城市\n甲;;大连市');
  expect(() => resultOf(entriesOfRows(semicolons))).toThrow('不是英文逗号');
});

test('a junction with more traffic than any cycle can serve begins with proposed greens', () => {
  const flows = ['北', '东', '南', '西'].flatMap((side) => [`${side}进口_直行流量`, `${side}进口_左转流量`]);
  const row = ['甲', ...flows.map(() => '900')];
  // The first junction brings no plan of its own; the second has one that gives neither a cycle
  // nor greens.
  const rows = [['路口名', ...flows, '时间计划'], row, [...row, '早高峰|07:00-09:00|all|']];
  const { entries } = resultOf(entriesOfRows(rows));
  const cycles = entries.map((entry) => [
    entry.C,
    solveAsSet(designOfScheme(entry.schemes![0], entry)!).Cact,
    entry.schemes![0].phases?.reduce((sum, { time }) => sum + time, 0),
  ]);
  // The three figures are the entry's cycle, the solved cycle and the sum of the greens. The plan
  // made for the first junction gets phases that fill its 120 s; the one typed for the second
  // keeps none, yet it is solved with 120 s as well.
  expect(cycles).toEqual([
    [120, 120, 120],
    [120, 120, undefined],
  ]);
});

test('unreadable and impossible cells fail by name and column; empty ones count nothing', () => {
  // Each row but the last has one fault. 庚 has blanks instead, which read as no lanes and no
  // traffic, so it alone becomes an entry.
  const cells = [
    ['甲', '两', '', ''],
    ['乙', '2条', '600', ''],
    ['丙', '2', '600辆', ''],
    ['丁', '1', '46024', ''],
    ['戊', '1', '', '早高峰|99:99-09:00|all|C=90'],
    ['己', '1', '', '全天|00:00-23:59|all|C=99999999999'],
    ['辛', '1', '-600', ''],
    ['壬', '1', '', '早高峰|07:00-09:00|all|九十秒'],
    ['癸', '1', '', '07:00-09:00 早高峰 C=90'],
    ['子', '1', '=B2*600', ''],
    ['丑', '1', '', '46296'],
    ['寅', '1', '', '2026/10/1'],
    ['庚', '', ' ', ''],
  ];
  const rows = [['路口名', '北进口_直行车道数', '北进口_直行流量', '时间计划'], ...cells];
  const { entries, errors } = resultOf(entriesOfRows(rows));
  expect(entries.map(({ name, plan }) => [name, plan!.arms.N.lanes.length])).toEqual([['庚', 0]]);
  // Row numbers count the heading, so the first junction is in row 2. A faulty row costs that row
  // and not the whole import. In 2026/10/1 the slash separates plans, which is why just 2026 is
  // named.
  expect(errors).toEqual([
    '第2行「甲」：北进口_直行车道数「两」不是数字',
    '第3行「乙」：北进口_直行车道数「2条」不是数字',
    '第4行「丙」：北进口_直行流量「600辆」不是数字',
    '第5行「丁」：北进口的直行流量（46024）过大',
    '第6行「戊」：时间计划「早高峰」的时间「99:99」无法识别',
    '第7行「己」：时间计划「全天」的周期（99999999999 s）过大',
    '第8行「辛」：北进口_直行流量「-600」不能为负数',
    '第9行「壬」：时间计划「早高峰」的周期「九十秒」无法识别，应写作 C=90',
    '第10行「癸」：时间计划「07:00-09:00 早高峰 C=90」无法识别，应写作 早高峰|07:00-09:00|workday|C=90',
    '第11行「子」：北进口_直行流量的公式「=B2*600」没有计算结果，请用表格软件打开文件并保存后再导入',
    '第12行「丑」：时间计划「46296」无法识别，应写作 早高峰|07:00-09:00|workday|C=90',
    '第13行「寅」：时间计划「2026」无法识别，应写作 早高峰|07:00-09:00|workday|C=90',
  ]);
});

test('whatever an entry holds, its row reads back', () => {
  // `|` separates the fields of a plan and `/` the plans, so within a name both are exported as
  // their full-width forms. A start that is no time turns into 00:00 and doesn't make the row
  // unreadable.
  const schemes = [{ name: '早|高峰 / 雨天', start: '坏', end: '', days: '节日', C: 90 }];
  const entry = {
    id: '1',
    name: '甲',
    city: '大连市',
    plan: spotDefault(),
    schemes,
  } as unknown as ArchiveEntry;
  const rows = [...rowsOfEntries([entry], modeOf)].map((row) => row.map(String));
  const { entries, errors } = resultOf(entriesOfRows(rows));
  expect(errors).toEqual([]);
  expect(entries[0].schemes).toMatchObject([{ name: '早｜高峰 ／ 雨天', start: '00:00', C: 90 }]);
});

test('a plan for chosen days comes back for those days', () => {
  const window = { name: '国庆', start: '08:00', end: '20:00', C: 90 };
  // Covers a range of dates, a range with an end but no start, one without dates, a list of single
  // days and an empty list.
  const plans: TimingScheme[] = [
    { ...window, days: 'custom', startDate: '2026-10-01', endDate: '2026-10-07' },
    { ...window, days: 'custom', startDate: '', endDate: '2026-10-07' },
    { ...window, days: 'custom' },
    { ...window, dateMode: 'custom', dates: ['2026-10-01', '2026-10-05'] },
    { ...window, dateMode: 'custom', dates: [] },
  ];
  // Noon without a time zone is read as local time, so the day is the intended one wherever the
  // test runs. A bare date would be midnight in UTC, which can be the day before.
  const days = ['2026-09-30', '2026-10-01', '2026-10-05', '2026-10-08'].map(
    (day) => new Date(`${day}T12:00`),
  );
  const runs = (all: TimingScheme[]) => all.map((plan) => days.map((day) => spotSchemeDaysOk(plan, day)));
  // Compares on which days the plans run, not their fields, so a plan may come back in another
  // form as long as it means the same.
  expect(runs(archParseSchemes(archSchemesToStr(plans))!)).toEqual(runs(plans));
  // An earlier export doesn't tell the days.
  expect(() => archParseSchemes('国庆|08:00-20:00|custom|C=90')).toThrow('缺少日期');
  expect(() => archParseSchemes('周末|08:00-20:00|节假日|C=90')).toThrow('「节假日」无法识别');
});

test('plans in lines of their own all come, and nothing behind a plan is lost without a word', () => {
  // The full-width semicolon in 平；峰 belongs to the name. The same mark behind a complete plan may
  // end the line, but no second plan may follow it there.
  const [morning, noon] = ['早高峰|07:00-09:00|workday|C=50', '平；峰|09:00-17:00|all|C=92 s'];
  const both = ['早高峰 50', '平；峰 92'];
  const more = '时间计划「早高峰」后面还有内容，多套之间应换行或用“ / ”分开';
  // A list tells the plans expected, as name and cycle, with 0 where no cycle is given; a plain
  // string is part of the error expected. `_x000D_` is how workbooks escape a carriage return.
  const cells: [string, string[] | string][] = [
    [`${morning}\n${noon}`, both],
    [`\r\n${morning}；\r\n \r\n${noon}。\r\n`, both],
    [`${morning}_x000D_\n${noon}_x000D_\n`, both],
    [`${morning} /\n${noon}`, both],
    ['全天\n', ['全天 0']],
    [`${morning}；${noon}`, more],
    [`${morning}，平峰`, more],
    [`${morning}|平峰`, more],
    ['早高峰|07:00-09:00|workday|；平峰|09:00-17:00|all|C=92', more],
    [`工作日：\n${morning}`, '时间计划「工作日：」无法识别'],
    [`${morning}\n暂行`, '时间计划「暂行」无法识别'],
  ];
  for (const [cell, expected] of cells) {
    // Wrapped in a function because `toThrow` has to make the call itself.
    const read = () => archParseSchemes(cell)?.map(({ name, C }) => `${name} ${C}`);
    if (typeof expected === 'string') expect(read, cell).toThrow(expected);
    else expect(read(), cell).toEqual(expected);
  }
  const named = { name: 'G312/早\r\n高峰', start: '07:00', end: '09:00' };
  const [back] = archParseSchemes(archSchemesToStr([named]))!;
  expect(back.name).toBe('G312／早 高峰');
  // The name has changed on its way through the cell, so a plain comparison with the original
  // would fail.
  expect(isNamedAs(back, named)).toBe(true);
});

test('the junctions that the archive holds already are known by name and city', () => {
  const of = (name: string, city?: string) => ({ id: name + city, name, city }) as ArchiveEntry;
  const rows = [of('甲', '大连市'), of('甲', '大连'), of('甲'), of('甲', '沈阳市'), of('乙', '大连市')];
  // 大连 matches 大连市 without its suffix, and a row without a city matches by name alone. Another
  // city or another name doesn't.
  expect([...heldAlready(rows, [of('甲', '大连市')])]).toEqual(rows.slice(0, 3));
});

test('rows that leave the city open come into the chosen one, unless they lie in another province', () => {
  const of = (prov: string, city: string) => ({ id: prov + city, name: '甲', prov, city }) as ArchiveEntry;
  // 未分配 counts as an open city, and 辽宁 without its suffix is still the province of 大连市. The row
  // from 江苏省 stays open, as the chosen city can't be right for it, and a city already given is
  // kept.
  const rows = [of('', ''), of('辽宁', '未分配'), of('江苏省', ''), of('', '沈阳市')];
  giveCity(rows, '大连市');
  expect(rows.map(({ city }) => city)).toEqual(['大连市', '大连市', '', '沈阳市']);
});

test('cells without a reference follow each other', async () => {
  // A cell without a reference goes one column to the right of the one before it: the empty cell
  // is B, and the last comes after E1 and so is F. The gap at C and D is filled with empty text.
  const sheet = '<row><c><v>1</v></c><c/><c r="E1"><v>5</v></c><c><v>6</v></c></row>';
  const file = officeFile([['xl/worksheets/sheet1.xml', sheet]], '');
  expect(await readWorkbook(await file.arrayBuffer())).toEqual([['1', '', '', '', '5', '6']]);
});

test('a formula without a stored result is told from one whose result is empty', async () => {
  const cells = ['<f>A2&amp;"路"</f>', '<f>B2</f><v></v>', '<f>B2</f><v>0</v>'].map((f) => `<c>${f}</c>`);
  // An empty `<v>` counts as a result when the cell is marked as text with `t="str"`. Without that
  // mark, or without a `<v>`, the formula itself is shown behind an equals sign.
  const texts = ['<v></v>', ''].map((result) => `<c t="str"><f>B2</f>${result}</c>`);
  const sheet = `<row>${cells.join('')}${texts.join('')}</row>`;
  const file = officeFile([['xl/worksheets/sheet1.xml', sheet]], '');
  expect(await readWorkbook(await file.arrayBuffer())).toEqual([['=A2&"路"', '=B2', '0', '', '=B2']]);
});

test('only what is read of an archive is unpacked, and no more than fits', async () => {
  const long = ['xl/worksheets/sheet1.xml', ' '.repeat(5000)] as const;
  const content = await officeFile([long, ['b.xml', '<b/>']], '').arrayBuffer();
  // Opening succeeds although one member unpacks to more than the limit of 1000; the refusal comes
  // when that member is asked for.
  const archive = new Archive(content, 1000);
  expect(await archive.text('b.xml')).toContain('<b/>');
  await expect(archive.text(long[0])).rejects.toThrow('过大');
  // A damaged member that nobody reads harms nobody.
  const spoilt = Uint8Array.from(stored, (byte, i) => (i > 60 && i < 90 ? 255 : byte));
  expect((await readWorkbook(bytes(spoilt))).length).toBeGreaterThan(3);
});

test('text in UTF-8 and in GBK', () => {
  const gbk = Uint8Array.from([0xc2, 0xb7, 0xbf, 0xda, 0xc3, 0xfb, 0x0a]);
  expect(csvText(gbk.buffer)).toBe('路口名\n');
  expect(csvText(new TextEncoder().encode('\ufeff路口名').buffer)).toBe('路口名');
  expect(() => csvText(Uint8Array.from([0x50, 0, 0xff, 0xff]).buffer)).toThrow('文字编码');
});

test('comma-separated text', () => {
  // Quotes may open in the middle of a cell, and a doubled quote stands for one. An empty line is
  // a row with one empty cell, a comma at the end adds an empty cell, and the final line break
  // adds no row.
  expect(archCsvParse('甲,"a,b\r\n""c"""\r\n\n乙"x,y"z,\n')).toEqual([
    ['甲', 'a,b\r\n"c"'],
    [''],
    ['乙x,yz', ''],
  ]);
});
