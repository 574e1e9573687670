import type { BuiltinConnectorState } from '../recommended.ts';
import type { LocalizedText } from './localized-text.ts';

export type BridgeAuthState = BuiltinConnectorState['authState'];
export type BridgeCapability = BuiltinConnectorState['capabilities'][number];

export interface BuiltinConnectorBridgeItem {
  serverName: string;
  displayName: LocalizedText;
  enabled: boolean;
  source: 'builtin';
  transport: 'native';
  authState: BridgeAuthState;
  capabilities?: BridgeCapability[];
}

/** The built-in groups that pages can manage, with their names. */
export const BUILTIN_CONNECTOR_BRIDGE_META: Readonly<
  Record<string, { displayName: Readonly<LocalizedText> }>
> = {
  apple: { displayName: { en: 'Apple apps', zh: 'Apple 应用' } },
  ms365: { displayName: { en: 'Microsoft 365', zh: 'Microsoft 365' } },
};

export function isBuiltinConnectorBridgeId(id: string): boolean {
  return Object.hasOwn(BUILTIN_CONNECTOR_BRIDGE_META, id);
}

export function mapBuiltinConnectorStatesToBridgeItems(
  states: readonly (Partial<Omit<BuiltinConnectorState, 'id'>> & { id: string })[],
): BuiltinConnectorBridgeItem[] {
  return states
    .filter(({ id }) => isBuiltinConnectorBridgeId(id))
    .map(({ id, enabled, authState, capabilities = [] }) => ({
      serverName: id,
      displayName: { ...BUILTIN_CONNECTOR_BRIDGE_META[id]!.displayName },
      enabled: enabled === true,
      source: 'builtin',
      transport: 'native',
      authState: authState ?? 'none',
      ...(capabilities.length > 0 && { capabilities: capabilities.map(copyCapability) }),
    }));
}

export function copyCapability({ id, displayName, enabled }: BridgeCapability): BridgeCapability {
  return { id, displayName: { ...displayName }, enabled: enabled === true };
}
