import { useMutation, useSuspenseQuery } from '@tanstack/react-query';
import { CheckCheck } from 'lucide-react';
import { useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { confirm } from '#renderer/platform/design/confirm.tsx';
import { Notice } from '#renderer/platform/design/notice.tsx';
import { EmptyState } from '#renderer/platform/design/states.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { joinNames } from '#renderer/platform/locale/format.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { SettingsGroup } from '#renderer/platform/workbench/settings-row.tsx';
import {
  type ImportableMemory,
  type ImportableResource,
  type ImportRequest,
  type ImportSource,
  resourceKinds,
} from '#shared/data-import/import-page.ts';
import type { TaskSelection } from '#shared/data-import/records.ts';
import { importFailureText } from './failure-text.ts';
import { type MemoryChoice, MemoryRows } from './memory-rows.tsx';
import { ResourceRows } from './resource-rows.tsx';
import { TaskRows } from './task-rows.tsx';

const everything: TaskSelection = { mode: 'time', range: 'all' };

/** Shows what a program has, and starts the import of what the user chooses. */
export function SourceForm({ source }: { source: ImportSource }) {
  const { migration } = useRpc();
  const { data: preview } = useSuspenseQuery(
    migration.getPreview.queryOptions({ source: source.id }),
  );
  const { resources, memories, failures } = preview;
  const hasNewTasks = preview.newCounts.tasks + preview.newCounts.schedules > 0;
  const [tasks, setTasks] = useState<TaskSelection | undefined>(everything);
  const [excluded, setExcluded] = useState<readonly ImportableResource[]>([]);
  const [memory, setMemory] = useState(() => suggestMemory(memories));
  const [isIncomplete, setIsIncomplete] = useState(false);
  const start = useMutation(migration.startDataImport.mutationOptions());

  const isNothing = !hasNewTasks && failures.length + resources.length + memories.length === 0;
  if (isNothing) {
    const text = t('dataImport.nothing.text', { name: source.name });
    return <EmptyState icon={CheckCheck} title={t('dataImport.nothing')} text={text} />;
  }
  const submit = async (): Promise<void> => {
    const request: ImportRequest = {
      source: source.id,
      tasks: hasNewTasks && !isEmptySelection(tasks) ? tasks : undefined,
      resources: resources
        .filter((resource) => resource.state === 'new' && !excluded.includes(resource))
        .map(({ kind, id }) => ({ kind, id })),
      memory: toMemoryRequest(memory),
    };
    const isEmpty = !request.tasks && request.resources.length === 0 && !request.memory;
    setIsIncomplete(isEmpty);
    if (isEmpty || !(await confirmMemory(memory))) return;
    start.mutate(request);
  };
  return (
    <>
      {failures.map((failure) => (
        <Notice key={failure.code} tone="warning">
          {importFailureText(failure)}
        </Notice>
      ))}
      {(hasNewTasks || preview.importedTaskCount > 0) && (
        <SettingsGroup title={t('dataImport.tasks')}>
          <TaskRows preview={preview} value={tasks} onChange={setTasks} />
        </SettingsGroup>
      )}
      {resourceKinds.map((kind) => {
        const list = resources.filter((resource) => resource.kind === kind);
        return (
          list.length > 0 && (
            <SettingsGroup key={kind} title={t(`dataImport.kind.${kind}`)}>
              <ResourceRows list={list} excluded={excluded} onChange={setExcluded} />
            </SettingsGroup>
          )
        );
      })}
      {memories.length > 0 && (
        <SettingsGroup title={t('dataImport.memory')}>
          <MemoryRows memories={memories} value={memory} onChange={setMemory} />
        </SettingsGroup>
      )}
      {isIncomplete && (
        <p role="alert" className="mb-3 text-danger">
          {t('dataImport.noneChosen')}
        </p>
      )}
      <Button kind="primary" isBusy={start.isPending} onClick={() => void submit()}>
        {t('dataImport.start')}
      </Button>
    </>
  );
}

function isEmptySelection(tasks: TaskSelection | undefined): boolean {
  return tasks === undefined || (tasks.mode === 'projects' && tasks.projectIds.length === 0);
}

/** Suggests to add what was not imported yet, because that loses nothing. */
function suggestMemory(memories: readonly ImportableMemory[]): MemoryChoice {
  const memory = memories.find(({ isDefault }) => isDefault) ?? memories[0];
  return { memory, action: memories.some((one) => one.alreadyImported) ? 'none' : 'add' };
}

function toMemoryRequest({ memory, action }: MemoryChoice): ImportRequest['memory'] {
  if (!memory || action === 'none') return undefined;
  const isReplaced = action === 'replace';
  return {
    workspaceId: memory.id,
    targetRevision: memory.target.revision,
    keepExisting: !isReplaced,
    backupConfirmed: isReplaced,
  };
}

async function confirmMemory({ memory, action }: MemoryChoice): Promise<boolean> {
  const files = memory?.target.existingFiles ?? [];
  if (action !== 'replace' || files.length === 0) return true;
  return confirm({
    title: t('dataImport.memory.confirm'),
    text: t('dataImport.memory.confirm.text', { files: joinNames(files) }),
    action: t('dataImport.memory.confirm.action'),
    isDangerous: true,
  });
}
