import { useMutation, useQueryClient, useSuspenseQuery } from '@tanstack/react-query';
import { Bug } from 'lucide-react';
import { useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { confirm } from '#renderer/platform/design/confirm.tsx';
import { List, ListRow } from '#renderer/platform/design/list.tsx';
import { EmptyState } from '#renderer/platform/design/states.tsx';
import { Switch } from '#renderer/platform/design/switch.tsx';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { formatDuration, formatMoment } from '#renderer/platform/locale/format.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { SettingsGroup, SettingsRow } from '#renderer/platform/workbench/settings-row.tsx';
import type { DebugRunManifest } from '#shared/chat-session/agent-loop-debug.ts';
import { RecordingDialog } from './recording-dialog.tsx';

const refreshIntervalMs = 2000;

/** Lets the user record the agent's turns and export one for support. */
export default function RecordingsPage() {
  const { agentLoopDebug } = useRpc();
  const queryClient = useQueryClient();
  const statusQuery = agentLoopDebug.getStatus.queryOptions();
  const { available, enabled } = useSuspenseQuery(statusQuery).data;
  const runs = useSuspenseQuery({
    ...agentLoopDebug.listRuns.queryOptions(),
    refetchOnMount: 'always',
    refetchInterval: enabled && refreshIntervalMs,
  });
  const change = useMutation({
    ...agentLoopDebug.setEnabled.mutationOptions(),
    onSuccess: (status) => void queryClient.setQueryData(statusQuery.queryKey, status),
  });
  const clear = useMutation({
    ...agentLoopDebug.clearRuns.mutationOptions(),
    meta: { showsFailure: true },
    onSuccess: () => void runs.refetch(),
    onError: (error) => showErrorToast(error, { DEBUG_RUNS_BUSY: 'recordings.busy' }),
  });
  const askAndClear = async (): Promise<void> => {
    const question = { title: t('recordings.clear.title'), action: t('recordings.clear') };
    if (await confirm(question)) clear.mutate();
  };
  return (
    <>
      <SettingsGroup>
        <SettingsRow title={t('recordings.record')} text={t('recordings.record.text')}>
          <Switch
            label={t('recordings.record')}
            isOn={enabled}
            isDisabled={!available}
            onChange={(isOn) => change.mutate({ enabled: isOn })}
          />
        </SettingsRow>
      </SettingsGroup>
      {runs.data.length === 0 ? (
        <EmptyState icon={Bug} title={t('recordings.none')} text={t('recordings.none.text')} />
      ) : (
        <>
          <List label={t('recordings.list')}>
            {runs.data.map((run) => (
              <RecordingRow key={run.storageId} run={run} />
            ))}
          </List>
          <div>
            <Button isBusy={clear.isPending} onClick={() => void askAndClear()}>
              {t('recordings.clear')}
            </Button>
          </div>
        </>
      )}
    </>
  );
}

function RecordingRow({ run }: { run: DebugRunManifest }) {
  const { storageId, status, modelId, durationMs, eventCount } = run;
  const [isOpen, setIsOpen] = useState(false);
  const save = useMutation(useRpc().agentLoopDebug.exportRun.mutationOptions());
  const title = formatMoment(new Date(run.startedAt));
  const facts = [
    t(`recordings.status.${status}`),
    modelId,
    durationMs !== undefined && formatDuration(durationMs),
    t('recordings.events', { count: eventCount }),
    save.data?.cancelled === false && t('recordings.saved', { path: save.data.filePath }),
  ];
  return (
    <ListRow title={title} text={facts.filter(Boolean).join(' · ')} onOpen={() => setIsOpen(true)}>
      <Button
        aria-label={t('recordings.export.named', { name: title })}
        isBusy={save.isPending}
        onClick={() => save.mutate({ storageId })}
      >
        {t('recordings.export')}
      </Button>
      {isOpen && (
        <RecordingDialog storageId={storageId} title={title} onClose={() => setIsOpen(false)} />
      )}
    </ListRow>
  );
}
