import { mkdir, rm } from 'node:fs/promises';
import { runProgram } from '#main/lib/system/run-program.ts';
import { delay } from '#shared/async/abort.ts';
import type { CategoryLogger } from '#shared/logger.ts';

const attemptLimit = 3;
const scanDelayMs = 2000;
const retryDelayMs = 3000;

async function runExtractor(sevenZip: string, archive: string, output: string): Promise<void> {
  const { exitCode, stdout, stderr } = await runProgram(
    sevenZip,
    ['x', '-y', `-o${output}`, archive],
    {
      timeout: 300_000,
      maxOutput: 10 * 1024 ** 2,
    },
  );
  if (exitCode === 0) return;
  const reason = [stdout, stderr].filter(Boolean).join('\n') || `exitCode=${exitCode}`;
  throw new Error(`7z extraction failed: ${reason}`);
}

/** The virus scanner locks freshly written files, so extraction waits for it and is retried. */
export async function extractWithDefenderRetry(
  sevenZip: string,
  archive: string,
  output: string,
  { log, wait = delay }: { log: CategoryLogger; wait?: (milliseconds: number) => Promise<void> },
): Promise<void> {
  await wait(scanDelayMs);
  for (let attempt = 1; ; attempt++) {
    try {
      await rm(output, { recursive: true, force: true, maxRetries: 3 });
      await mkdir(output, { recursive: true });
      return await runExtractor(sevenZip, archive, output);
    } catch (error) {
      log.warn('Managed Git Bash extraction attempt failed', { attempt, error });
      if (attempt === attemptLimit) throw error;
      await wait(retryDelayMs);
    }
  }
}
