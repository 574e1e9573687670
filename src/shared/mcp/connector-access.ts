import type { ConnectorAccessSource } from '../profile/schema/connectors.ts';

/** The access that an account has without a policy from the server. */
export type LegacyAccessMode = 'unrestricted' | 'torvane_restricted' | 'restricted';

/** The recommended connectors that the vendor's staff may use. */
const TORVANE_ALLOWED_RECOMMENDED_CONNECTOR_IDS: ReadonlySet<string> = new Set(['kpw']);

/** Decides by the account alone whether it may use a connector. */
export function decideLegacyConnectorAccess(
  mode: LegacyAccessMode,
  { source, id }: { source: ConnectorAccessSource; id?: string },
): boolean {
  if (mode === 'unrestricted') return true;
  if (source === 'recommended') {
    return id !== undefined && TORVANE_ALLOWED_RECOMMENDED_CONNECTOR_IDS.has(id);
  }
  if (source === 'plugin' || source === 'enterprise') return mode === 'torvane_restricted';
  return source === 'kpw' || source === 'custom' || source === 'internal';
}
