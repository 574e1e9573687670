import { toTrimmedText } from '#shared/json.ts';
import { isBuiltinConnectorBridgeId } from './builtin-connectors.ts';

/** Names the settings to open. With `triggerAuth`, the sign-in starts at once. */
export type ConnectorOpenIntent = { triggerAuth: boolean } & (
  | { connectorDetailId: string }
  | { mcpServerName: string }
);

export type ConnectorOpenResult =
  | { ok: true; intent: ConnectorOpenIntent }
  | { ok: false; error: 'CONNECTOR_NOT_FOUND' | 'INVALID_PARAMS' };

/** Checks a page's request to open a connector's settings. A built-in connector takes precedence. */
export function resolveConnectorOpenIntent(
  params: Readonly<Record<string, unknown>>,
): ConnectorOpenResult {
  const triggerAuth = params.triggerAuth === true;
  const connectorDetailId = toTrimmedText(params.connectorId);
  if (connectorDetailId) {
    return isBuiltinConnectorBridgeId(connectorDetailId)
      ? { ok: true, intent: { connectorDetailId, triggerAuth } }
      : { ok: false, error: 'CONNECTOR_NOT_FOUND' };
  }
  const mcpServerName = toTrimmedText(params.serverName);
  return mcpServerName
    ? { ok: true, intent: { mcpServerName, triggerAuth } }
    : { ok: false, error: 'INVALID_PARAMS' };
}
