import * as z from 'zod/mini';

/** The connector's name, which is also its id. */
export const browserConnectorName = 'builtin_browser';
/** The connector in the recommended connectors' lifecycle records. */
export const browserConnectorLifecycleId = 'browser';

/** Follows from the key in the extension's manifest, so that it is the same on every computer. */
export const browserExtensionId = 'foenlphemffaaomememfhbkkmlcfgchb';
/** Under this name the browser finds the program that connects the extension to the application. */
export const nativeHostName = 'com.nuvikwork.browser_relay';
/** The extension tries this port if the browser does not start the native host. */
export const DEFAULT_RELAY_PORT = 17_373;

/** What a connected extension can do. */
export const clientCapabilities = {
  /** It offers tools. */
  TOOLS: 'mcp-tools',
  /** It lists tabs, reads one for a message, and opens one in a task. */
  BROWSER_TAB_HANDOFF: 'browser-tab-handoff',
  /** It checks by itself that a selected page still belongs to the expected site. */
  SELECTED_PAGE_READ: 'selected-page-read',
} as const;

/** What the relay can do. It tells each extension. */
export const relayCapabilities = {
  V2_CONNECTION_STATUS: 'v2-connection-status',
  MULTI_BROWSER_CLIENTS: 'multi-browser-clients',
  ACTIVE_BROWSER_CLIENT: 'active-browser-client',
  BROWSER_CLIENT_DISPLAY_NAME: 'browser-client-display-name',
  APP_INFO_NAME: 'app-info-name',
  BROWSER_TAB_HANDOFF: 'browser-tab-handoff',
  TOOL_PROGRESS: 'tool-progress',
} as const;

export const browserTypes = ['chrome', 'edge', 'chromium', 'other'] as const;

const browserClientSummarySchema = z.object({
  id: z.string(),
  displayName: z.string(),
  browserType: z.enum(browserTypes),
  extensionVersion: z.nullable(z.string()),
  /** Names the installed copy that the extension runs from. */
  browserConnectorInstallSourceId: z.optional(z.string()),
  capabilities: z.array(z.string()),
  /** In epoch milliseconds. */
  connectedAt: z.number(),
  active: z.boolean(),
  transport: z.enum(['websocket', 'native']),
});

export const relayStatusSchema = z.object({
  running: z.boolean(),
  /** Whether agents may use the relay's tools. */
  enabled: z.boolean(),
  port: z.number(),
  /** The next three belong to an earlier protocol and stay empty. */
  extensionConnected: z.boolean(),
  connectedTargets: z.array(z.never()),
  cdpEndpoint: z.null(),
  v2ExtensionConnected: z.boolean(),
  activeBrowserClientId: z.nullable(z.string()),
  browserClients: z.array(browserClientSummarySchema),
  extensionInstallType: z.nullable(z.string()),
  extensionVersion: z.nullable(z.string()),
  extensionBrowserType: z.nullable(z.enum(browserTypes)),
  nativeMessagingTransportAvailable: z.boolean(),
});

export type BrowserClientSummary = z.infer<typeof browserClientSummarySchema>;
export type RelayStatus = z.infer<typeof relayStatusSchema>;

export const browserTabSchema = z.object({
  tabId: z.int(),
  title: z.string(),
  url: z.string(),
  active: z.boolean(),
  browserClientId: z.string(),
  browserDisplayName: z.string(),
  browserType: z.enum(browserTypes),
  status: z.optional(z.enum(['loading', 'complete'])),
  windowId: z.optional(z.int()),
  metadata: z.optional(z.record(z.string(), z.unknown())),
});

export type BrowserTab = z.infer<typeof browserTabSchema>;

/** The status of a relay that does not run. */
export function getDefaultRelayStatus(): RelayStatus {
  return {
    running: false,
    enabled: false,
    port: DEFAULT_RELAY_PORT,
    extensionConnected: false,
    connectedTargets: [],
    cdpEndpoint: null,
    extensionInstallType: null,
    extensionVersion: null,
    extensionBrowserType: null,
    v2ExtensionConnected: false,
    nativeMessagingTransportAvailable: false,
    activeBrowserClientId: null,
    browserClients: [],
  };
}

/** The relay's status, together with what the identity has chosen. */
export interface BrowserConnectorStatus extends RelayStatus {
  /** "agent" if the system's own browser agent takes the place of the extension. */
  mode: 'relay' | 'agent';
  installed: boolean;
  ready: boolean;
  /** Why the relay is not running, if its last start has failed. */
  startFailure?: string;
  /** Agent mode only: whether the user has agreed to it. */
  authorized?: boolean;
}
