import { isRecord } from '#shared/json.ts';

const humanOrigins: readonly unknown[] = [undefined, 'human', 'bridge'];

/**
 * Converts a queued-command record into an ordinary user message. Other versions of the SDK wrote such records
 * for prompts sent into a running turn. Any other record is returned unchanged.
 */
export function projectQueuedCommand(
  entry: Readonly<Record<string, unknown>>,
): Readonly<Record<string, unknown>> {
  const { type, attachment, isMeta, isSynthetic } = entry;
  if (type !== 'attachment' || !isRecord(attachment) || isMeta || isSynthetic) return entry;
  const { prompt, origin, commandMode } = attachment;
  const isPrompt =
    attachment.type === 'queued_command' &&
    commandMode === 'prompt' &&
    humanOrigins.includes(isRecord(origin) ? origin.kind : undefined) &&
    (typeof prompt === 'string' || Array.isArray(prompt));
  if (!isPrompt) return entry;
  return { ...entry, type: 'user', message: { role: 'user', content: prompt } };
}
