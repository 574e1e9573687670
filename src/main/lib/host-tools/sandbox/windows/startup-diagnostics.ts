import { open } from 'node:fs/promises';
import * as z from 'zod';
import { parseJson } from '#shared/json.ts';

const maxTraceBytes = 256 * 1024;
const slowStepMs = 100;

const eventSchema = z.object({
  stage: z.string(),
  path: z.string().nullish(),
  timestampMs: z.number(),
  sincePreviousMs: z.number(),
});

const startupFailureSchema = z.object({
  stage: z.enum(['setup', 'logon', 'spawn_child']),
  reason: z.string().max(80),
  commandStarted: z.literal(false),
  win32Code: z.int().min(1).max(65_535).nullable(),
  imagePath: z.string().max(32_768).nullable(),
});

/** Returns whether the Windows runner reports that it failed before the command started. */
export function isVzxStartupFailure(value: unknown): value is z.infer<typeof startupFailureSchema> {
  return startupFailureSchema.safeParse(value).success;
}

/** Summarises the sandbox's initialisation trace, to show where a slow start is stuck. It never throws. */
export async function readVzxInitializationDiagnostics(file: string, now = Date.now()) {
  const text = await readBeginning(file).catch(() => undefined);
  if (text === undefined) return { status: 'unavailable' as const };
  // The last piece is an unfinished line, or empty.
  const events = text
    .split('\n')
    .slice(0, -1)
    .flatMap((line) => eventSchema.safeParse(parseJson(line)).data ?? []);
  const last = events.at(-1);
  const slowSteps = events
    .map(({ stage, path }, index) => ({
      stage,
      path,
      durationMs: events[index + 1]?.sincePreviousMs ?? 0,
    }))
    .filter(({ durationMs }) => durationMs >= slowStepMs)
    .toSorted((a, b) => b.durationMs - a.durationMs);
  return {
    status: last ? ('available' as const) : ('empty' as const),
    last,
    lastStageAgeMs: last && Math.max(0, now - last.timestampMs),
    recent: events.slice(-12),
    slowSteps: slowSteps.slice(0, 5),
  };
}

async function readBeginning(file: string): Promise<string> {
  const handle = await open(file);
  try {
    const { buffer, bytesRead } = await handle.read(Buffer.alloc(maxTraceBytes));
    return buffer.toString('utf8', 0, bytesRead);
  } finally {
    await handle.close();
  }
}
