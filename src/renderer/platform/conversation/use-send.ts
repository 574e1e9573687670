import { useMutation } from '@tanstack/react-query';
import { isEmptyDraft, useDraftAccess } from '#renderer/platform/composer/draft.ts';
import {
  buildMessageParts,
  draftOfMessage,
  type OutgoingMessage,
} from '#renderer/platform/composer/message-parts.ts';
import { confirm } from '#renderer/platform/design/confirm.tsx';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { isSteeredMessage } from '#shared/messages/message.ts';
import type { ShownMessage } from './conversation/shown-message.ts';
import { useConversationContext } from './conversation/use-conversation.ts';
import { readMessageOrigin } from './rows/message-origin.tsx';
import { findChanges } from './steps/changes.ts';

/** Returns a function that submits a message and resolves once it is stored. */
export function useSend(): (message: OutgoingMessage) => Promise<void> {
  const { source, conversation, messages } = useConversationContext();
  return async (message) => {
    // A message that starts a turn scrolls to the end. A queued one leaves the scroll position alone.
    if (!conversation.getState().turn) messages.current?.scrollToEnd();
    await source.send?.(message);
  };
}

/**
 * Returns a function that replays the last turn, which replaces its answer. If the turn has changed something,
 * it asks first and then sends the message again, so that the record of those changes is kept. Returns undefined if a
 * chat platform has received the answer, which must then stay.
 */
export function useReplay(): (() => void) | undefined {
  const { chat, subChat, conversation, draftName } = useConversationContext();
  const draft = useDraftAccess(draftName);
  const { agent } = useRpc();
  const replay = useMutation({
    ...agent.replayTurn.mutationOptions(),
    meta: { showsFailure: true },
    onError: (error) => showErrorToast(error, { TURN_REPLAY_UNAVAILABLE: 'chat.retryUnavailable' }),
  });
  const resend = useMutation({ mutationFn: useSend() });
  const replayLastTurn = async (): Promise<void> => {
    const question = conversation.lastQuestion;
    if (!question || replay.isPending || resend.isPending) return;
    const { mode = subChat.mode } = draft.read();
    const hasChanges = conversation.lastAnswers.some(mayHaveChanges);
    // A steered message started no turn of its own, so it can only be sent again.
    if (!hasChanges && !isSteeredMessage(question.metadata)) {
      replay.mutate({ chatId: chat.id, subChatId: subChat.id, userMessageId: question.id, mode });
    } else if (!hasChanges || (await confirmRepeat())) {
      const message = draftOfMessage(question.parts);
      const userMessageParts = buildMessageParts(message);
      resend.mutate({
        userMessageId: crypto.randomUUID(),
        prompt: message.text,
        userMessageParts,
        mode,
      });
    }
  };
  const { lastQuestion } = conversation;
  if (lastQuestion && readMessageOrigin(lastQuestion.metadata)) return undefined;
  return () => void replayLastTurn();
}

/**
 * Returns a function that asks the agent to go on with an answer that was cut off, which keeps what it has done. Returns
 * undefined if a guest of a chat platform has asked for it, because the agent would go on with the user's rights.
 */
export function useContinue(): (() => void) | undefined {
  const { subChat, conversation, draftName } = useConversationContext();
  const draft = useDraftAccess(draftName);
  const send = useMutation({ mutationFn: useSend() });
  const { metadata = {} } = conversation.lastQuestion ?? {};
  if (readMessageOrigin(metadata) && metadata.isOwner !== true) return undefined;
  return () => {
    if (send.isPending) return;
    const { mode = subChat.mode } = draft.read();
    const text = t('chat.continue.message');
    const userMessageParts = [{ type: 'text' as const, text }];
    send.mutate({ userMessageId: crypto.randomUUID(), prompt: text, userMessageParts, mode });
  };
}

function mayHaveChanges({ parts, historyContentOmitted }: ShownMessage): boolean {
  return Boolean(historyContentOmitted) || findChanges(parts).length > 0;
}

function confirmRepeat(): Promise<boolean> {
  return confirm({
    title: t('chat.retryChanges'),
    text: t('chat.retryChanges.text'),
    action: t('chat.retryChanges.confirm'),
  });
}

/** Returns a function that copies a sent message into the composer. */
export function useEditMessage(): (message: ShownMessage) => Promise<void> {
  const { draftName, composer, source } = useConversationContext();
  const draft = useDraftAccess(draftName);
  return async (message) => {
    const { attachments, ...written } = draftOfMessage(message.parts);
    const question = { title: t('chat.replaceDraft'), action: t('chat.replace') };
    if (!isEmptyDraft(draft.read()) && !(await confirm(question))) return;
    // The messages that are still being sent stay in the draft.
    draft.change((now) => ({
      ...now,
      ...written,
      // A task elsewhere still has the files, which this computer may not have.
      attachments: attachments.filter(({ path }) => source.isLocal || path === undefined),
      outgoing: now.outgoing,
      userMessageId: undefined,
    }));
    composer.current?.focus();
  };
}
