import { GraduationCap } from 'lucide-react';
import { toast } from 'sonner';
import { Button } from '#renderer/platform/design/button.tsx';
import { Card } from '#renderer/platform/design/card.tsx';
import { CopyButton } from '#renderer/platform/design/copy-button.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { useRefreshModels } from '#renderer/platform/models/use-refresh-models.ts';

/** Read by the local services, see their README. */
const file = '~/.zevudazevud/.env';
const lines = `NUVIKWORK_MODEL_URL=https://…
NUVIKWORK_MODEL_KEY=…
NUVIKWORK_MODEL_NAME=…`;

/** Says that no real model is connected, and how to connect one. */
export function PracticeModelCard() {
  const refresh = useRefreshModels();
  const check = (): void =>
    refresh.mutate(undefined, {
      onSuccess: ({ models }) => {
        if (models[0]?.modelProvider === 'practice')
          toast(t('settings.practice.unchanged', { file }));
      },
    });
  return (
    <Card className="mb-8 flex gap-3 p-4">
      <GraduationCap size={20} className="text-accent" aria-hidden />
      <div className="min-w-0 flex-1">
        <h3 className="font-medium">{t('settings.practice')}</h3>
        <p className="mt-1 text-muted">{t('settings.practice.text', { file })}</p>
        <div className="my-3 flex items-start rounded-control bg-sunken py-1 pr-1 pl-3">
          <pre className="selectable flex-1 py-1.5 wrap-anywhere whitespace-pre-wrap font-mono text-small">
            {lines}
          </pre>
          <CopyButton text={() => lines} />
        </div>
        <Button isBusy={refresh.isPending} onClick={check}>
          {t('settings.practice.check')}
        </Button>
      </div>
    </Card>
  );
}
