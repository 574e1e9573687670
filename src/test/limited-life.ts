import { once } from 'node:events';
import { writeSync } from 'node:fs';
import { Worker } from 'node:worker_threads';

/** Holds how many milliseconds the work may take before the process is killed. */
export const lifeVariable = 'TEST_LIFE_MS';

/**
 * Does the work of a program that `killRuns` kills, and prints how long it took. The process kills itself, because a busy
 * test would come too late for short work.
 */
export async function workWithLimitedLife(work: () => Promise<void>): Promise<void> {
  const lifeMs = process.env[lifeVariable];
  if (lifeMs !== undefined) {
    const script = `
      const { workerData } = require('node:worker_threads');
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, workerData);
      process.kill(process.pid, 'SIGKILL');`;
    await once(new Worker(script, { eval: true, workerData: Number(lifeMs) }), 'online');
  }
  const startedAt = performance.now();
  await work();
  writeSync(1, String(performance.now() - startedAt));
  process.exit();
}
