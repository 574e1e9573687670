import {
  type ConnectorMarketEntry,
  contributionRegistry,
} from '#renderer/platform/workbench/contributions.ts';

/** Returns the application's own connectors that match every word of a search. */
export function useConnectorPages(keyword = ''): (ConnectorMarketEntry & { id: string })[] {
  const words = keyword.toLowerCase().split(/\s+/).filter(Boolean);
  return contributionRegistry.list('connectorPages').flatMap(({ id, useMarketEntry }) => {
    const entry = useMarketEntry?.();
    if (!entry) return [];
    const text = Object.values(entry).join('\n').toLowerCase();
    return words.every((word) => text.includes(word)) ? [{ id, ...entry }] : [];
  });
}
