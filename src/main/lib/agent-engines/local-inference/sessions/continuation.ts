import { assertSubChatIdentityAccess, identityTransaction } from '#main/lib/data/ownership.ts';
import { forkLineage } from '#main/lib/data/chats/fork-lineage.ts';
import { getChatRow } from '#main/lib/data/chats/read-chats.ts';
import { CodedError } from '#shared/errors.ts';
import { readSessionRecord, writeContinuation } from './session-records.ts';

interface Continuation {
  chatId: string;
  subChatId: string;
  /** The conversation that is continued. */
  sourceSubChatId: string;
  targetModelId: string;
}

/** Says that a conversation cannot go on with a newer model. */
export class LocalModelSessionContinuationError extends CodedError {
  constructor(options: { cause?: unknown } = {}) {
    super('LOCAL_MODEL_SESSION_CONTINUATION_UNAVAILABLE', options);
  }
}

/**
 * Returns the conversation that continues the source, or undefined if it was never made. Throws if it is another one, or
 * if it waits for its acceptance and `acceptPending` is false.
 */
export function readLocalModelContinuationResult({
  chatId,
  subChatId,
  sourceSubChatId,
  targetModelId,
  acceptPending = false,
}: Continuation & { acceptPending?: boolean }): { chatId: string; subChatId: string } | undefined {
  const chat = getChatRow(chatId);
  const session = readSessionRecord(subChatId);
  if (!chat && !session) return undefined;
  assertSubChatIdentityAccess(subChatId);
  const isItself =
    chat &&
    !chat.deletedAt &&
    !chat.archivedAt &&
    session?.chat.id === chatId &&
    forkLineage.read(chat)?.sourceSubChatId === sourceSubChatId &&
    session.modelId === targetModelId;
  if (!isItself) throw new CodedError('LOCAL_MODEL_CONTINUATION_RECEIPT_CONFLICT');
  const { continuation } = session;
  const isAccepted =
    continuation?.sourceSubChatId === sourceSubChatId &&
    continuation.targetModelId === targetModelId &&
    (continuation.accepted || acceptPending);
  if (!isAccepted) throw new CodedError('LOCAL_MODEL_CONTINUATION_NOT_ACCEPTED');
  return { chatId, subChatId };
}

/** Lets the continuing conversation run on the newer model. */
export function acceptLocalModelContinuationResult(request: Continuation): void {
  const { subChatId, sourceSubChatId, targetModelId } = request;
  identityTransaction(() => {
    if (!readLocalModelContinuationResult({ ...request, acceptPending: true })) {
      throw new CodedError('LOCAL_MODEL_CONTINUATION_NOT_FOUND');
    }
    writeContinuation(subChatId, { sourceSubChatId, targetModelId, accepted: true });
  });
}
