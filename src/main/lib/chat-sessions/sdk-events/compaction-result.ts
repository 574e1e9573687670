import { t } from '#main/lib/desktop/language.ts';
import type { SessionEvent, SessionEventOf } from '#shared/messages/session-events.ts';
import type { SdkResultMessage } from '#shared/model-api/sdk-messages.ts';

/** Returns true if a manual compaction found nothing to compact. */
export function isEmptyCompaction({ errors }: SdkResultMessage): boolean {
  return errors?.[0] === 'Compaction returned no result (status=7).';
}

/** Converts the result of a manual compaction to its event. */
export function normalizeCompactResultEvent(
  message: SdkResultMessage,
): SessionEventOf<'context-compact-result'> {
  const { is_error, usage, duration_ms, errors } = message;
  const status = !is_error ? 'success' : isEmptyCompaction(message) ? 'noop' : 'failure';
  const errorText = status === 'failure' ? errors?.join('\n') : undefined;
  return {
    type: 'context-compact-result',
    status,
    originalTokens: usage?.input_tokens ?? undefined,
    newTokens: usage?.output_tokens ?? undefined,
    durationMs: duration_ms,
    ...(errorText && { errorText }),
  };
}

/** Returns a short answer, because the user would otherwise see none. */
export function explainEmptyCompaction(): SessionEvent[] {
  const id = 'nothing-to-compact';
  return [
    { type: 'text-start', id },
    { type: 'text-delta', id, delta: t('chatSession.nothingToCompact') },
    { type: 'text-end', id },
  ];
}
