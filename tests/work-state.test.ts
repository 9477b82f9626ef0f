/** The stored work state: the start, a reload that remembers, and what happens when it can't be read or written. */
import { readFileSync } from 'node:fs';
import type { Page } from 'playwright-core';
import type { Registry } from '../app/core/kit/registry.ts';
import { storedParts } from './stored-parts.ts';
import { atRest, expect, test, WORK_STATE } from './support.ts';

/**
 * The key holds the whole work state as one JSON text. IndexedDB keeps the same work in separate
 * parts, so a test that wants only one of the two copies has to remove or block the other.
 */
const WORK = 'quilvane_v2_data';
const NAME = (WORK_STATE.lines[0] as { name: string }).name;

/**
 * Exists only in the page. Functions given to evaluate run there and can't reach this file's
 * constants, which is why WORK and the like are handed over as arguments.
 */
declare const qv: Registry;
const lineNames = (page: Page): Promise<string[]> =>
  page.evaluate(() => qv.state.lines.map((line) => line.name));

/** Its text; empty when there is none. */
const partInDatabase = async (page: Page, key: string): Promise<string> =>
  (await storedParts(page)).get(key) ?? '';

/** As browsers may do it after a full disk. */
const emptyDatabase = (page: Page): Promise<void> =>
  page.evaluate(
    () =>
      new Promise<void>((resolve) => {
        // Opened without a version, so it takes whatever version is there. The store 'parts' must
        // exist already: in a database newly created by this call the transaction would throw.
        const opening = indexedDB.open('quilvane');
        opening.onsuccess = () => {
          const emptying = opening.result.transaction('parts', 'readwrite');
          emptying.objectStore('parts').clear();
          // Waits for the transaction and not just for the clear request, since only a completed
          // one is certain to count for later readers. The connection is closed because an open
          // one can block an upgrade or a deletion.
          emptying.oncomplete = () => {
            opening.result.close();
            resolve();
          };
        };
      }),
  );

test('a database that the browser has emptied gets the whole work again', async ({ open }) => {
  const { page } = await open();
  // The first write has to be over before the emptying. Otherwise the last poll could be met by
  // that write and would prove nothing.
  await expect.poll(() => partInDatabase(page, 'order')).not.toBe('');
  await emptyDatabase(page);
  // A name belongs to one line, while 'order' is another part. A page that wrote only the changed
  // part would leave 'order' missing for good.
  await page.evaluate(() => {
    qv.state.lines[0].name = '世纪大道';
  });
  // Nothing in it was edited.
  await expect.poll(() => partInDatabase(page, 'order')).not.toBe('');
});

test('a window that begins anew what the browser has emptied takes nothing from one that is open', async ({
  open,
}) => {
  const { page } = await open();
  await expect.poll(() => page.locator('#cloudSyncTip').textContent()).toContain('已保存');
  await atRest(async () => [...(await storedParts(page))]);
  await emptyDatabase(page);
  // Listened for before the window is opened, as the event may come before evaluate returns.
  const popup = page.waitForEvent('popup');
  // The key goes in the same task that opens the window, which leaves this page little time to
  // write it again. The database is empty by then, so the new window finds neither copy.
  await page.evaluate((key) => {
    localStorage.removeItem(key);
    window.open('/');
  }, WORK);
  const beside = await popup;
  // First something must be in the database again, whichever window wrote it. Then the old name
  // has to appear in the new window and still be in the first one, so a fresh start has not
  // replaced the open work.
  await expect.poll(() => partInDatabase(page, 'order')).not.toBe('');
  await expect.poll(() => lineNames(beside), { timeout: 15_000 }).toContain(NAME);
  expect(await atRest(() => lineNames(page))).toContain(NAME);
});

test('an edit is there again after a reload, also one made just before it', async ({ open }) => {
  const { page } = await open();
  expect(await lineNames(page)).toEqual([NAME]);
  // The edit and qvPersist run in one task and the reload follows at once. Whatever the page would
  // store later by a timer can't be counted on here.
  await page.evaluate(() => {
    qv.state.lines[0].name = '世纪大道';
    qv.qvPersist();
  });
  await page.reload();
  expect(await lineNames(page)).toEqual(['世纪大道']);
});

test('what is done in the first moment after the start stays', async ({ open }) => {
  // A copy of the first line with an id of its own, because selectLine tells lines apart by their
  // id.
  const second = { ...WORK_STATE.lines[0], id: 'second', name: '世纪大道' };
  const { page } = await open({ work: { lines: [...WORK_STATE.lines, second] } });
  // Reads the stored text and not qv.state, so it shows what a reload would find. While the key is
  // missing, '{}' gives undefined and the poll goes on instead of throwing.
  const current = () =>
    page.evaluate((key) => JSON.parse(localStorage.getItem(key) ?? '{}').currentLineId, WORK);
  // Checked again and again within the page, and the line is selected in the very check that first
  // finds lines. A separate call after the waiting would come later than the first moment this
  // test is about.
  const select = (id: string) =>
    page.waitForFunction((line) => {
      // Taken from globalThis because the bare name would throw a ReferenceError as long as the
      // page has not defined it.
      const { qv } = globalThis as { qv?: Registry };
      if (!qv?.state?.lines.length) return false;
      qv.selectLine(line);
      return true;
    }, id);
  await select('second');
  await expect.poll(current, { timeout: 8000 }).toBe('second');
  // Returns as soon as the new document begins. Waiting for the load event, as reload does by
  // default, would let the start go by before the next selection.
  await page.reload({ waitUntil: 'commit' });
  await select('line-yanggao');
  await expect.poll(current, { timeout: 8000 }).toBe('line-yanggao');
});

test('what is done while the disk takes in the first work stays', async ({ open }) => {
  const { page } = await open({
    before: (page) =>
      page.addInitScript(() => {
        const { addEventListener } = IDBTransaction.prototype;
        // The data is committed at its usual time; just the news of it comes 60 seconds late.
        // Reading transactions and other event types pass through unchanged.
        IDBTransaction.prototype.addEventListener = function (...[type, listener, options]: unknown[]) {
          // Decided when the listener is added, not when the event fires. A write that began
          // before 'answers' was set therefore stays late for its full minute.
          const isLate =
            type === 'complete' && this.mode === 'readwrite' && !sessionStorage.getItem('answers');
          const late = (event: Event) => setTimeout(() => (listener as EventListener)(event), 60_000);
          addEventListener.call(
            this,
            type as string,
            isLate ? late : (listener as EventListener),
            options as never,
          );
        };
      }),
  });
  // The work is on disk now, but the page has not been told. The edit below falls into exactly
  // this gap.
  await expect.poll(() => partInDatabase(page, 'order')).not.toBe('');
  await page.evaluate(() => {
    sessionStorage.setItem('answers', 'in time');
    qv.state.lines[0].name = '世纪大道';
  });
  await page.reload();
  await atRest(() => lineNames(page));
  expect(await lineNames(page)).toEqual(['世纪大道']);
});

test('an arterial that goes and comes back keeps its plan history', async ({ open }) => {
  const history = [{ id: 'h1', ts: 1, tag: 'edit', C: 100, rows: [{ i: 0 }] }];
  const { page } = await open({ work: { lines: [{ ...WORK_STATE.lines[0], history }] } });
  // The plan history has a part of its own, named after the line's id. An empty text means that
  // the part is gone.
  const stored = async () => (await partInDatabase(page, 'history/line-yanggao')) !== '';
  await expect.poll(stored).toBe(true);
  // Empties the list in place and keeps the removed objects in the page. The same objects come
  // back later, history included; a round trip through the test would make new ones, and a page
  // that remembers what it has stored by object would not be put to the test.
  const lines = await page.evaluateHandle(() => qv.state.lines.splice(0));
  await expect.poll(stored).toBe(false);
  // Deletes up to one line and inserts the old ones. If the page has put a line into the empty
  // list meanwhile it is replaced, and with an empty list nothing is deleted.
  await lines.evaluate((own) => qv.state.lines.splice(0, 1, ...own));
  await expect.poll(stored).toBe(true);
});

test('a damaged work state does not stop the start, and its text is kept', async ({ open }) => {
  // The text breaks off within a name, so JSON.parse throws on it.
  const { page } = await open({ work: null, storage: { [WORK]: '{"lines":[{"name":"杨高' } });
  expect(await lineNames(page)).toHaveLength(1);
  // The damaged text has 21 characters. More than 100 means that the page has written a new work
  // state over it, which is when the old text must already be kept under the second key.
  await expect
    .poll(() => page.evaluate((key) => localStorage.getItem(key)?.length ?? 0, WORK))
    .toBeGreaterThan(100);
  expect(await page.evaluate((key) => localStorage.getItem(`${key}-unreadable`), WORK)).toBe(
    '{"lines":[{"name":"杨高',
  );
  // The file must hold the damaged text to the letter, unparsed. Once it has been handed over, the
  // notice has done its work and goes.
  const saved = page.waitForEvent('download');
  await page.locator('#storageNotice').getByRole('button', { name: '另存为文件' }).click();
  expect(readFileSync(await (await saved).path(), 'utf8')).toBe('{"lines":[{"name":"杨高');
  expect(await page.locator('#storageNotice').isVisible()).toBe(false);
});

test('local storage that is full costs nothing: the package goes, the work stays', async ({ open }) => {
  const { page } = await open({ seed: true });
  await page.evaluate((key) => {
    // Refuses just the work state's key and passes other entries on, as when small values still
    // fit. The change sits on this document's prototype, so it ends with the reload.
    const { setItem } = Storage.prototype;
    Storage.prototype.setItem = function (entry: string, value: string) {
      if (entry === key) throw new DOMException('full', 'QuotaExceededError');
      setItem.call(this, entry, value);
    };
    qv.state.lines[0].name = '世纪大道';
  }, WORK);
  // The former text must be gone too, not merely left unchanged. It would still have the old name,
  // and a text that differs from the database could be taken for newer work at the next start.
  await expect.poll(() => page.evaluate((key) => localStorage.getItem(key), WORK)).toBe(null);
  expect(await page.locator('#storageNotice').isVisible()).toBe(false);
  // Nor does the example archive take its place.
  await page.reload({ waitUntil: 'networkidle' });
  await expect.poll(() => lineNames(page), { timeout: 10_000 }).toEqual(['世纪大道']);
});

test('a package that somebody else puts into local storage always counts', async ({ open }) => {
  const { page } = await open();
  const name = '世纪大道';
  // Two rounds, because the second one begins with work that itself came from such a package, and
  // the same package must count again.
  for (const edit of ['本机的改动', '本机的又一改动']) {
    await page.evaluate((text) => {
      qv.state.lines[0].name = text;
    }, edit);
    /** On disk, in both copies, and at the data service. */
    const isNoted = async () => {
      // Two of the three places are read in the page, the database part outside it. Only when all
      // three have the edit does the package stand against a fully stored state.
      const elsewhere = await page.evaluate(async (key) => {
        const { data } = await qv.qvCloudData.table('qv_data').select('name');
        return [localStorage.getItem(key) ?? '', JSON.stringify(data)];
      }, WORK);
      const texts = [await partInDatabase(page, 'lines/line-yanggao'), ...elsewhere];
      return texts.every((text) => text.includes(edit));
    };
    await expect.poll(isNoted, { timeout: 30_000 }).toBe(true);
    // At the last moment: what the page is still about to write would take its place.
    await page.evaluate(
      ([key, text]) => {
        // The order matters: qvPersist first writes what is pending, then the package goes over
        // it. Capturing puts this ahead of the page's non-capturing listeners for pagehide, which
        // then find nothing left to store.
        const put = () => {
          qv.qvPersist();
          localStorage.setItem(key, text);
        };
        addEventListener('pagehide', put, { capture: true });
      },
      [WORK, JSON.stringify({ ...WORK_STATE, lines: [{ ...WORK_STATE.lines[0], name }] })],
    );
    await page.reload();
    expect(await lineNames(page)).toEqual([name]);
    // It still does when both copies have been compared.
    await page.waitForTimeout(700);
    expect(await lineNames(page)).toEqual([name]);
  }
});

test('while nothing can be written a notice stays, closing asks first, and then all is stored', async ({
  open,
}) => {
  const { page } = await open();
  // Lets each of the two stores work or fail by itself, and can be called again to change that
  // while the page runs.
  const storage = (works: { database: boolean; local: boolean }) =>
    page.evaluate(({ database, local }) => {
      const refused = () => {
        throw new DOMException('full', 'QuotaExceededError');
      };
      const own = globalThis as unknown as { put: IDBObjectStore['put']; set: Storage['setItem'] };
      // The originals are kept on globalThis, since each evaluate has a scope of its own. With ??=
      // only the first call saves them; on a later call the prototype may already hold the
      // refusing function.
      own.put ??= IDBObjectStore.prototype.put;
      own.set ??= Storage.prototype.setItem;
      IDBObjectStore.prototype.put = database ? own.put : refused;
      Storage.prototype.setItem = local ? own.set : refused;
    }, works);
  // On a full disk local storage takes everything, and nothing of it is there after a crash.
  await storage({ database: false, local: true });
  await page.evaluate(() => {
    qv.state.lines[0].name = '世纪大道';
  });
  const notice = page.locator('#storageNotice');
  await notice.getByText('无法保存').waitFor();
  await notice.getByText('最新改动已在数据服务中').waitFor();
  await page.evaluate(() => qv.saveCurrentPlanExec());
  await expect.poll(() => page.locator('#toastMsg').textContent()).toContain('（尚未写入磁盘）');
  await storage({ database: false, local: false });
  // Browsers ask before closing only if the user has done something in the page, so a real click
  // has to come first.
  await page.mouse.click(700, 400);
  const asked = page.waitForEvent('dialog');
  // Not awaited, as the question has to be answered in the meantime. Dismissing it keeps the page
  // open for the steps below.
  void page.close({ runBeforeUnload: true });
  await (await asked).dismiss();
  expect(await notice.isVisible()).toBe(true);

  // No further edit is made. The page has to try again on its own, and when the notice goes the
  // edit must be in the database already.
  await storage({ database: true, local: true });
  await notice.waitFor({ state: 'hidden' });
  expect(await partInDatabase(page, 'lines/line-yanggao')).toContain('世纪大道');
  await page.reload();
  expect(await lineNames(page)).toEqual(['世纪大道']);
});

test("two windows on one work state keep each other's edits", async ({ open }) => {
  const lines = [WORK_STATE.lines[0], { ...WORK_STATE.lines[0], id: 'b', name: '金科路' }];
  const { page: one, url } = await open({ work: { lines } });
  // A page of the same context shares local storage and IndexedDB with the first. One from a new
  // context would have its own and see nothing of it.
  const two = await one.context().newPage();
  await two.goto(url);
  const edit = (page: Page, index: number, name: string) =>
    page.evaluate(
      ([index, name]) => {
        qv.state.lines[index].name = name;
      },
      [index, name] as const,
    );
  await edit(one, 0, '世纪大道');
  const shows = (page: Page, names: string[]) =>
    expect.poll(() => lineNames(page), { timeout: 10_000 }).toEqual(names);
  await shows(two, ['世纪大道', '金科路']);
  // Both at once, and then one that only looks at another line.
  await Promise.all([edit(one, 0, '浦东大道'), edit(two, 1, '锦绣路')]);
  await two.evaluate(() => qv.selectLine('b'));
  for (const page of [one, two]) await shows(page, ['浦东大道', '锦绣路']);
  // Two junctions of one arterial.
  const widen = (page: Page, index: number) =>
    page.evaluate((index) => {
      qv.state.lines[0].intersections[index].roadWidth = 44;
    }, index);
  // Both edits hit the same line but different junctions, so keeping one window's whole line would
  // lose a width. Indexes 1 and 2 become 44 and the others stay at 30.
  await Promise.all([widen(one, 1), widen(two, 2)]);
  for (const page of [one, two])
    await expect
      .poll(() => page.evaluate(() => qv.state.lines[0].intersections.map((it) => it.roadWidth)))
      .toEqual([30, 44, 44, 30, 30]);

  // One design, open in both and not saved yet.
  for (const page of [one, two]) await page.evaluate(() => qv.openIntersectionSpot('line-yanggao', 0));
  await one.evaluate(() => {
    qv.spotEnsure().manualC = 111;
  });
  await expect.poll(() => two.locator('#spotManualC').inputValue()).toBe('111');
  // Opened there once more as it was saved, it takes back nothing that is typed here.
  await two.evaluate(() => {
    qv.openIntersectionSpot('line-yanggao', 1);
    qv.qvAskDo('discard');
    qv.openIntersectionSpot('line-yanggao', 0);
  });
  await expect.poll(() => two.locator('#spotManualC').inputValue()).toBe('111');
  expect(await one.evaluate(() => qv.spotEnsure().manualC)).toBe(111);

  // Until the editor of one closes, the other doesn't fit to the cycle what is typed there.
  const typed = (page: Page) => page.evaluate(() => qv.state.lines[0].intersections[0].phases[0].time);
  // The typed text '77' ends up as the number 77 in the line, and the other window receives it
  // while this editor is still open.
  await one.evaluate(() => {
    qv.optimizeNow();
    qv.openLineDetail();
    qv.ldPhaseTime(0, 0, '77');
  });
  await expect.poll(() => typed(two), { timeout: 10_000 }).toBe(77);
  // Time enough for the other window to adjust the value and send it back. Without the pause the
  // check would pass before that could happen.
  await two.waitForTimeout(1500);
  expect(await typed(one)).toBe(77);
  // Applying fits the phase to the cycle, so 77 is gone. The fitted value is not spelled out; it
  // is enough that both windows agree on it.
  await one.evaluate(() => qv.applyLineDetail());
  expect(await typed(one)).not.toBe(77);
  await expect.poll(async () => (await typed(two)) === (await typed(one)), { timeout: 10_000 }).toBe(true);
  // With the first window closed, the second can't get the names from it after the reload and has
  // to find them stored.
  await one.close();
  await two.reload();
  expect(await lineNames(two)).toEqual(['浦东大道', '锦绣路']);
});

test('a window that is held up while it reads the work finds what another one writes meanwhile', async ({
  open,
}) => {
  const { page: one, url } = await open();
  const two = await one.context().newPage();
  // Without its copy in local storage the second window has to read the database, which is where
  // it is held up.
  await two.addInitScript((key) => {
    localStorage.removeItem(key);
    const { getAll } = IDBObjectStore.prototype;
    IDBObjectStore.prototype.getAll = function (...range) {
      const request = getAll.apply(this, range);
      // Blocks the page for 500 ms between the reading and the use of what was read. Set before
      // the caller has the request, it runs ahead of listeners added later; a caller assigning
      // onsuccess would replace it.
      request.onsuccess = () => {
        const end = performance.now() + 500;
        while (performance.now() < end);
      };
      return request;
    };
  }, WORK);
  const typing = await one.evaluateHandle(() => {
    // Storing takes long there, and the page answers in between.
    const { stringify } = JSON;
    JSON.stringify = (...args: unknown[]) => {
      const end = performance.now() + 7;
      while (performance.now() < end);
      return stringify(...(args as [unknown]));
    };
    const { lines } = qv.state;
    const names = lines.map((line) => line.name);
    const timer = setInterval(() => {
      // The default work has one line, so the first tick adds id '1' and the next '2'. Name and
      // line are added in one tick, so the two lists always match.
      const id = `${names.length}`;
      names.push(`${id}号路`);
      lines.push({ ...structuredClone(lines[0]), id, name: `${id}号路` });
    }, 100);
    return { names, timer };
  });
  await two.goto(url);
  // Stops the timer and reads the names in one task, so no line can be added after the list was
  // taken.
  const names = await typing.evaluate(({ names, timer }) => {
    clearInterval(timer);
    return names.sort();
  });
  // The second window is looked at twice: once for what it found, and again after the first window
  // has been checked. Sorting leaves the order of the lines out of it.
  for (const page of [two, one, two])
    await expect.poll(async () => (await lineNames(page)).sort()).toEqual(names);
});

test('an empty workspace begins with the example arterial in Shanghai', async ({ open }) => {
  const { page } = await open({
    work: null,
    // Neither a stored work state nor the file with the initial one is to be had, so the page must
    // make up its first line by itself.
    before: (page) => page.route('**/data/initial_state.json*', (route) => route.fulfill({ status: 404 })),
    allow: [/initial_state/],
  });
  const { lines, city } = await page.evaluate(() => qv.state);
  expect([city, lines.length, lines[0].name, lines[0].upDir, lines[0].intersections.length]).toEqual([
    '上海市',
    1,
    '干线1',
    '东',
    5,
  ]);
  expect(await page.evaluate(() => localStorage.getItem('qv-city'))).toContain('上海市');
});
