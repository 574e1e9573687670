import { useMutation, useQueryClient } from '@tanstack/react-query';
import { ModelMenu } from '#renderer/platform/composer/model-menu.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { useConversationContext } from './use-conversation.ts';

/** Selects the conversation's model. A change applies from the next turn. */
export function ChatModelMenu() {
  const { subChat } = useConversationContext();
  const { agent } = useRpc();
  const { chats } = useRpc();
  const queryClient = useQueryClient();
  const change = useMutation({
    ...agent.switchModel.mutationOptions(),
    onSuccess: () => queryClient.invalidateQueries(chats.get.queryFilter()),
  });
  const modelKey = change.isPending ? change.variables.targetModeKey : subChat.modelLevel;
  return (
    <ModelMenu
      modelKey={modelKey ?? undefined}
      onChange={(targetModeKey) => change.mutate({ subChatId: subChat.id, targetModeKey })}
    />
  );
}
