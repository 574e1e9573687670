import type { QueryClient } from '@tanstack/react-query';
import { createPageLogger } from '../logging/page-logger.ts';
import type { RpcApi } from '../rpc/rpc-api.ts';
import type { InstallTrace } from './install-trace.ts';
import { type RefreshResult, type RefreshStep, runListRefresh } from './list-refresh.ts';

const log = createPageLogger('Market');

interface Cache {
  queryClient: QueryClient;
  rpc: RpcApi;
}

/** Loads the lists that a plugin's installation, update or removal changes. Logs `warning` for each that fails. */
export async function invalidateMarketQueries(
  { queryClient, rpc: { marketplace, plugins } }: Cache,
  trace?: InstallTrace,
  warning = 'Plugin installed but state refresh failed',
): Promise<RefreshResult> {
  const refresh = (name: string, queryKey: readonly unknown[] | undefined): RefreshStep => ({
    name,
    run: () => queryClient.invalidateQueries({ queryKey }, { throwOnError: true }),
  });
  const installed = plugins.listInstalledUnified;
  const result = await runListRefresh(
    [
      refresh(
        'marketplace.enterpriseBootstrap',
        marketplace.enterpriseBootstrap.queryKey({ contentType: 'plugins' }),
      ),
      refresh(
        'marketplace.listEnterpriseMarkets',
        marketplace.listEnterpriseMarkets.queryFilter().queryKey,
      ),
      refresh('plugins.listInstalledUnified', installed.queryFilter().queryKey),
      refresh('plugins.listMarketPaginated', plugins.listMarketPaginated.queryFilter().queryKey),
      refresh('plugins.listPluginSkills', plugins.listPluginSkills.queryFilter().queryKey),
      refresh('plugins.listPluginCommands', plugins.listPluginCommands.queryFilter().queryKey),
      refresh('plugins.getMarketPluginCard', plugins.getMarketPluginCard.queryFilter().queryKey),
    ],
    {
      name: 'plugins.listInstalledUnified',
      run: () => queryClient.fetchQuery({ ...installed.queryOptions(), staleTime: 0 }),
    },
    trace,
  );
  for (const failure of result.failures) {
    log.warn(warning, failure);
  }
  return result;
}

/** Loads everything that an organisation's market has shown, for example after its sign-in was renewed. */
export async function resetEnterpriseMarketQueries({ queryClient, rpc }: Cache): Promise<void> {
  const { marketplace } = rpc;
  const queries = [
    marketplace.capabilitySettings,
    marketplace.enterpriseBootstrap,
    marketplace.listEnterpriseMarkets,
    marketplace.listEnterpriseCategories,
    marketplace.getEnterpriseSkillDetail,
    marketplace.getEnterprisePluginDetail,
    marketplace.getEnterprisePluginFileContent,
    marketplace.getEnterprisePluginSkillDetail,
    marketplace.listEnterpriseSkillSubmissions,
    marketplace.getEnterpriseSkillSubmission,
    marketplace.listEnterpriseSubmissions,
    marketplace.getEnterpriseSubmission,
  ];
  await Promise.all(queries.map((query) => queryClient.resetQueries(query.queryFilter())));
}
