import { Button } from '#renderer/platform/design/button.tsx';
import { Dialog } from '#renderer/platform/design/dialog.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { AccountStep } from './account-step.tsx';
import { AssignStep } from './assign-step.tsx';
import { FailureNotice } from './failure-notice.tsx';
import { ReviewStep } from './review-step.tsx';
import type { SelectiveMigration } from './use-selective-migration.ts';

const titles = {
  account: 'selectiveMigration.account.title',
  assign: 'selectiveMigration.assign.title',
  checking: 'selectiveMigration.review.title',
  review: 'selectiveMigration.review.title',
} as const;

const descriptions = {
  account: 'selectiveMigration.account.text',
  assign: 'selectiveMigration.assign.text',
  checking: 'selectiveMigration.review.checking',
  review: 'selectiveMigration.kept',
} as const;

/** Asks users with several accounts who gets what, and shows it before anything is copied. */
export function SelectiveDialog(migration: SelectiveMigration) {
  const { controller, state } = migration;
  const { step, busy, view } = state;
  if (!view || step === 'closed' || step === 'starting' || step === 'running') return null;
  const cancel = (): void => controller.cancel();
  return (
    <Dialog
      isOpen
      onClose={cancel}
      title={t(titles[step])}
      description={t(descriptions[step])}
      width={step === 'assign' ? 'wide' : 'normal'}
      footer={
        <>
          {(step === 'account' || step === 'review') && (
            <Button
              kind="quiet"
              className="mr-auto"
              disabled={busy}
              onClick={() => void controller.loadPage()}
            >
              {t('selectiveMigration.account.divide')}
            </Button>
          )}
          <Button onClick={cancel}>{t('common.cancel')}</Button>
          {step === 'review' ? (
            <Button kind="primary" isBusy={busy} onClick={() => void controller.confirm()}>
              {t('selectiveMigration.review.start')}
            </Button>
          ) : (
            <Button kind="primary" isBusy={busy} onClick={() => void controller.review()}>
              {t('selectiveMigration.next')}
            </Button>
          )}
        </>
      }
    >
      <FailureNotice {...migration} />
      {step === 'account' && <AccountStep controller={controller} view={view} />}
      {step === 'assign' && <AssignStep {...migration} />}
      {step === 'review' && state.confirmation && <ReviewStep confirmation={state.confirmation} />}
    </Dialog>
  );
}
