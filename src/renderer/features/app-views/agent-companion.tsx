import { useConversationContext } from '#renderer/platform/conversation/conversation/use-conversation.ts';
import { lazyWithTexts } from '#renderer/platform/design/lazy-with-texts.ts';

const AppSuggestions = lazyWithTexts(() => import('./app-suggestions.tsx'));
const WaitingInputs = lazyWithTexts(() => import('./waiting-inputs.tsx'));

/** Adds to a conversation with an application's agent what the application has to say there. */
export default function AgentCompanion() {
  const { chat, subChat } = useConversationContext();
  if (!chat.appId) return null;
  return (
    <>
      <AppSuggestions appId={chat.appId} />
      <WaitingInputs key={subChat.id} subChatId={subChat.id} />
    </>
  );
}
