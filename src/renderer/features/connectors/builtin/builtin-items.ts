import type { LabelKey } from '#shared/locale/page-texts.ts';
import { toBuiltinConnectorStatusItems } from '#shared/mcp/connector-bridge/status-items.ts';
import type { BuiltinConnectorState } from '#shared/mcp/recommended.ts';

/** What is known of a built-in connector at run time. */
export interface BuiltinRuntimeState {
  /** The user's choice. */
  enabled: boolean;
  /** Whether it works now. */
  ready: boolean;
  installed: boolean;
  isInstalling?: boolean;
  authState?: BuiltinConnectorState['authState'];
  capabilities?: BuiltinConnectorState['capabilities'];
  /** True if its state could not be read. */
  hasFailed?: boolean;
}

interface BuiltinDefinition {
  name: LabelKey;
  description: LabelKey;
  /** Replaces the description while the state cannot be read. */
  loadFailure?: LabelKey;
  category: string;
  /** Says when the user has to wait for it. By default that is while it installs. */
  isPending?: (state: BuiltinRuntimeState) => boolean;
  /** For tools: the field that tells whether the user has switched it on. */
  enabledField?: 'enabled' | 'installed';
  canUninstall?: boolean;
}

const builtinConnectors: Readonly<Record<string, BuiltinDefinition>> = {
  apple: {
    name: 'connector.builtin.apple',
    description: 'connector.builtin.apple.text',
    category: 'office',
  },
  ms365: {
    name: 'connector.builtin.ms365',
    description: 'connector.builtin.ms365.text',
    loadFailure: 'connector.builtin.ms365.failed',
    category: 'office',
  },
  google: {
    name: 'connector.builtin.google',
    description: 'connector.builtin.google.text',
    category: 'office',
  },
  browser: {
    name: 'connector.builtin.browser',
    description: 'connector.builtin.browser.text',
    category: 'tools',
  },
  kpw: {
    name: 'connector.builtin.kpw',
    description: 'connector.builtin.kpw.text',
    category: 'office',
    enabledField: 'enabled',
    canUninstall: true,
  },
  lark: {
    name: 'connector.builtin.lark',
    description: 'connector.builtin.lark.text',
    category: 'office',
    enabledField: 'installed',
    canUninstall: true,
  },
  wecom: {
    name: 'connector.builtin.wecom',
    description: 'connector.builtin.wecom.text',
    category: 'office',
    enabledField: 'installed',
    canUninstall: true,
  },
};

export interface BuiltinConnectorItem {
  id: string;
  name: string;
  description: string;
  iconUrl?: string;
  enabled: boolean;
  ready: boolean;
  visible: true;
  installed: boolean;
  isPending: boolean;
  category: string;
  connectionStatus: string;
  pendingLabel?: string;
  uiState: BuiltinRuntimeState;
  canUninstall?: boolean;
}

interface ItemSources {
  translate: (key: LabelKey) => string;
  state: BuiltinRuntimeState;
  /** The address of the product's own icon. */
  iconUrl?: string;
}

/** Returns the definition of a built-in connector, or a general one for an id that a newer server sends. */
export function getBuiltinDefinition(id: string): BuiltinDefinition {
  return Object.hasOwn(builtinConnectors, id)
    ? builtinConnectors[id]!
    : {
        name: 'connector.builtin.other',
        description: 'connector.builtin.other.text',
        category: 'tools',
      };
}

export function toBuiltinConnectorItem(
  id: string,
  { translate, state, iconUrl }: ItemSources,
): BuiltinConnectorItem {
  const definition = getBuiltinDefinition(id);
  const { loadFailure, isPending = ({ isInstalling }) => isInstalling === true } = definition;
  const { enabled, ready, installed, isInstalling, authState = 'none' } = state;
  const [status] = toBuiltinConnectorStatusItems([
    { serverName: id, source: 'builtin', transport: 'native', enabled, authState },
  ]);
  return {
    id,
    name: translate(definition.name),
    description: translate(state.hasFailed && loadFailure ? loadFailure : definition.description),
    iconUrl,
    enabled,
    ready,
    visible: true,
    installed,
    isPending: isPending(state),
    category: definition.category,
    connectionStatus: status?.status ?? 'needs-setup',
    ...(isInstalling && { pendingLabel: translate('connector.builtin.installing') }),
    uiState: state,
  };
}
