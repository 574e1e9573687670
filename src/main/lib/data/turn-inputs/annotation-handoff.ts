import { CodedError } from '#shared/errors.ts';
import { annotationInputSchema } from '#shared/messages/annotations/input.ts';
import { findMessageById } from '../messages/message-lookups.ts';
import { readContent, type TurnInputRow } from './turn-input.ts';

/**
 * The queue forgets an input when its turn has it. Before that, annotations that the user approved must stand
 * in the stored message, exactly as they were approved.
 */
export function assertAnnotationHandoff(row: TurnInputRow): void {
  const { annotationInput } = readContent(row).params;
  if (!annotationInput) return;
  const message = findMessageById(row.subChatId, row.messageId);
  const stored = annotationInputSchema.safeParse(message?.metadata.annotationInput).data;
  const isSame =
    message?.role === 'user' &&
    stored?.approvedDigest === annotationInput.approvedDigest &&
    stored.candidateDigest === annotationInput.candidateDigest;
  if (!isSame) throw new CodedError('STORAGE_CORRUPTED');
}
