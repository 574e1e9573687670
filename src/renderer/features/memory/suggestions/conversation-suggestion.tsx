import { useQuery } from '@tanstack/react-query';
import { Lightbulb, X } from 'lucide-react';
import { Button } from '#renderer/platform/design/button.tsx';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useCarryOut, useDismiss } from './use-carry-out.ts';

/** Offers the newest skill suggestion of a conversation where it came up. */
export default function ConversationSuggestion({ subChatId }: { subChatId: string }) {
  const { awareness } = useRpc();
  const { data } = useQuery(
    awareness.getSkillSuggestionsBySubChat.queryOptions({ subChatId, status: ['pending'] }),
  );
  const carryOut = useCarryOut();
  const dismiss = useDismiss();
  const suggestion = data?.suggestions[0];
  if (!suggestion) return null;
  const { id, skillName: name, action, summary } = suggestion;
  return (
    <div className="mb-2 flex animate-appear flex-wrap items-center gap-x-2 gap-y-1 text-muted">
      <Lightbulb size={16} aria-hidden />
      <p className="min-w-40 flex-1" title={summary}>
        {t(action === 'create' ? 'memory.suggestion.offer' : 'memory.suggestion.offerUpdate', {
          name,
        })}
      </p>
      <Button size="small" isBusy={carryOut.isPending} onClick={() => carryOut.mutate(suggestion)}>
        {t(`memory.suggestion.${action}`)}
      </Button>
      <IconButton
        size="small"
        icon={X}
        label={t('memory.suggestion.dismiss')}
        onClick={() => dismiss.mutate(id)}
      />
    </div>
  );
}
