import { saveMessage, updateMessageMetadata } from '#main/lib/data/messages/message-writes.ts';
import type { StoredMessage } from '#main/lib/data/messages/stored-message.ts';
import type { TurnInputParams } from '#main/lib/data/turn-inputs/turn-input.ts';
import { untilAborted } from '#shared/async/abort.ts';
import { errorCode } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import type { MessageMetadata } from '#shared/messages/message.ts';
import type { ChatWindowBroadcast } from '../fan-out/window-broadcast.ts';
import { approveMessage } from '#main/lib/permissions/hooks/approve-message.ts';
import type { ClientApprovals } from '#main/lib/permissions/hooks/client-approvals.ts';

interface Deps {
  approvePrompt: ClientApprovals['approvePrompt'];
  windows: Pick<ChatWindowBroadcast, 'broadcastChatMessagesInvalidated'>;
}

/** The message as the organisation lets it be sent. What it changes is changed in the history as well. */
export async function approveQuestion(
  params: TurnInputParams,
  { approvePrompt, windows }: Deps,
  signal: AbortSignal,
): Promise<TurnInputParams> {
  const { chatId, subChatId, userMessageId } = params;
  const asked = approveMessage(userMessageId, params, approvePrompt);
  const approved = await untilAborted(asked, signal);
  if (approved === params) return params;
  const { prompt, userMessageParts = [{ type: 'text', text: prompt, literal: true }] } = approved;
  const promptApproval = { blocked: false, replaced: true };
  const metadata = { ...params.userMessageMetadata, promptApproval };
  const message = { id: userMessageId, role: 'user', parts: userMessageParts, metadata } as const;
  saveMessage({ chatId, subChatId, message });
  windows.broadcastChatMessagesInvalidated({ subChatIds: [subChatId], reason: 'approval' });
  return approved;
}

const refusals = new Set<string | undefined>(['PROMPT_REFUSED', 'CLIENT_APPROVAL_REFUSED']);

/** The user goes on to see a message that was refused, but no agent ever reads it. */
export function persistBlockedPrompt(
  subChatId: string,
  { id: messageId, metadata }: StoredMessage,
  error: unknown,
): void {
  if (!refusals.has(errorCode(error))) return;
  const promptApproval = { blocked: true, replaced: false };
  updateMessageMetadata({ subChatId, messageId, metadata: { ...metadata, promptApproval } });
}

export function isBlockedPrompt({ promptApproval }: MessageMetadata): boolean {
  return isRecord(promptApproval) && promptApproval.blocked === true;
}
