import { expect, test } from 'vitest';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { taskRunLogs } from '#main/lib/data/scheduled-tasks/schema.ts';
import { minute, TestScheduler } from '../test/test-scheduler.ts';

const start = Date.parse('2027-01-04T08:00:00Z');
const everyMs = 5 * minute;

/** Returns a function that picks one of its arguments, in an order that depends only on the seed. */
function createPicker(seed: number) {
  let state = seed;
  return <Choice>(...choices: Choice[]): Choice => {
    state = (state * 48_271) % 2_147_483_647;
    return choices[state % choices.length]!;
  };
}

function answer(status: string, times: Record<string, number>) {
  const entries = Object.entries({ server_time: Date.now(), ...times });
  const stamps = Object.fromEntries(entries.map(([name, at]) => [name, new Date(at).toJSON()]));
  return { data: { data: { occurrence_id: 'slot', status, ...stamps } } };
}

test.each([1, 2, 3])(
  'an erratic server, long runs, sleeps and kills leave every occurrence logged once (seed %i)',
  async (seed) => {
    const pick = createPicker(seed);
    const clock = new TestScheduler(new Date(start).toJSON());
    let isCalm = true;
    clock.server = () => {
      if (isCalm)
        return answer('granted', { execute_at: Date.now(), expires_at: Date.now() + 2 * minute });
      const at = Date.now() + pick(-5, 0, 1, 6, 12) * minute;
      return pick<ReturnType<NonNullable<TestScheduler['server']>>>(
        answer('granted', { execute_at: at, expires_at: at + 2 * minute }),
        answer('queued', { next_poll_at: at }),
        answer('expired', {}),
        { status: pick(403, 429, 503), data: {} },
      );
    };
    clock.execute = () =>
      new Promise((resolve) => {
        const minutes = isCalm ? 0 : pick(0, 0, 1, 7);
        setTimeout(resolve, minutes * minute, { status: 'ok' });
      });
    const id = await clock.create({ kind: 'every', everyMs });
    // The order of the picks depends on the machine. Without a calm beginning, no run might succeed.
    while (!clock.runs(id).some(({ status }) => status === 'ok')) await clock.waitForNextPass();
    isCalm = false;
    let quickPasses = 0;
    for (let step = 0; step < 300; step++) {
      const ms = pick(0.5, 3, 11) * minute;
      if (step % 10 === 9) {
        await pick<() => unknown>(
          () => clock.sleep(ms),
          () => clock.kill(ms),
          () => clock.jump(pick(ms, -ms)),
          () => clock.asUser((service) => service.runNow(id)),
          () => (clock.accountId = pick('account', 'another', undefined)),
        )();
      }
      // The server may be asked again and again, once a second. An engine that spins would pass every 100 ms.
      quickPasses = (await clock.waitForNextPass()) < 200 ? quickPasses + 1 : 0;
      expect(quickPasses).toBeLessThan(20);
    }
    // An entry's count leaves out occurrences that have an entry of their own, so only the total is known.
    await clock.kill(20 * minute);
    const { nextRunAt } = clock.asUser((service) => service.getTask(id));
    const entries = getDatabase()
      .select()
      .from(taskRunLogs)
      .all()
      .filter(({ scheduledAt }) => scheduledAt !== null && scheduledAt < nextRunAt!);
    const total = entries.reduce((sum, { missedCount }) => sum + (missedCount ?? 1), 0);
    expect(total).toBe((nextRunAt! - start) / everyMs - 1);
    expect(new Set(entries.map(({ scheduledAt }) => scheduledAt)).size).toBe(entries.length);
    expect(entries.map(({ status }) => status)).toContain('ok');
  },
  120_000,
);
