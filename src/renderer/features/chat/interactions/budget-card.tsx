import { Gauge } from 'lucide-react';
import { Button } from '#renderer/platform/design/button.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import {
  InteractionFrame,
  type InteractionCardProps,
} from '#renderer/platform/workbench/interaction-card.tsx';

/** Asks whether to continue after the turn has used up its tool call budget. */
export function BudgetCard({ interaction, count, isBusy, onRespond }: InteractionCardProps) {
  const toolUseId = interaction.interactionKey;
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
    </InteractionFrame>
  );
}
