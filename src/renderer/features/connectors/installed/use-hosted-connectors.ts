import { useQuery } from '@tanstack/react-query';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { useLocalized } from '#renderer/platform/market/localized.ts';

/** Returns the user's applications of the hosted provider that match the search, with their names as shown. */
export function useHostedConnectors(query: string) {
  const { mcp } = useRpc();
  const localized = useLocalized();
  const { data = [] } = useQuery(mcp.listComposioConnectors.queryOptions());
  return data
    .filter(({ installed }) => installed)
    .map((view) => ({ ...view, name: localized(view.displayName, view.displayNameCn) }))
    .filter(({ name }) => name.toLowerCase().includes(query));
}
