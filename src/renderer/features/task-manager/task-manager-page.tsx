import { useQuery } from '@tanstack/react-query';
import { useEffect, useState } from 'react';
import { ErrorState } from '#renderer/platform/design/states.tsx';
import { Tabs } from '#renderer/platform/design/tabs.tsx';
import { usePageServices } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { LogFolders } from './log-folders.tsx';
import { PageList } from './page-list.tsx';
import { ProcessTable } from './process-table.tsx';

const refreshMs = 2000;

/** Shows the processes and pages of the running application to support staff. */
export function TaskManagerPage() {
  const { taskManager } = usePageServices().openRpc;
  const [tab, setTab] = useState<'processes' | 'pages' | 'logs'>('processes');
  const query = { ...taskManager.getSnapshot.queryOptions(), refetchInterval: refreshMs };
  const { data: snapshot, error, refetch } = useQuery(query);
  useEffect(() => {
    document.title = t('taskManager.title');
  }, []);
  if (!snapshot) {
    return error ? <ErrorState error={error} onRetry={() => void refetch()} /> : null;
  }
  const { processes, pages } = snapshot;
  return (
    <main className="h-full overflow-auto px-6 py-5">
      <h1 className="mb-3 text-title font-semibold">{t('taskManager.title')}</h1>
      <Tabs
        label={t('taskManager.title')}
        value={tab}
        onChange={setTab}
        tabs={[
          {
            id: 'processes',
            label: t('taskManager.processes'),
            content: <ProcessTable processes={processes} />,
          },
          { id: 'pages', label: t('taskManager.pages'), content: <PageList pages={pages} /> },
          { id: 'logs', label: t('taskManager.logs'), content: <LogFolders /> },
        ]}
      />
    </main>
  );
}
