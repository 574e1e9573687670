import { delay } from '#shared/async/abort.ts';
import { withDeadline } from '#shared/async/deadline.ts';

/** Resolves when the condition holds. It works without a test runner, because benchmarks use the desktop too. */
export async function waitUntil(isMet: () => Promise<unknown>): Promise<void> {
  await withDeadline(30_000, async (signal) => {
    while (!(await isMet())) await delay(20, signal);
  });
}
