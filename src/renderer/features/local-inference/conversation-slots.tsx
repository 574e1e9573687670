import { newTaskDraft, useDraft } from '#renderer/platform/composer/draft.ts';
import { useConversationContext } from '#renderer/platform/conversation/conversation/use-conversation.ts';
import { lazyWithTexts } from '#renderer/platform/design/lazy-with-texts.ts';
import { useCurrentModel } from '#renderer/platform/models/use-current-model.ts';
import { LOCAL_MODEL_KEY } from '#shared/local-inference/session.ts';

const SessionNotice = lazyWithTexts(() => import('./session-notice.tsx'));
const NewTaskStatus = lazyWithTexts(() => import('./new-task-status.tsx'));

/** Tells a conversation on the model of this device whether it has the model. */
export function LocalModelNotice({ subChatId }: { subChatId: string }) {
  const { subChat } = useConversationContext();
  return subChat.modelLevel === LOCAL_MODEL_KEY && <SessionNotice subChatId={subChatId} />;
}

/** Starts the model of this device while the user writes the first message for it. */
export function NewTaskLocalModel() {
  const [{ modelLevel }] = useDraft(newTaskDraft);
  const { current } = useCurrentModel(modelLevel);
  return current?.key === LOCAL_MODEL_KEY && <NewTaskStatus />;
}
