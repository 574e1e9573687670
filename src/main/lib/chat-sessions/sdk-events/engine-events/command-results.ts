import * as z from 'zod';
import type { EngineId } from '#main/lib/agent-engines/events/engine-session.ts';
import { isRecord } from '#shared/json.ts';

const MAX_COMMAND_COMPLETION_BYTES = 1024 * 1024;

const completionSchema = z.object({
  status: z.enum(['exited', 'timed-out']),
  exitCode: z.int(),
  combined: z.string().refine((text) => Buffer.byteLength(text) <= MAX_COMMAND_COMPLETION_BYTES),
  truncated: z.boolean(),
});

const hostOutputSchema = z.object({
  _meta: z.object({ 'nuvikwork/commandCompletion': completionSchema }),
});

const openCodeOutputSchema = z.object({
  output: z.string().optional(),
  metadata: z.object({
    exit: z.int(),
    truncated: z.boolean(),
    timeout: z.boolean().optional(),
    output: z.string().optional(),
  }),
});

type CommandCompletion = Readonly<z.infer<typeof completionSchema>>;

/** Reads how a shell command ended. Returns undefined for any output that does not say so reliably. */
export function normalizeEngineCommandCompletion(
  engine: EngineId,
  toolName: string,
  rawOutput: unknown,
): CommandCompletion | undefined {
  const ofHost = hostOutputSchema.safeParse(rawOutput).data;
  if (ofHost) return ofHost._meta['nuvikwork/commandCompletion'];
  if (engine !== 'opencode' || toolName !== 'Bash') return undefined;
  const { output, metadata } = openCodeOutputSchema.safeParse(rawOutput).data ?? {};
  const combined = metadata?.output ?? output;
  if (!metadata || combined === undefined) return undefined;
  if (output !== undefined && output !== combined && !isSummaryOf(output, combined)) {
    return undefined;
  }
  const { exit: exitCode, truncated, timeout } = metadata;
  const status = timeout ? 'timed-out' : 'exited';
  return completionSchema.safeParse({ status, exitCode, combined, truncated }).data;
}

/** Recognises the text that the host's output store gives the model in place of a long result. */
function isSummaryOf(summary: string, complete: string): boolean {
  return summary.startsWith(`The result has ${complete.length} characters.`);
}

/** Says whether a Bash call failed. Returns undefined if its output does not tell how the command ended. */
export function normalizeDovriBashResult(
  toolName: string,
  output: unknown,
): { output: Record<string, unknown>; failed: boolean; errorText: string } | undefined {
  if (toolName !== 'Bash' || !isRecord(output)) return undefined;
  const { stdout, stderr } = output;
  if (typeof stdout !== 'string' && typeof stderr !== 'string') return undefined;
  const exitCode = Number.isInteger(output.exitCode) ? Number(output.exitCode) : null;
  const interrupted = output.interrupted === true;
  const signal = typeof output.signal === 'string' ? output.signal : '';
  if (exitCode === null && !interrupted && !signal) return undefined;
  const ending = signal ? `terminated by ${signal}` : `exited with code ${exitCode}`;
  const summary = `Bash command ${interrupted ? 'interrupted' : ending}`;
  return {
    output: { ...output, exitCode },
    failed: interrupted || signal !== '' || exitCode !== 0,
    errorText: typeof stderr === 'string' && stderr.trim() ? stderr : summary,
  };
}
