import * as z from 'zod';
import { parseJson } from '#shared/json.ts';

const MAX_RESUME_HTTP_RECORDS = 32;
const MAX_RESUME_HTTP_BYTES = 16 * 1024;
const maxLineLength = 8192;
const clockToleranceMs = 1000;
const terminalStages = new Set(['acp.resume.http.completed', 'acp.resume.http.failed']);

const code = z
  .string()
  .regex(/^[\w.:-]{1,96}$/)
  .optional()
  .catch(undefined);
const count = z.int().min(0).optional().catch(undefined);

/** Keeps only numbers and code-shaped texts, so that nothing of a conversation reaches the log. */
const nativeRecordSchema = z.object({
  diagnostic: z.literal(1),
  pid: z.int(),
  timestamp: z.string(),
  stage: code,
  phase: code,
  errorCode: code,
  requestId: code,
  status: count,
  elapsedMs: count,
});

type NativeRecord = Omit<z.infer<typeof nativeRecordSchema>, 'diagnostic' | 'timestamp'> & {
  atMs: number;
};

/** Reads one diagnostic line of an engine. Returns undefined unless this very process has written it. */
export function readRecord(
  line: string,
  process: { pid: number; startedAtMs: number },
): NativeRecord | undefined {
  if (line.length > maxLineLength) return undefined;
  const parsed = nativeRecordSchema.safeParse(parseJson(line)).data;
  if (parsed?.pid !== process.pid) return undefined;
  const { diagnostic: _, timestamp, ...record } = parsed;
  const atMs = Date.parse(timestamp);
  const isPlausible = atMs >= process.startedAtMs && atMs <= Date.now() + clockToleranceMs;
  return isPlausible ? { ...record, atMs } : undefined;
}

/** Returns what may be shown of an engine's diagnostic line. Returns undefined for any other line. */
export function projectEngineNativeDiagnosticRecord(line: string): string | undefined {
  if (!line.includes('"diagnostic"') || line.length > maxLineLength) return undefined;
  const record = nativeRecordSchema.safeParse(parseJson(line)).data;
  return record && JSON.stringify(record);
}

/** Drops the least useful records of a session resume until the rest fits. Terminal records are always kept. */
export function fitResumeRecords(records: readonly { stage?: string; phase?: string }[]): {
  lines: string[];
  lostCorrelation: boolean;
} {
  const kept = records.map((record) => ({ ...record, line: JSON.stringify(record) }));
  const lines = (): string[] => kept.map(({ line }) => line);
  let lostCorrelation = false;
  while (
    kept.length > MAX_RESUME_HTTP_RECORDS ||
    Buffer.byteLength(`[${lines().join(',')}]`) > MAX_RESUME_HTTP_BYTES
  ) {
    let index = kept.findLastIndex(
      ({ stage, phase }) => stage === 'acp.resume.http.phase' && phase !== 'host-close',
    );
    if (index < 0) {
      index = kept.findLastIndex(({ stage = '' }) => !terminalStages.has(stage));
      if (index < 0) break;
      lostCorrelation = true;
    }
    kept.splice(index, 1);
  }
  return { lines: lines(), lostCorrelation };
}
