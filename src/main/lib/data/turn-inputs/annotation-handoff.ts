import { AgentCapabilityError } from '#shared/apps/errors.ts';
import { annotationInputSchema, isSameApproval } from '#shared/messages/annotations/input.ts';
import { getMessageById } from '../messages/message-lookups.ts';
import { readContent, type TurnInputRow } from './turn-input.ts';

/**
 * Throws unless the stored user message holds the input's annotations exactly as approved. The queue drops its
 * own copy once the turn starts.
 */
export function assertAnnotationHandoff(row: TurnInputRow): void {
  const { annotationInput } = readContent(row).params;
  if (!annotationInput) return;
  const message = getMessageById(row.subChatId, row.messageId);
  const stored = annotationInputSchema.safeParse(message?.metadata.annotationInput).data;
  if (message?.role === 'user' && stored && isSameApproval(stored, annotationInput)) return;
  throw new AgentCapabilityError(
    'STORAGE_CORRUPTED',
    'Approved annotation was not handed off to its user message',
  );
}
