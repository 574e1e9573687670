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
  const { hostedId, ...listed } = target;
  const needsDescription = offer?.installed === false && hostedId === undefined;
  const description = useQuery({
    ...mcp.describeMarketProgram.queryOptions(listed),
    enabled: needsDescription,
    // The user may install it while the dialog is open.
    refetchOnWindowFocus: 'always',
    gcTime: 0,
  });
  const { config, digest: shownDigest, missing: program } = description.data ?? {};
  const installProgram = useMutation({
    ...mcp.installUv.mutationOptions(),
    meta: { showsFailure: true },
  });
  const install = useMutation({
    meta: { showsFailure: true },
    mutationFn: async (parameters: Record<string, string>) => {
      if (hostedId !== undefined) return mcp.installComposioConnector.mutate({ id: hostedId });
      if (program?.isInstallable) await installProgram.mutateAsync();
      await mcp.installMarketMcpServer.mutate({ ...listed, parameters, shownDigest });
    },
    onSuccess: () => refreshConnectorMarkets(queryClient, mcp),
  });
  return {
    config,
    program,
    installProgram,
    install,
    /** Set until the user can be told what they would install. */
    awaited: needsDescription && !description.data ? description : undefined,
  };
}
