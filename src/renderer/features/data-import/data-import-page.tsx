import { useQueryClient, useSuspenseQuery } from '@tanstack/react-query';
import { Suspense, useState } from 'react';
import { PageIntro } from '#renderer/platform/design/page-intro.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { useIdentityReading, useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useSubscription } from '#renderer/platform/rpc/use-subscription.ts';
import { SettingsChoice, SettingsGroup } from '#renderer/platform/workbench/settings-row.tsx';
import type { ImportRun, ImportSource } from '#shared/data-import/import-page.ts';
import { OLD_ACCOUNT_SOURCE } from '#shared/data-import/old-account.ts';
import { ImportProgress } from './import-progress.tsx';
import { ImportResult } from './import-result.tsx';
import { OldAccountSection } from './old-account-section.tsx';
import { SourceForm } from './source-form.tsx';

/** Lets the user choose what comes along from other programs. An import goes on while the page is closed. */
export default function DataImportPage() {
  return (
    // The data of an earlier version has its section below.
    <div className="mb-8 empty:hidden">
      <CurrentStep />
    </div>
  );
}

function CurrentStep() {
  const { migration } = useRpc();
  const queryClient = useQueryClient();
  const { data: sources } = useSuspenseQuery(migration.listSources.queryOptions());
  const [chosen, setChosen] = useState<string>();
  const [run, setRun] = useState<ImportRun | null>();
  useSubscription(migration.onDataImportProgress, undefined, {
    onData(next: ImportRun | null) {
      if (next?.state === 'ended') {
        // The form suggests what is new, so it must not begin with what was.
        queryClient.removeQueries(migration.getPreview.queryFilter());
      }
      setRun(next);
    },
  });
  const source = sources.find(({ id }) => id === chosen) ?? sources[0];
  if (run === undefined) return <SkeletonLines label={t('design.loading')} />;
  if (run?.state === 'running') return <ImportProgress run={run} />;
  if (run) return <ImportResult run={run} />;
  return (
    <>
      {source && <SourceIntro source={source} />}
      {sources.length > 1 && (
        <SettingsGroup>
          <SettingsChoice
            title={t('dataImport.source')}
            value={source?.id}
            options={sources.map(({ id, name }) => ({ value: id, label: name }))}
            onChange={setChosen}
          />
        </SettingsGroup>
      )}
      {source && (
        <Suspense key={source.id} fallback={<SkeletonLines label={t('dataImport.reading')} />}>
          <SourceForm source={source} />
        </Suspense>
      )}
      <OldAccountSection onSignedIn={() => setChosen(OLD_ACCOUNT_SOURCE)} />
    </>
  );
}

function SourceIntro({ source: { id, name } }: { source: ImportSource }) {
  const reading = useIdentityReading();
  const key = id === OLD_ACCOUNT_SOURCE ? 'dataImport.account.intro' : 'dataImport.text';
  // Their own work might surprise users in the account that they have at an organisation.
  const organization = reading.kind === 'known' ? reading.account.orgName : undefined;
  const target = organization && t('dataImport.target', { name: organization });
  return <PageIntro text={[t(key, { name }), target].filter(Boolean).join(' ')} />;
}
