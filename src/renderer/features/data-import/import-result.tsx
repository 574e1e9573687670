import { useMutation } from '@tanstack/react-query';
import { Button } from '#renderer/platform/design/button.tsx';
import { Notice } from '#renderer/platform/design/notice.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { formatDay, joinNames } from '#renderer/platform/locale/format.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { SettingsGroup } from '#renderer/platform/workbench/settings-row.tsx';
import type { ImportIssueGroup, ImportRun } from '#shared/data-import/import-page.ts';
import type { ImportItemIssue } from '#shared/data-import/issues.ts';
import { importFailureText } from './failure-text.ts';

const countedKinds = [
  'chats',
  'scheduledTasks',
  'skill',
  'plugin',
  'connector',
  'memoryFile',
] as const;

/** Says what came, what did not, and why. */
export function ImportResult({ run }: { run: ImportRun & { state: 'ended' } }) {
  const { sourceName: name, outcome } = run;
  const { counts, issues, failure } = outcome;
  const { migration } = useRpc();
  const close = useMutation(migration.controlDataImport.mutationOptions());
  const added = countedKinds.filter((kind) => counts[kind] > 0);
  return (
    <>
      <div role="status">
        <h3 className="mb-3 font-medium">
          {t(failure ? 'dataImport.ended' : 'dataImport.done', { name })}
        </h3>
        {failure && <Notice tone="warning">{importFailureText(failure)}</Notice>}
      </div>
      {added.length > 0 ? (
        <SettingsGroup title={t('dataImport.added')}>
          {added.map((kind) => (
            <p key={kind} className="px-4 py-2.5">
              {t(`dataImport.added.${kind}`, { count: counts[kind] })}
            </p>
          ))}
        </SettingsGroup>
      ) : (
        !failure && <p className="mb-6">{t('dataImport.done.nothing')}</p>
      )}
      {issues.length > 0 && (
        <SettingsGroup title={t('dataImport.issues')}>
          {issues.map((group) => (
            <IssueGroup key={group.code} group={group} />
          ))}
        </SettingsGroup>
      )}
      <Button kind="primary" isBusy={close.isPending} onClick={() => close.mutate('close')}>
        {t('dataImport.done.close')}
      </Button>
    </>
  );
}

function IssueGroup({ group: { code, count, issues } }: { group: ImportIssueGroup }) {
  const rest = count - issues.length;
  return (
    <details className="px-4 py-2.5">
      <summary className="cursor-default">
        {t(`dataImport.issue.${code}`)} <span className="text-muted">({count})</span>
      </summary>
      <ul className="mt-2 max-h-60 overflow-y-auto text-small text-muted">
        {issues.map((issue, index) => (
          <li key={index} className="py-0.5 wrap-anywhere">
            {describeIssue(issue)}
          </li>
        ))}
        {rest > 0 && <li className="py-0.5">{t('dataImport.issues.more', { count: rest })}</li>}
      </ul>
    </details>
  );
}

function describeIssue({ item, file, count, at, reason }: ImportItemIssue): string {
  const date = at && t('dataImport.issues.at', { date: formatDay(new Date(at)) });
  const details = joinNames([count, date, reason].filter(Boolean).map(String));
  return [item, file, details].filter(Boolean).join(' – ');
}
