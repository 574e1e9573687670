import { useMutation, useQueryClient } from '@tanstack/react-query';
import { confirm } from '#renderer/platform/design/confirm.tsx';
import { toast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { ConnectorState } from '#shared/mcp/connector.ts';
import { connectorFailureText } from '#renderer/platform/connectors/connector-texts.ts';
import { refreshConnectorMarkets } from '#renderer/platform/connectors/refresh-markets.ts';

const refusal = {
  meta: { showsFailure: true },
  onError: (error: Error) => toast.error(connectorFailureText(error)),
};

/** Returns the changes that a user can make to an installed connector. */
export function useConnectorActions({ name: serverName, displayName }: ConnectorState) {
  const { mcp } = useRpc();
  const queryClient = useQueryClient();
  const setEnabled = useMutation({ ...mcp.setServerEnabled.mutationOptions(), ...refusal });
  const reconnect = useMutation({ ...mcp.reconnectServer.mutationOptions(), ...refusal });
  const signIn = useMutation({ ...mcp.startMcpAdaptorAuth.mutationOptions(), ...refusal });
  const cancelSignIn = useMutation({ ...mcp.cancelMcpAuth.mutationOptions(), ...refusal });
  const signOut = useMutation({ ...mcp.clearMcpAuthToken.mutationOptions(), ...refusal });
  const remove = useMutation({
    ...mcp.removeServer.mutationOptions(),
    ...refusal,
    onSuccess: () => refreshConnectorMarkets(queryClient, mcp),
  });
  const askToRemove = async (): Promise<void> => {
    const isAgreed = await confirm({
      title: t('connectors.remove.title', { name: displayName }),
      text: t('connectors.remove.text'),
      action: t('connectors.remove'),
      isDangerous: true,
    });
    if (isAgreed) remove.mutate({ serverName });
  };
  return {
    setEnabled,
    reconnect: () => reconnect.mutate({ serverName }),
    signIn: () => signIn.mutate({ serverName, trigger: 'connectors' }),
    cancelSignIn: () => cancelSignIn.mutate({ serverName }),
    signOut: () => signOut.mutate({ serverName }),
    askToRemove: () => void askToRemove(),
  };
}
