import { useQuery } from '@tanstack/react-query';
import { Gauge } from 'lucide-react';
import { Button } from '#renderer/platform/design/button.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import {
  InteractionFrame,
  type InteractionCardProps,
} from '#renderer/platform/workbench/interaction-card.tsx';
import { useConversationContext } from '../conversation/use-conversation.ts';

/**
 * Asks whether to continue after the turn has used up its tool call budget. A model's assessment of the turn
 * follows if there is one.
 */
export function BudgetCard({ interaction, count, isBusy, onRespond }: InteractionCardProps) {
  const { interactionKey: toolUseId, subChatId } = interaction;
  const { isLocal } = useConversationContext().source;
  const { permissions } = useRpc();
  const { data: assessment } = useQuery({
    ...permissions.assessToolBudget.queryOptions({ toolUseId, subChatId }),
    enabled: isLocal,
    staleTime: Infinity,
    retry: false,
  });
  return (
    <InteractionFrame
      icon={Gauge}
      title={t('interaction.budget')}
      count={count}
      footer={
        <>
          <Button onClick={() => onRespond({ kind: 'budget', toolUseId, choice: 'abort' })}>
            {t('interaction.stopHere')}
          </Button>
          <Button
            kind="primary"
            isBusy={isBusy}
            onClick={() => onRespond({ kind: 'budget', toolUseId, choice: 'continue' })}
          >
            {t('interaction.goOn')}
          </Button>
        </>
      }
    >
      <p className="text-muted">{t('interaction.budget.text')}</p>
      {assessment && <p className="selectable mt-2 whitespace-pre-line">{assessment}</p>}
    </InteractionFrame>
  );
}
