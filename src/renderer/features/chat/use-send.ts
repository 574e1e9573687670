import { useMutation } from '@tanstack/react-query';
import { isEmptyDraft, useDraft } from '#renderer/features/composer/draft.ts';
import { draftOfMessage, type OutgoingMessage } from '#renderer/features/composer/message-parts.ts';
import { confirm } from '#renderer/platform/design/confirm.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { ShownMessage } from './conversation/shown-message.ts';
import { useConversationPlace } from './conversation/use-conversation.ts';

/** Settles when the message is safe in the main process. */
export function useSend(): (message: OutgoingMessage) => Promise<void> {
  const { chat, subChat, conversation, messages } = useConversationPlace();
  const { agent } = useRpc();
  return async (message) => {
    // Whoever asks wants to see the answer. What waits for its turn interrupts nobody who reads.
    if (!conversation.getState().turn) messages.current?.scrollToEnd();
    const place = { chatId: chat.id, subChatId: subChat.id, cwd: '' };
    await agent.submitMessage.mutate({ ...place, ...message });
  };
}

/** Asks the last question again, in place of the answer that it got. */
export function useReplay(): () => void {
  const { chat, subChat, conversation, draftName } = useConversationPlace();
  const [{ mode = subChat.mode }] = useDraft(draftName);
  const { agent } = useRpc();
  const replay = useMutation(agent.replayTurn.mutationOptions());
  return () => {
    const question = conversation.lastQuestion;
    if (!question || replay.isPending) return;
    const place = { chatId: chat.id, subChatId: subChat.id };
    replay.mutate({ ...place, userMessageId: question.id, mode });
  };
}

/** Puts what was sent back into the composer, to change it and send it again. */
export function useEditMessage(): (message: ShownMessage) => Promise<void> {
  const { draftName, composer } = useConversationPlace();
  const [draft, setDraft] = useDraft(draftName);
  return async (message) => {
    const question = { title: t('chat.replaceDraft'), action: t('chat.replace') };
    if (!isEmptyDraft(draft) && !(await confirm(question))) return;
    setDraft((now) => ({ ...now, ...draftOfMessage(message.parts), userMessageId: undefined }));
    composer.current?.focus();
  };
}
