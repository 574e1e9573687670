import { useMutation, useQueryClient } from '@tanstack/react-query';
import { useState } from 'react';
import { toast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import type { ConnectorState } from '#shared/mcp/connector.ts';
import { connectorFailureText } from '#renderer/platform/connectors/connector-texts.ts';

type Diagnosed = Pick<ConnectorState, 'name' | 'displayName'>;

/**
 * Opens a new task whose message asks the agent to find out why a connector fails. In the virtual machine the agent
 * cannot see the connector's program, so the user is asked to turn the machine off first.
 */
export function useDiagnosis() {
  const { mcp, settings } = useRpc();
  const queryClient = useQueryClient();
  const [waiting, setWaiting] = useState<Diagnosed>();
  const begin = useMutation({
    meta: { showsFailure: true },
    mutationFn: async ({ name, displayName }: Diagnosed) => {
      const { logPath: file } = await mcp.getMcpServerLogPath.query({ serverName: name });
      const text = t('connectors.diagnose.message', { name: displayName, file });
      await commandRegistry.execute(RENDERER_COMMANDS.TASK_NEW, text);
    },
    onError: (error) => toast.error(connectorFailureText(error)),
  });
  const start = async (connector: Diagnosed): Promise<void> => {
    const usesVm = await queryClient.fetchQuery(settings.getVmBackend.queryOptions());
    if (usesVm) setWaiting(connector);
    else begin.mutate(connector);
  };
  const turnVmOff = useMutation({
    ...settings.saveVmBackend.mutationOptions(),
    onSuccess: () => queryClient.invalidateQueries(settings.getVmBackend.queryFilter()),
  });
  return {
    isAskingForVm: waiting !== undefined,
    start: (connector: Diagnosed) => void start(connector).catch(() => begin.mutate(connector)),
    answerVmQuestion: (isAgreed: boolean): void => {
      setWaiting(undefined);
      if (!isAgreed || !waiting) return;
      turnVmOff.mutate({ enabled: false }, { onSuccess: () => begin.mutate(waiting) });
    },
  };
}
