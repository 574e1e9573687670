import { Clock, Copy, type LucideIcon, ShieldCheck } from 'lucide-react';
import { Button } from '#renderer/platform/design/button.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { SettingsGroup } from '#renderer/platform/workbench/settings-row.tsx';
import { FailureNotice } from './failure-notice.tsx';
import { MigrationProgress } from './migration-progress.tsx';
import { type SelectiveMigration, useSelectiveMigration } from './use-selective-migration.ts';

/** Offers to copy the work of an earlier version, shows how far that is, and what became of it. */
export default function OldDataSection() {
  const migration = useSelectiveMigration();
  const { step, status } = migration.state;
  const isDone = status?.state === 'succeeded' && !status.available;
  if (step !== 'running' && !isDone && !status?.available) return null;
  return (
    <SettingsGroup title={t('selectiveMigration.title')}>
      <div className="px-4 py-3">
        {step === 'running' ? (
          <MigrationProgress {...migration} />
        ) : isDone ? (
          <Result />
        ) : (
          <Entry {...migration} />
        )}
      </div>
    </SettingsGroup>
  );
}

function Entry(migration: SelectiveMigration) {
  const { controller, state } = migration;
  const { step, busy, status } = state;
  const isRepeated = controller.failure !== null;
  return (
    <>
      {(step === 'closed' || step === 'starting') && <FailureNotice {...migration} />}
      {status?.state === 'cancelled' && (
        <p role="status" className="mb-3 font-medium">
          {t('selectiveMigration.cancelled')}
        </p>
      )}
      <p className="max-w-prose">{t('selectiveMigration.text')}</p>
      <ul className="my-3 flex flex-col gap-2">
        <Fact icon={Copy} text={t('selectiveMigration.copied')} />
        <Fact icon={ShieldCheck} text={t('selectiveMigration.kept')} />
        <Fact icon={Clock} text={t('selectiveMigration.waits')} />
      </ul>
      <Button kind="primary" isBusy={busy} onClick={() => void controller.open()}>
        {t(isRepeated ? 'selectiveMigration.again' : 'selectiveMigration.open')}
      </Button>
    </>
  );
}

function Fact({ icon: Icon, text }: { icon: LucideIcon; text: string }) {
  return (
    <li className="flex gap-2.5">
      <Icon size={16} className="mt-0.5 shrink-0 text-muted" aria-hidden />
      {text}
    </li>
  );
}

function Result() {
  return (
    <div role="status">
      <p className="font-medium">{t('selectiveMigration.done')}</p>
      <p>{t('selectiveMigration.done.text')}</p>
      <p className="mt-2 text-small text-muted">{t('selectiveMigration.done.review')}</p>
    </div>
  );
}
