import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { Button } from '#renderer/platform/design/button.tsx';
import { ErrorState } from '#renderer/platform/design/states.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { SettingsGroup, SettingsRow } from '#renderer/platform/workbench/settings-row.tsx';

const pollIntervalMs = 2000;

/** Says whether the agent's Python and Node.js are ready, on the systems where the application supplies them. */
export default function HostRuntimesSection() {
  const { sandbox } = useRpc();
  const queryClient = useQueryClient();
  const { data: status, error } = useQuery({
    ...sandbox.getHostRuntimeStatus.queryOptions(),
    refetchInterval: ({ state }) => (state.data?.phase === 'preparing' ? pollIntervalMs : false),
  });
  const retry = useMutation({
    ...sandbox.retryHostRuntimes.mutationOptions(),
    onSettled: () => queryClient.invalidateQueries(sandbox.getHostRuntimeStatus.queryFilter()),
  });

  if (error) return <ErrorState error={error} />;
  if (!status || status.phase === 'unsupported' || status.phase === 'idle') return null;
  const phase = retry.isPending ? 'preparing' : status.phase;
  return (
    <SettingsGroup>
      <SettingsRow title={t('hostRuntimes.title')} text={t(`hostRuntimes.${phase}`)}>
        {phase === 'failed' && status.canRetry && (
          <Button onClick={() => retry.mutate()}>{t('hostRuntimes.retry')}</Button>
        )}
      </SettingsRow>
    </SettingsGroup>
  );
}
