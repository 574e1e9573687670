import { useConnectors } from '#renderer/platform/connectors/use-connectors.ts';
import { isInstalled, useCommandLineTools } from '../command-line/use-command-line-tools.ts';
import { countInstalledConnectors } from '../sub-tabs.ts';
import { matchesSearch } from './installed-tab.tsx';
import { useHostedConnectors } from './use-hosted-connectors.ts';

/** Returns the user's connectors, the command-line tools that match the search, and the number on the tab "Installed". */
export function useInstalledConnectors(query: string) {
  const { connectors: all, error } = useConnectors();
  const hosted = useHostedConnectors(query);
  const allTools = useCommandLineTools();
  const tools = allTools.filter(({ name, description = '', commands }) =>
    [name, description, ...commands].join('\n').toLowerCase().includes(query),
  );
  const installedTools = tools.filter(isInstalled);
  // A connector that is only a command-line tool is listed as one.
  const connectors = all?.filter(
    ({ name }) => !allTools.some(({ id }) => id === `connectors:${name}`),
  );
  const installedCount = countInstalledConnectors({
    installedCount: (connectors?.length ?? 0) + hosted.length + installedTools.length,
    hasSearch: query !== '',
    connectorItems: [],
    marketServers: [...hosted, ...installedTools],
    userServers: (connectors ?? []).filter((connector) => matchesSearch(connector, query)),
  });
  return { connectors, tools, error, installedCount };
}
