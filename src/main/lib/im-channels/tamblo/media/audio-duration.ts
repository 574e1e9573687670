import * as z from 'zod';
import { type RunProgram, runProgram } from '#main/lib/system/run-program.ts';
import { parseJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';

const probeSchema = z.object({ format: z.object({ duration: z.coerce.number().positive() }) });
const probeArguments = ['-v', 'quiet', '-print_format', 'json', '-show_format'];

/** Returns the duration in whole milliseconds, or null if `ffprobe` is missing or cannot read the file. */
export async function extractAudioDuration(
  file: string,
  log: CategoryLogger,
  run: RunProgram = runProgram,
): Promise<number | null> {
  const { exitCode, stdout } = await run('ffprobe', [...probeArguments, file], { timeout: 10_000 });
  if (exitCode !== 0) {
    log.warn('ffprobe execution failed', { exitCode });
    return null;
  }
  const probe = probeSchema.safeParse(parseJson(stdout));
  return probe.success ? Math.floor(probe.data.format.duration * 1000) : null;
}
