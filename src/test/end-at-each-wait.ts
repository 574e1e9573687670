import { setImmediate as nextTurn } from 'node:timers/promises';
import { isDeepStrictEqual } from 'node:util';
import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import type { Term } from '#main/lib/system/lease.ts';

/** What one run of the work gets. */
interface Attempt {
  /** Stands for the identity. */
  readonly term: Term;
  /** Call it where something leaves the application, with a name for it. */
  readonly note: (effect: string) => void;
  /** Watches what `read` returns, such as the content of a file. It must not change once the identity has left. */
  readonly watch: (effect: string, read: () => unknown) => void;
}

/**
 * Runs the work again and again, and lets its identity leave a little later each time, until the work ends before. It
 * never leaves during `prepare`. Returns what has happened after it had left, and how many runs were cut off.
 */
export async function endAtEachWait<Start = undefined>(
  work: (attempt: Attempt, start: Start) => Promise<unknown>,
  prepare?: () => Promise<Start>,
): Promise<{ leaks: string[]; cutOff: number }> {
  const leaks = new Set<string>();
  const left: { effect: string; read: () => unknown; state: unknown }[] = [];
  let cutOff = 0;
  for (let turns = 0; ; turns += Math.ceil((turns + 1) / 20)) {
    const ending = new AbortController();
    const watched: { effect: string; read: () => unknown }[] = [];
    let isDone = false;
    const start = (await prepare?.()) as Start;
    const attempt: Attempt = {
      term: ending,
      note: (effect) => {
        if (ending.signal.aborted) leaks.add(effect);
      },
      watch: (effect, read) => watched.push({ effect, read }),
    };
    const running = work(attempt, start).then(
      () => (isDone = true),
      (error: unknown) => {
        if (!ending.signal.aborted) throw error;
      },
    );
    for (let turn = 0; turn < turns && !isDone; turn += 1) await nextTurn();
    if (isDone) break;
    cutOff += 1;
    ending.abort(new LocalIdentityError('IDENTITY_SCOPE_STALE'));
    left.push(...watched.map((each) => ({ ...each, state: each.read() })));
    await running;
  }
  // What was started without waiting for it has had its time by now.
  for (const { effect, read, state } of left) {
    if (!isDeepStrictEqual(read(), state)) leaks.add(effect);
  }
  return { leaks: [...leaks], cutOff };
}
