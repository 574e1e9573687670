import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { refreshConnectorMarkets } from '#renderer/platform/connectors/refresh-markets.ts';
import { useRpc } from '#renderer/platform/identity/page-context.ts';

export interface InstallationTarget {
  serverId: string;
  marketResourceId?: string;
  marketSource?: 'enterprise';
  /** Set for an application of the hosted provider, which runs outside this computer. */
  hostedId?: string;
}

/** Installs a connector with the program that it needs, and returns what it would run before that. */
export function useInstallation(
  target: InstallationTarget,
  offer: { installed: boolean } | undefined,
) {
  const { mcp } = useRpc();
  const queryClient = useQueryClient();
  const { serverId, marketSource, hostedId } = target;
  const { config, missing: program } =
    useQuery({
      ...mcp.describeMarketProgram.queryOptions({ serverId, marketSource }),
      enabled: offer?.installed === false && hostedId === undefined,
      // The user may install it while the dialog is open.
      refetchOnWindowFocus: 'always',
      gcTime: 0,
    }).data ?? {};
  const installProgram = useMutation({
    ...mcp.installUv.mutationOptions(),
    meta: { showsFailure: true },
  });
  const install = useMutation({
    meta: { showsFailure: true },
    mutationFn: async (parameters: Record<string, string>) => {
      if (hostedId !== undefined) return mcp.installComposioConnector.mutate({ id: hostedId });
      if (program?.isInstallable) await installProgram.mutateAsync();
      await mcp.installMarketMcpServer.mutate({ ...target, parameters });
    },
    onSuccess: () => refreshConnectorMarkets(queryClient, mcp),
  });
  return { config, program, installProgram, install };
}
