import {
  type ConnectorAccessPolicySnapshot,
  decideConnectorAccess,
} from '#main/lib/mcp/access/access-policy.ts';
import type { ComputerUseConnector } from '#main/lib/mcp/computer-use/connector.ts';
import type { AccountConnectorStatus } from '#shared/app-connectors/account-connector-status.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { AppleConnectorControl } from '../connectors/apple-capability.ts';
import type { BrowserConnectorControl } from '../connectors/browser-capability.ts';
import { getComputerUseConnectorData } from '../connectors/computer-use-capability.ts';
import { builtinConnectorStatus } from '../connectors/connector-status.ts';

/** A connector that comes with the application, as the market lists it. */
export interface NativeSourceItem {
  sourceKind: 'native';
  key: string;
  id: string;
  name: string;
  displayName: string;
  type: 'builtin';
  installed: boolean;
  enabled: boolean;
  status: string;
  category: string;
  agentCanEnable?: boolean;
  error?: string;
}

export interface NativeItemsDeps {
  apple: () => Promise<Pick<AppleConnectorControl, 'getAppleConnectorsStatus'>>;
  microsoft: () => { getStatus: () => AccountConnectorStatus };
  browser: () => Promise<Pick<BrowserConnectorControl, 'getExtensionRelayStatus'>>;
  computerUse: () => Pick<ComputerUseConnector, 'getComputerUseConnectorStatus'>;
  accessPolicy: () => ConnectorAccessPolicySnapshot;
  log: CategoryLogger;
}

type State = Pick<
  NativeSourceItem,
  'installed' | 'enabled' | 'status' | 'agentCanEnable' | 'error'
>;

/** Lists the connectors that come with the application and that the account may see, in their order in the market. */
export async function getAgentMarketNativeSourceItems(
  deps: NativeItemsDeps,
): Promise<NativeSourceItem[]> {
  const apple = await readAppleItem(deps);
  const [browser, computerUse] = await Promise.all([
    getBrowserMarketSourceItem(deps),
    readComputerUseItem(deps),
  ]);
  const microsoft = readAccountItem(
    { id: 'ms365', name: 'Microsoft 365' },
    () => deps.microsoft().getStatus(),
    deps.log,
  );
  const policy = deps.accessPolicy();
  return [apple, microsoft, browser, computerUse]
    .filter((item) => item !== undefined)
    .filter(({ id }) => decideConnectorAccess(policy, { source: 'recommended', id }, 'discover'));
}

async function readAppleItem({
  apple,
  log,
}: NativeItemsDeps): Promise<NativeSourceItem | undefined> {
  try {
    const { isMacOS, connectors } = await (await apple()).getAppleConnectorsStatus();
    if (!isMacOS) return undefined;
    const enabled = connectors.some((connector) => connector.enabled);
    const status = builtinConnectorStatus(enabled);
    return createItem('apple', 'Apple', { installed: enabled, enabled, status });
  } catch (error) {
    log.warn('Failed to read the Apple connectors', { error: errorMessage(error) });
    return undefined;
  }
}

/** Describes a connector that works with the user's account at a service. */
export function readAccountItem(
  { id, name }: { id: string; name: string },
  getStatus: () => AccountConnectorStatus,
  log: CategoryLogger,
): NativeSourceItem {
  try {
    const { enabled: isOn, authState, subConnectors } = getStatus();
    const enabled = isOn && subConnectors.some((part) => part.enabled);
    const status = builtinConnectorStatus(enabled, authState);
    return createItem(id, name, { installed: isOn && authState === 'connected', enabled, status });
  } catch (error) {
    log.warn('Failed to read an account connector', { id, error: errorMessage(error) });
    return createItem(id, name, { installed: false, enabled: false, status: 'unavailable' });
  }
}

async function getBrowserMarketSourceItem({
  browser,
  log,
}: NativeItemsDeps): Promise<NativeSourceItem> {
  const create = (state: State) => createItem('browser', 'Browser', state);
  try {
    const status = await (await browser()).getExtensionRelayStatus();
    const { installed, enabled, mode, v2ExtensionConnected } = status;
    const isConnected = mode === 'agent' || v2ExtensionConnected;
    const word = enabled && !isConnected ? 'pending' : builtinConnectorStatus(enabled);
    return create({ installed, enabled, status: word });
  } catch (error) {
    log.warn('Failed to read the browser connector', { error: errorMessage(error) });
    return create({ installed: false, enabled: false, status: 'unavailable' });
  }
}

async function readComputerUseItem({
  computerUse,
  log,
}: NativeItemsDeps): Promise<NativeSourceItem> {
  const create = (state: State) =>
    createItem('computer-use', 'Computer Use', { ...state, agentCanEnable: false });
  try {
    const { installed, enabled, status } = getComputerUseConnectorData(
      await computerUse().getComputerUseConnectorStatus(),
    );
    return create({ installed, enabled, status });
  } catch (error) {
    log.warn('Failed to read the Computer Use connector', { error: errorMessage(error) });
    return create({ installed: false, enabled: false, status: 'unknown' });
  }
}

function createItem(id: string, name: string, state: State): NativeSourceItem {
  const { installed, enabled, status, ...more } = state;
  return {
    sourceKind: 'native',
    key: `nuvikwork.settings.connector.builtin.${id.replace('-', '_')}`,
    id,
    name,
    displayName: name,
    type: 'builtin',
    installed,
    enabled,
    status,
    category: 'featured',
    ...more,
  };
}
