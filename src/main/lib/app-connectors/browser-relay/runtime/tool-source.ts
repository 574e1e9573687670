import { clientCapabilities, type RelayStatus } from '#shared/app-connectors/browser-relay.ts';

/** Stands for a relay that has no browser with tools. */
export const TOOL_SOURCE_UNAVAILABLE = 'unavailable';

/** Identifies where the tools come from. Once it changes, there may be other tools. */
export function getToolSourceSignature(status: RelayStatus): string {
  const { browserClients, activeBrowserClientId } = status;
  // While the browser in use is disconnected, the others tell which tools there are.
  const active = browserClients.find(({ id }) => id === activeBrowserClientId) ?? browserClients[0];
  const isAvailable =
    status.running &&
    status.enabled &&
    status.v2ExtensionConnected &&
    active?.capabilities.includes(clientCapabilities.TOOLS);
  if (!active || !isAvailable) return TOOL_SOURCE_UNAVAILABLE;
  const { browserType, extensionVersion, capabilities } = active;
  return [
    browserType || 'unknown',
    extensionVersion ?? 'unknown',
    capabilities.toSorted().join(','),
  ].join(':');
}

export function getToolSourceChangeReason(before: string, after: string): string {
  if (before === TOOL_SOURCE_UNAVAILABLE) return 'tool_source_available';
  return after === TOOL_SOURCE_UNAVAILABLE ? 'tool_source_lost' : 'tool_source_changed';
}
