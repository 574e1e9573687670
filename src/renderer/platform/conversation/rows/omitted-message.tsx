import { useMutation } from '@tanstack/react-query';
import { Button } from '#renderer/platform/design/button.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { useConversation } from '../conversation/use-conversation.ts';
import type { ShownMessage } from '../conversation/shown-message.ts';

/** Stands in for a very large message, which is loaded on request. */
export function OmittedMessage({ message }: { message: ShownMessage }) {
  const conversation = useConversation();
  const show = useMutation({ mutationFn: () => conversation.showOmitted(message.id) });
  return (
    <div className="flex items-center gap-3 py-2 text-muted">
      {t('chat.omitted')}
      <Button size="small" isBusy={show.isPending} onClick={() => show.mutate()}>
        {t('chat.showOmitted')}
      </Button>
    </div>
  );
}
