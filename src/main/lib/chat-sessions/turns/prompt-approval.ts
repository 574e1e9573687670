import {
  getMessageById,
  hasAssistantHistoryBeforeSequence,
} from '#main/lib/data/messages/message-lookups.ts';
import { saveMessage, updateMessageMetadata } from '#main/lib/data/messages/message-writes.ts';
import type { TurnInputParams } from '#main/lib/data/turn-inputs/turn-input.ts';
import { approveMessage } from '#main/lib/permissions/hooks/approve-message.ts';
import type { ClientApprovals } from '#main/lib/permissions/hooks/client-approvals.ts';
import { untilAborted } from '#shared/async/abort.ts';
import { CodedError, hasErrorCode } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import type { MessageMetadata } from '#shared/messages/message.ts';
import type { ChatWindowBroadcast } from '../fan-out/window-broadcast.ts';

export interface ApprovalDeps {
  approvePrompt: ClientApprovals['approvePrompt'];
  windows: Pick<ChatWindowBroadcast, 'broadcastChatMessagesInvalidated'>;
}

/** The `promptApproval` metadata of a stored user message whose checks have not finished. */
export const pendingPromptApproval = { blocked: false, replaced: false, pending: true };

/** Returns the input as the organisation approved it. A replaced text is stored in the history too. */
export async function approveQuestion(
  params: TurnInputParams,
  { approvePrompt, windows }: ApprovalDeps,
  signal: AbortSignal,
): Promise<TurnInputParams> {
  const { chatId, subChatId, userMessageId: id } = params;
  const approved = await untilAborted(approveMessage(id, params, approvePrompt), signal);
  if (approved === params) return params;
  const { prompt, userMessageParts = [{ type: 'text', text: prompt, literal: true }] } = approved;
  const promptApproval = { ...pendingPromptApproval, replaced: true };
  const metadata = { ...getMessageById(subChatId, id)?.metadata, promptApproval };
  const message = { id, role: 'user', parts: userMessageParts, metadata } as const;
  saveMessage({ chatId, subChatId, message });
  windows.broadcastChatMessagesInvalidated({ subChatIds: [subChatId], reason: 'approval' });
  return approved;
}

export function isPromptRefusal(error: unknown): error is CodedError {
  return (
    error instanceof CodedError && hasErrorCode(error, 'PROMPT_REFUSED', 'CLIENT_APPROVAL_REFUSED')
  );
}

/** Marks a stored question as having passed the checks. */
export function persistPassedPrompt({
  subChatId,
  userMessageId: messageId,
}: TurnInputParams): void {
  const { promptApproval: earlier, ...metadata } =
    getMessageById(subChatId, messageId)?.metadata ?? {};
  const mark = wasReplaced(earlier) && { promptApproval: { blocked: false, replaced: true } };
  updateMessageMetadata({ subChatId, messageId, metadata: { ...metadata, ...mark } });
}

/** A refusal whose question has been marked as blocked. It keeps the refusal's code and details. */
export class PersistedPromptBlockError extends CodedError {
  readonly promptApproval: { blocked: true; replaced: boolean; isFirstTurn: boolean };
  readonly sequence: number;

  constructor(
    refusal: CodedError,
    stored: Pick<PersistedPromptBlockError, 'promptApproval' | 'sequence'>,
  ) {
    super(refusal.code, { message: refusal.message, details: refusal.trpcDetails, cause: refusal });
    this.promptApproval = stored.promptApproval;
    this.sequence = stored.sequence;
  }
}

/** Marks a stored question as blocked, and throws the refusal. */
export function persistBlockedPrompt(params: TurnInputParams, refusal: CodedError): never {
  const stored = markPromptBlocked(params);
  throw stored ? new PersistedPromptBlockError(refusal, stored) : refusal;
}

/** Marks a stored question as blocked. The user still sees it, but no agent ever reads it. */
export function markPromptBlocked({
  subChatId,
  userMessageId: messageId,
}: TurnInputParams): Pick<PersistedPromptBlockError, 'promptApproval' | 'sequence'> | undefined {
  const question = getMessageById(subChatId, messageId);
  if (!question) return undefined;
  const { metadata, sequence } = question;
  const promptApproval = {
    blocked: true,
    replaced: wasReplaced(metadata.promptApproval),
    isFirstTurn: !hasAssistantHistoryBeforeSequence(subChatId, sequence),
  } as const;
  updateMessageMetadata({ subChatId, messageId, metadata: { ...metadata, promptApproval } });
  return { promptApproval, sequence };
}

function wasReplaced(promptApproval: unknown): boolean {
  return isRecord(promptApproval) && promptApproval.replaced === true;
}

/** Returns false for a message that was refused, or whose checks failed or were cancelled. */
export function hasPassedPromptChecks({ promptApproval }: MessageMetadata): boolean {
  return !isRecord(promptApproval) || !(promptApproval.blocked || promptApproval.pending);
}
