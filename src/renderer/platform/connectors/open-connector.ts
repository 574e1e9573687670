import { atom, getDefaultStore } from 'jotai';
import type { ConnectorOpenIntent } from '#shared/mcp/connector-bridge/open-intent.ts';
import { mainNavigation } from '../workbench/main-navigation.ts';

/**
 * The connector to which the connectors page should start the sign-in. It is not part of the address, because any
 * program can open a link to that page.
 */
export const requestedSignInAtom = atom<string | undefined>(undefined);

/** Shows a connector on the connectors page, and starts its sign-in if that is wanted. */
export function openConnector(intent: ConnectorOpenIntent): void {
  if ('connectorDetailId' in intent) {
    const { connectorDetailId: detail } = intent;
    mainNavigation.navigate({ type: 'connectors', tab: 'installed', detail });
    return;
  }
  if (intent.triggerAuth) getDefaultStore().set(requestedSignInAtom, intent.mcpServerName);
  mainNavigation.navigate({ type: 'connectors', tab: 'installed' });
}
