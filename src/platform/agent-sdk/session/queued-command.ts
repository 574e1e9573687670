import { isRecord } from '#shared/json.ts';

const humanOrigins: readonly unknown[] = [undefined, 'human', 'bridge'];

/**
 * Other versions of the SDK noted a prompt that was sent into a running turn beside the messages. It is one like
 * any other. Every other record stays as it is.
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
