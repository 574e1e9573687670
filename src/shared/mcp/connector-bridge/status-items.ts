import { type McpServerStatus, mcpServerStatuses } from '../status-snapshot.ts';
import {
  type BridgeAuthState,
  type BridgeCapability,
  type BuiltinConnectorBridgeItem,
  copyCapability,
} from './builtin-connectors.ts';

export const BRIDGE_STATUS_VALUES: readonly string[] = mcpServerStatuses;

/** The state of a connector as embedded pages get it. */
export interface BridgeStatusItem {
  serverName: string;
  status: McpServerStatus;
  tools?: string[];
  error?: string;
  isBuiltin: boolean;
  hasAuthToken?: boolean;
  authLoopBlocked?: boolean;
  /** In epoch milliseconds; 0 if unknown. */
  lastUpdated: number;
}

export interface BuiltinStatusItem extends BridgeStatusItem {
  authState: BridgeAuthState;
  enabled: boolean;
  capabilities?: BridgeCapability[];
}

export interface BridgeAccessPolicy {
  mode: string;
  restricted: boolean;
  blockedSources: string[];
  blockedIds: string[];
  fallbackMode?: string;
}

export interface BridgeCliStatusItem {
  serverName: string;
  status: string;
  command: string;
  error?: string;
  platformKey?: string;
  skillCount?: number;
}

/** A state as another version of the application may send it. */
type LooseState = Readonly<Record<string, unknown>>;

/** Converts connector states. An empty list of names, like none, selects all of them. */
export function toBridgeStatusItems(
  states: readonly object[],
  serverNames: readonly string[] = [],
): BridgeStatusItem[] {
  return states.flatMap((state) => {
    const { name, status, tools, error, isBuiltin, ...rest } = state as LooseState;
    if (!isText(name) || (serverNames.length > 0 && !serverNames.includes(name))) return [];
    return [
      {
        serverName: name,
        status: isBridgeStatus(status) ? status : 'failed',
        ...(Array.isArray(tools) && { tools: [...(tools as string[])] }),
        ...(isText(error) && { error }),
        isBuiltin: isBuiltin === true,
        ...pickFlag('hasAuthToken', rest.hasAuthToken),
        ...pickFlag('authLoopBlocked', rest.authLoopBlocked),
        lastUpdated: typeof rest.lastUpdated === 'number' ? rest.lastUpdated : 0,
      },
    ];
  });
}

/** Converts the built-in groups among the items. */
export function toBuiltinConnectorStatusItems(
  items: readonly (Pick<BuiltinConnectorBridgeItem, 'serverName'> &
    Partial<Omit<BuiltinConnectorBridgeItem, 'source' | 'transport'>> & {
      source?: string;
      transport?: string;
    })[],
  now = Date.now(),
): BuiltinStatusItem[] {
  return items
    .filter(({ source, transport }) => source === 'builtin' && transport === 'native')
    .map(({ serverName, authState = 'none', enabled = false, capabilities }) => ({
      serverName,
      status: toBuiltinStatus(authState, enabled),
      isBuiltin: true,
      hasAuthToken: authState === 'authenticated',
      authState,
      enabled,
      ...(capabilities && { capabilities: capabilities.map(copyCapability) }),
      lastUpdated: now,
    }));
}

export function toBridgeAccessPolicy(policy: {
  mode?: string;
  restricted?: boolean;
  blockedSources?: readonly string[];
  blockedIds?: readonly string[];
  fallbackMode?: string;
}): BridgeAccessPolicy {
  const {
    mode = 'unknown',
    restricted,
    blockedSources = [],
    blockedIds = [],
    fallbackMode,
  } = policy;
  return {
    mode,
    restricted: restricted === true,
    blockedSources: [...blockedSources],
    blockedIds: [...blockedIds],
    ...(fallbackMode !== undefined && { fallbackMode }),
  };
}

export function toBridgeCliStatusItems(items: readonly object[]): BridgeCliStatusItem[] {
  return items.flatMap((item) => {
    const { serverName, status, command, error, platformKey, skillCount } = item as LooseState;
    if (!isText(serverName)) return [];
    return [
      {
        serverName,
        status: isText(status) ? status : 'not-configured',
        command: isText(command) ? command : '',
        ...(isText(error) && { error }),
        ...(isText(platformKey) && { platformKey }),
        ...(typeof skillCount === 'number' && { skillCount }),
      },
    ];
  });
}

function toBuiltinStatus(authState: BridgeAuthState, enabled: boolean): McpServerStatus {
  if (authState === 'authenticated') return 'connected';
  if (authState === 'unauthenticated' || authState === 'expired') return 'needs-auth';
  return enabled ? 'connected' : 'needs-setup';
}

function isBridgeStatus(status: unknown): status is McpServerStatus {
  return typeof status === 'string' && BRIDGE_STATUS_VALUES.includes(status);
}

function isText(value: unknown): value is string {
  return typeof value === 'string' && value !== '';
}

function pickFlag<Name extends string>(name: Name, value: unknown): { [Key in Name]?: boolean } {
  return typeof value === 'boolean' ? ({ [name]: value } as { [Key in Name]?: boolean }) : {};
}
