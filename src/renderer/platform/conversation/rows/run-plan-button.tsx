import { useMutation } from '@tanstack/react-query';
import { Zap } from 'lucide-react';
import { useDraft } from '#renderer/platform/composer/draft.ts';
import { Button } from '#renderer/platform/design/button.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { useConversationContext } from '../conversation/use-conversation.ts';
import { useSend } from '../use-send.ts';

/** Switches from plan mode to agent mode and tells the agent to run its plan. */
export function RunPlanButton() {
  const { subChat, draftName } = useConversationContext();
  const [{ mode = subChat.mode }, setDraft] = useDraft(draftName);
  const send = useSend();
  const runPlan = useMutation({
    mutationFn: () => {
      const prompt = t('chat.runPlan.prompt');
      const userMessageParts = [{ type: 'text' as const, text: prompt, literal: true }];
      const userMessageId = crypto.randomUUID();
      return send({ userMessageId, prompt, userMessageParts, mode: 'agent' });
    },
    onSuccess: () => setDraft((now) => ({ ...now, mode: 'agent' })),
  });
  if (mode !== 'plan') return null;
  return (
    <Button
      kind="primary"
      size="small"
      icon={Zap}
      className="mr-2"
      isBusy={runPlan.isPending}
      onClick={() => runPlan.mutate()}
    >
      {t('chat.runPlan')}
    </Button>
  );
}
