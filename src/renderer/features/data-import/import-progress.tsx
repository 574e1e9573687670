import { useMutation } from '@tanstack/react-query';
import { Button } from '#renderer/platform/design/button.tsx';
import { Card } from '#renderer/platform/design/card.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { formatSize } from '#renderer/platform/locale/format.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { ImportRun } from '#shared/data-import/import-page.ts';
import type { DataImportProgress } from '#shared/data-import/records.ts';

/** Shows how far the import is, and lets the user pause or cancel it. */
export function ImportProgress({ run }: { run: ImportRun & { state: 'running' } }) {
  const { sourceName, isPaused, progress } = run;
  const { migration } = useRpc();
  const control = useMutation(migration.controlDataImport.mutationOptions());
  const { current, total, label } = progress;
  const title = t('dataImport.running', { name: sourceName });
  return (
    <Card className="px-4 py-3">
      <h3 className="font-medium">{title}</h3>
      <p className="text-muted">{t('dataImport.running.text')}</p>
      <progress
        aria-label={title}
        className="mt-4 w-full accent-accent"
        {...(total > 0 && { value: current, max: total })}
      />
      <p>{isPaused ? t('dataImport.paused') : describeProgress(progress)}</p>
      <p className="min-h-5 truncate text-small text-muted">{label}</p>
      <div className="mt-3 flex flex-wrap items-center gap-2">
        <Button onClick={() => control.mutate(isPaused ? 'resume' : 'pause')}>
          {t(isPaused ? 'dataImport.resume' : 'dataImport.pause')}
        </Button>
        <Button kind="quiet" onClick={() => control.mutate('cancel')}>
          {t('common.cancel')}
        </Button>
        <p className="min-w-48 flex-1 text-small text-muted">{t('dataImport.cancel.text')}</p>
      </div>
    </Card>
  );
}

function describeProgress({ phase, current, total, files }: DataImportProgress): string {
  const amount = files
    ? t('dataImport.phase.copied', { count: files.files, size: formatSize(files.bytes) })
    : total > 0 && t('dataImport.phase.progress', { current, total });
  return [t(`dataImport.phase.${phase}`), amount].filter(Boolean).join(' · ');
}
