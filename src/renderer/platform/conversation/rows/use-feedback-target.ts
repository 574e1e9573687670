import type { AnswerTarget, FeedbackScene } from '#renderer/platform/workbench/feedback-targets.ts';
import type { ShownMessage } from '../conversation/shown-message.ts';
import { useConversationContext } from '../conversation/use-conversation.ts';

/** Returns how the feedback service names an answer. The target is undefined if it takes no feedback on it. */
export function useFeedbackTarget({ id: messageId, metadata }: ShownMessage): {
  target: AnswerTarget | undefined;
  scene: FeedbackScene;
} {
  const { chat, subChat, source } = useConversationContext();
  const scene = metadata.taskStatus === 'completed' ? 'RESULT' : 'INTERRUPTION';
  const target = source.isLocal
    ? { chatId: chat.id, subChatId: subChat.id, messageId }
    : source.findFeedbackTarget?.(messageId, scene);
  return { target, scene };
}
