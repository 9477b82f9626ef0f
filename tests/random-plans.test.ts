/**
 * Arterials are optimised, saved for hours and days, loaded, renamed and deleted in any order, while their junctions leave
 * and come back: whatever is said of a junction stays what it runs. `SEED=7` plays another day, `STEPS=300` a longer one.
 */
import { dice } from '../app/cloud/work/random-days.testing.ts';
import type { Registry } from '../app/core/kit/registry.ts';
import { ACTS, type Done, type PlanAct, type Plans, prepare } from './plan-acts.ts';
import { atRest, expect, test } from './support.ts';

declare const qv: Registry;
declare const plans: Plans;

/**
 * A value of 0 or one that isn't a number gives the default, as 0 and NaN are falsy. Each of the
 * `STEPS` adds 2 s to the timeout: 60 of them may take 180 s.
 */
const SEED = Number(process.env.SEED) || 11;
const STEPS = Number(process.env.STEPS) || 60;
const TIMES = ['07:30:20', '08:59:50', '12:10:00', '18:59:55', '23:59:40', '00:00:10'];

test('what is said of a junction is what it runs, whatever was done to its arterials', {
  timeout: 60_000 + STEPS * 2000,
}, async ({ open }) => {
  const { page } = await open({
    ...{ work: null, seed: true },
    async before(p) {
      await p.clock.install({ time: new Date('2026-12-25T12:00:00+08:00') });
      await prepare(p);
    },
  });
  // A page that can't answer, as in the middle of a load, counts as having no entries, so that the
  // poll goes on instead of failing.
  const count = () => page.evaluate(() => qv.state.spotLedger.length).catch(() => 0);
  const isThere = (entries: number) => expect.poll(count, { timeout: 20_000 }).toBe(entries);
  await isThere(30);
  // From here on the page's timers wait for `runFor`. A clock can't be paused at a time already
  // past, which leaves the start 30 s of page time.
  await page.clock.pauseAt('2026-12-25T12:00:30+08:00');
  // What others share comes a moment after the start, and nothing is said of an act that meets it.
  await atRest(async () => {
    await page.clock.runFor(500);
    return count();
  });

  const roll = dice(SEED);
  const happenings = {
    async clock() {
      const now = await page.evaluate(() => Date.now());
      // Shifted by eight hours, the UTC date is the one at +08:00: 17:00 UTC on the 25th becomes
      // 01:00 on the 26th.
      const day = new Date(now + 8 * 3_600_000).toISOString().slice(0, 10);
      const time = Date.parse(`${day}T${TIMES[roll(TIMES.length)]}+08:00`);
      // Time goes forward: at 12:10:30, a roll of 07:30:20 means tomorrow's. Setting the time
      // fires no timers, so `runFor` has to follow.
      await page.clock.setSystemTime(time > now ? time : time + 86_400_000);
      await page.clock.runFor(1500);
    },
    async reload() {
      await page.clock.runFor(2000);
      // Timers of the loading page would stand still under a paused clock. It is paused again a
      // second ahead of the page's time, since it can't be paused in the past.
      await page.clock.resume();
      await page.evaluate(() => qv.qvPersist());
      const entries = await count();
      await page.reload();
      await isThere(entries);
      await page.clock.pauseAt((await page.evaluate(() => Date.now())) + 1000);
      await page.clock.runFor(500);
    },
    async file() {
      await page.evaluate(async () => {
        globalThis.confirm = () => true;
        const { lines, currentLineId, savedPlans, spotLedger } = qv.state;
        const text = JSON.stringify({ version: 2, lines, currentLineId, savedPlans, spotLedger });
        await qv.importConfigFile(new File([text], '配置.json'));
      });
    },
  };
  const weights = { ...ACTS, clock: 6, reload: 2, file: 2 };
  // Each name stands in the bag as often as its weight says: `clock` with 6 comes up about three
  // times as often as `reload` with 2.
  const bag = Object.entries(weights).flatMap(([what, weight]) => Array<string>(weight).fill(what));

  const story: string[] = [];
  let before = await page.evaluate(() => plans.answers());
  for (let step = 1; step <= STEPS; step++) {
    const what = bag[roll(bag.length)];
    // This stays as it is for a happening: with nothing touched, an answer that changes through
    // the clock, a reload or a file counts as a fault.
    let done: Done = { said: '', touched: [] };
    if (what in happenings) await happenings[what as keyof typeof happenings]();
    else {
      const picks: [number, number, number] = [roll(1000), roll(1000), roll(1000)];
      done = await page.evaluate(
        (given) => {
          plans.listen();
          return plans.act(given);
        },
        { what: what as PlanAct, step, picks },
      );
    }
    await page.clock.runFor(200);
    const unsaid = await page.evaluate(
      ([isAct, pick, promise]) => {
        const found = [...(isAct ? plans.unsaid() : []), ...plans.untoldCrossings(promise)];
        plans.visit(pick);
        return found;
      },
      // Those of a renamed junction end there as before.
      [what in ACTS && what !== 'renameJunction', roll(1000), done.promise] as const,
    );
    await page.clock.runFor(500);
    story.push(`${step} ${what} ${done.said}`);
    const found = await page.evaluate(
      ([promise, pick]) => ({
        answers: plans.answers(),
        faults: [...plans.faults(promise), ...plans.views(pick), ...plans.seen()],
      }),
      [done.promise, roll(1000)] as const,
    );
    // An answer that is new in this step isn't compared, while one that has gone counts as
    // changed. The part of a key before its first space is matched with `touched`.
    const changed = Object.keys(before).filter((key) => before[key] !== found.answers[key]);
    const strangers = changed.filter((key) => !done.touched.includes(key.split(' ')[0]));
    const told = strangers.map((key) => `${key}: ${before[key]} became ${found.answers[key]}`);
    expect(
      [...(done.faults ?? []), ...unsaid, ...found.faults, ...told.slice(0, 3)],
      story.join('\n'),
    ).toEqual([]);
    before = found.answers;
  }
});
