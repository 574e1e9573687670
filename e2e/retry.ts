import { setTimeout as delay } from 'node:timers/promises';

const pauseMs = 50;

/** Repeats an attempt that throws, for a minute by default. The benchmarks use it too, where Vitest's helpers do not work. */
export async function retry<Result>(
  attempt: () => Promise<Result>,
  timeoutMs = 60_000,
): Promise<Result> {
  const deadline = Date.now() + timeoutMs;
  for (;;) {
    try {
      return await attempt();
    } catch (error) {
      if (Date.now() > deadline) throw error;
      await delay(pauseMs);
    }
  }
}
