import { useMutation } from '@tanstack/react-query';
import { QuietMenu } from '#renderer/platform/composer/quiet-menu.tsx';
import { useFeatureFlag } from '#renderer/platform/configuration/feature-flags.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { followUpModeSchema, type FollowUpMode } from '#shared/chat-session/turn-queue.ts';
import { useConversationContext, useConversationState } from '../conversation/use-conversation.ts';

/** Selects whether messages sent during a turn are queued or steer it, unless the organisation allows only the first. */
export function FollowUpMenu() {
  const { source } = useConversationContext();
  const mode = useConversationState(({ queue }) => queue?.followUpMode ?? 'queue');
  const change = useMutation({
    mutationFn: async (next: FollowUpMode) => source.queue?.setFollowUpMode?.(next),
  });
  const canSteer = useFeatureFlag('agentMessageSteeringEnabled');
  if (!canSteer || !source.queue?.setFollowUpMode) return null;
  return (
    <QuietMenu
      align="end"
      label={t('queue.followUp')}
      value={t(`queue.followUp.${mode}`)}
      entries={followUpModeSchema.options.map((each) => ({
        label: t(`queue.followUp.${each}`),
        description: t(`queue.followUp.${each}.text`),
        isChecked: each === mode,
        onSelect: () => change.mutate(each),
      }))}
    />
  );
}
