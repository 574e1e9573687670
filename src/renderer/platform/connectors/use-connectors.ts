import { useState } from 'react';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { useLocalized } from '#renderer/platform/market/localized.ts';
import { useSubscription } from '#renderer/platform/rpc/use-subscription.ts';
import { computerUseConnectorId } from '#shared/mcp/computer-use.ts';
import type { ConnectorState } from '#shared/mcp/connector.ts';
import { contributionRegistry } from '../workbench/contributions.ts';

interface Connectors {
  /** Undefined until the main process has answered. */
  connectors?: readonly ConnectorState[];
  error?: unknown;
}

/**
 * Follows the user's connectors, with their names in the current language. Those that have a section of their own are
 * left out.
 */
export function useConnectors(): Connectors {
  const { mcp } = useRpc();
  const localized = useLocalized();
  const [state, setState] = useState<Connectors>({});
  useSubscription(mcp.servers, undefined, {
    onData: (all: readonly ConnectorState[]) =>
      setState({
        connectors: all.filter(
          ({ connectorId }) =>
            connectorId !== computerUseConnectorId && !hasOwnSection(connectorId),
        ),
      }),
    onError: (error) => setState({ error }),
  });
  const connectors = state.connectors?.map((connector) => ({
    ...connector,
    displayName: localized(connector.displayName, connector.displayNameZh),
    description: localized(connector.description, connector.descriptionZh),
  }));
  return { ...state, connectors };
}

/** Returns whether a feature shows the connector in a section that it contributes. */
export function hasOwnSection(connectorId: string): boolean {
  return contributionRegistry
    .list('connectorSections')
    .some(({ connectorIds }) => connectorIds.includes(connectorId));
}
