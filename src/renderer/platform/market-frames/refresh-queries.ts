import type { BridgeHost } from './bridge-host.ts';

/** Reloads the lists of skills that the workbench shows. */
export async function refreshSkillQueries({ rpc: { skills }, queryClient }: BridgeHost) {
  const queries = [skills.list, skills.listOrdinary, skills.listBuiltin, skills.listEnabled];
  await Promise.all(queries.map((query) => queryClient.invalidateQueries(query.queryFilter())));
}

export async function refreshPluginQueries({ rpc: { plugins }, queryClient }: BridgeHost) {
  const queries = [plugins.listInstalledUnified, plugins.listPluginSkills];
  await Promise.all(queries.map((query) => queryClient.invalidateQueries(query.queryFilter())));
}
