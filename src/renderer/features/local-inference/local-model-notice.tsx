import { useConversationContext } from '#renderer/platform/conversation/conversation/use-conversation.ts';
import { lazyWithTexts } from '#renderer/platform/design/lazy-with-texts.ts';
import { LOCAL_MODEL_KEY } from '#shared/local-inference/session.ts';

const SessionNotice = lazyWithTexts(() => import('./session-notice.tsx'));

/** Tells a conversation on the model of this device whether it has the model. */
export default function LocalModelNotice({ subChatId }: { subChatId: string }) {
  const { subChat } = useConversationContext();
  return subChat.modelLevel === LOCAL_MODEL_KEY && <SessionNotice subChatId={subChatId} />;
}
