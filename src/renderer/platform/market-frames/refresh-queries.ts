import type { QueryClient } from '@tanstack/react-query';
import type { RpcApi } from '../rpc/rpc-api.ts';

/** Reloads the lists of one kind that the workbench shows, after a web page has changed something. */
export async function refreshResources(
  queryClient: QueryClient,
  { skills, plugins }: Pick<RpcApi, 'skills' | 'plugins'>,
  kind: 'skills' | 'expertKits',
): Promise<void> {
  const queries =
    kind === 'skills'
      ? [skills.list, skills.listOrdinary, skills.listBuiltin, skills.listEnabled]
      : [plugins.listInstalledUnified, plugins.listPluginSkills];
  await Promise.all(queries.map((query) => queryClient.invalidateQueries(query.queryFilter())));
}
