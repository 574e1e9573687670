import { useMutation } from '@tanstack/react-query';
import { Zap } from 'lucide-react';
import { useDraft } from '#renderer/features/composer/draft.ts';
import { Button } from '#renderer/platform/design/button.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { useConversationPlace } from '../conversation/use-conversation.ts';
import { useSend } from '../use-send.ts';

/** Below a plan: has the agent get to work. */
export function CarryOutButton() {
  const { subChat, draftName } = useConversationPlace();
  const [{ mode = subChat.mode }, setDraft] = useDraft(draftName);
  const send = useSend();
  const carryOut = useMutation({
    mutationFn: () => {
      const prompt = t('chat.carryOut.prompt');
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
      isBusy={carryOut.isPending}
      onClick={() => carryOut.mutate()}
    >
      {t('chat.carryOut')}
    </Button>
  );
}
