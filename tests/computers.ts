/** Computers that share nothing but the data service, as tests look at them. */
import type { Page } from 'playwright-core';
import type { Registry } from '../app/core/kit/registry.ts';
import { storedParts } from './stored-parts.ts';
import { expect, type Opened, type OpenOptions } from './support.ts';

declare const qv: Registry;

export const tip = (page: Page): Promise<string | null> => page.locator('#cloudSyncTip').textContent();
export const junctions = (page: Page): Promise<string[]> =>
  page.evaluate(() =>
    qv.state.spotLedger
      .filter((entry) => !entry.__sharedRef)
      .map(({ id, name }) => `${id} ${name}`)
      .sort(),
  );
export const lineNames = (page: Page): Promise<string[]> =>
  page.evaluate(() => qv.state.lines.map(({ name }) => name).sort());

/** Two computers on which an account has the same work. */
export async function twoComputers(
  open: (options?: OpenOptions) => Promise<Opened>,
): Promise<{ office: Opened; home: Opened }> {
  const office = await open();
  await expect.poll(() => tip(office.page)).toContain('已保存');
  const home = await open({ beside: office, work: null });
  await expect.poll(() => lineNames(home.page)).toEqual(['杨高中路']);
  return { office, home };
}

/** Takes computers off the network. */
export async function unplug(...machines: readonly Opened[]): Promise<void> {
  for (const { page, allow } of machines) {
    allow(/INTERNET_DISCONNECTED/);
    await page.context().setOffline(true);
  }
}
export async function plugIn(...machines: readonly Opened[]): Promise<void> {
  for (const { page } of machines) await page.context().setOffline(false);
}

/** Waits until a computer has noted what was edited there: of two edits of one thing, the one that was noted later counts. */
export const noted = ({ page }: Opened): Promise<void> => {
  const isStored = async (): Promise<boolean> => {
    const records = await page.evaluate(() => qv.state.spotLedger.map((entry) => JSON.stringify(entry)));
    const stored = [...(await storedParts(page)).values()].join();
    return records.every((text) => stored.includes(text));
  };
  return expect.poll(isStored).toBe(true);
};

/** Reads what the service has of the account's work. */
export const pull = ({ page }: Opened): Promise<void> =>
  page.evaluate(() => qv.qvDataSync.pull().then(() => undefined));

/** What a save does: the record changes, the keeper finds it. */
export const rename = (page: Page, id: string, name: string): Promise<void> =>
  page.evaluate(
    ([id, name]) => {
      qv.lineById(id)!.name = name;
      qv.selectLine(id);
    },
    [id, name],
  );

/**
 * What each of several computers finds once it has read. All go on reading while a test waits: the one whose edit another
 * has written over tells it once more when it next reads.
 */
export async function onEach<T>(
  machines: readonly Opened[],
  look: (machine: Opened) => Promise<T>,
): Promise<T[]> {
  const found: T[] = [];
  for (const machine of machines) found.push(await look(machine));
  return found;
}
