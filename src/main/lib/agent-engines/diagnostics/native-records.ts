import * as z from 'zod';
import { parseJson } from '#shared/json.ts';

const maxLineLength = 8192;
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

/** Returns what may be shown of an engine's diagnostic line. Returns undefined for any other line. */
export function projectEngineNativeDiagnosticRecord(line: string): string | undefined {
  if (!line.includes('"diagnostic"') || line.length > maxLineLength) return undefined;
  const record = nativeRecordSchema.safeParse(parseJson(line)).data;
  return record && JSON.stringify(record);
}
