import { useMutation } from '@tanstack/react-query';
import { QuietMenu } from '#renderer/platform/composer/quiet-menu.tsx';
import { useFeatureFlag } from '#renderer/platform/configuration/feature-flags.ts';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { followUpModeSchema } from '#shared/chat-session/turn-queue.ts';
import { useConversation, useConversationState } from '../conversation/use-conversation.ts';

/** Selects whether messages sent during a turn are queued or steer it, unless the organisation allows only the first. */
export function FollowUpMenu() {
  const { subChatId } = useConversation();
  const mode = useConversationState(({ queue }) => queue?.followUpMode ?? 'queue');
  const { agent } = useRpc();
  const change = useMutation(agent.setFollowUpMode.mutationOptions());
  const canSteer = useFeatureFlag('agentMessageSteeringEnabled');
  if (!canSteer) return null;
  return (
    <QuietMenu
      align="end"
      label={t('queue.followUp')}
      value={t(`queue.followUp.${mode}`)}
      entries={followUpModeSchema.options.map((each) => ({
        label: t(`queue.followUp.${each}`),
        description: t(`queue.followUp.${each}.text`),
        isChecked: each === mode,
        onSelect: () => change.mutate({ subChatId, mode: each }),
      }))}
    />
  );
}
