import { Button } from '#renderer/platform/design/button.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { FailureNotice } from './failure-notice.tsx';
import type { SelectiveMigration } from './use-selective-migration.ts';

/** Shows how far the copy is, and lets the user cancel it until it is final. */
export function MigrationProgress(migration: SelectiveMigration) {
  const { controller, state } = migration;
  const { done = 0, total = 0 } = state.status?.progress ?? {};
  const title = t('selectiveMigration.running');
  return (
    <>
      <FailureNotice {...migration} />
      <p className="font-medium">{title}</p>
      <p className="text-muted">{t('selectiveMigration.running.text')}</p>
      <progress
        aria-label={title}
        className="mt-4 w-full accent-accent"
        {...(total > 0 && { value: done, max: total })}
      />
      <p>
        {total > 0
          ? t('selectiveMigration.running.progress', { done, total })
          : t('selectiveMigration.running.preparing')}
      </p>
      <div className="mt-3 flex flex-wrap items-center gap-2">
        <Button
          isBusy={state.busy}
          disabled={!state.status?.canCancel}
          onClick={() => void controller.cancelAttempt()}
        >
          {t('common.cancel')}
        </Button>
        <p className="min-w-48 flex-1 text-small text-muted">
          {t('selectiveMigration.running.cancel')}
        </p>
      </div>
    </>
  );
}
