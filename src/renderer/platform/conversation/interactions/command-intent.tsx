import { useQuery } from '@tanstack/react-query';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { PendingApproval } from '#shared/chat-session/interactions.ts';
import { useConversationContext } from '../conversation/use-conversation.ts';

/** Shows a model's explanation of the command that waits for approval. The card works without one. */
export function CommandIntent({ interaction }: { interaction: PendingApproval }) {
  const { interactionKey: toolUseId, subChatId, toolInput, commandIntent } = interaction;
  // A document's preview says more about it than its command.
  const needsIntent =
    typeof toolInput.command === 'string' && interaction.surfaceDetails.form === undefined;
  const { isLocal } = useConversationContext().source;
  const { permissions } = useRpc();
  useQuery({
    ...permissions.explainCommand.queryOptions({ toolUseId, subChatId }),
    enabled: isLocal && needsIntent && commandIntent === undefined,
    retry: false,
  });
  if (!commandIntent) return null;
  return (
    <div className="text-small">
      <p className="font-medium text-muted">{t('interaction.intent')}</p>
      <p className="selectable whitespace-pre-line wrap-anywhere">{commandIntent}</p>
    </div>
  );
}
