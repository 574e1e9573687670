import * as z from 'zod';
import { storedServerConfigSchema } from './server-config.ts';

/** The stored form of one of an identity's connectors. */
export const connectorRecordSchema = z.object({
  schemaVersion: z.literal(1),
  connectorId: z.string().min(1),
  /** Unique within the identity, ignoring case. */
  name: z.string().min(1),
  displayName: z.string(),
  /** Says who added the connector; "custom" is the user. */
  source: z.string(),
  /** Identifies the connector at its source, for example "provider:" and a built-in connector's name. */
  sourceRef: z.string().optional(),
  /** Set for connectors that run as a command-line tool and have no MCP server of their own. */
  configBucket: z.literal('cliConnectors').optional(),
  enabled: z.boolean(),
  /** Grows with each change of `config`. */
  configRevision: z.int().min(1),
  config: storedServerConfigSchema,
  /** Marks an imported connector whose credentials the user must review first. */
  claimState: z.literal('requires_setup').optional(),
  /**
   * The digests of the variables and headers that the user has typed. Approvals do not show these. A value that somebody
   * changes later is shown again.
   */
  typedValues: z.array(z.string()).optional(),
});

export type ConnectorRecord = z.infer<typeof connectorRecordSchema>;

/** Returns the same text for all names that cannot stand side by side. */
export function connectorNameKey(name: string): string {
  return name.normalize('NFC').toLowerCase();
}

export type ConnectorStatus =
  | 'disabled'
  | 'pending'
  | 'connected'
  /** Connected, but it has repeatedly failed to answer in time. */
  | 'unhealthy'
  | 'failed'
  /** The server requires authentication. */
  | 'needs-auth'
  /** The user is signing in. */
  | 'discovering'
  | 'needs-setup';

/** Classifies why a connector has failed. */
export type ConnectorFailureCode =
  | 'authentication'
  | 'timeout'
  | 'dns'
  | 'connection_refused'
  | 'connection_reset'
  | 'tls'
  | 'process_not_found'
  | 'unknown';

export interface ConnectorFailure {
  /** An ISO timestamp. */
  occurredAt: string;
  code: ConnectorFailureCode;
  httpStatus?: number;
  /** The server's or the system's message, with secrets removed. */
  message: string;
}

/** The state of a connector as pages see it. It never holds a secret value. */
export interface ConnectorState {
  connectorId: string;
  name: string;
  displayName: string;
  status: ConnectorStatus;
  failure?: ConnectorFailure;
  tools: ConnectorToolState[];
  config: ShownServerConfig;
  /** Who added the connector; "custom" is the user. */
  source: string;
  enabled: boolean;
  description?: string;
  /** The Chinese texts of a connector that has them. `displayName` and `description` are the English ones. */
  displayNameZh?: string;
  descriptionZh?: string;
  iconUrl?: string;
  /** Whether the user can sign in to the server in the browser. */
  canAuthenticate: boolean;
  hasAuthToken: boolean;
  /** True once repeated failures have stopped automatic sign-ins. */
  authLoopBlocked?: boolean;
  /** Whether the connector asks the user for values, such as a key. */
  hasParameters: boolean;
  /** Whether the user may edit the configuration. */
  configurable: boolean;
  /** Says how the connector is removed. Null for one that cannot be removed. */
  removalPath: RemovalPath;
  /** In epoch milliseconds. */
  lastUpdated: number;
}

export type RemovalPath = 'market' | 'custom' | null;

export interface ConnectorToolState {
  name: string;
  title?: string;
  description?: string;
  enabled: boolean;
}

export interface ShownServerConfig {
  type: 'stdio' | 'http' | 'sse';
  command?: string;
  /** The arguments themselves may hold passwords. */
  hasArguments?: boolean;
  /** Omitted when the URL holds credentials, a query or a fragment. */
  url?: string;
  timeout?: number;
  /** The application that the user has registered with the service for signing in. */
  oauthClientId?: string;
  /** The names of the connector's environment variables or headers. */
  secretNames: string[];
}

/** What the user has chosen for a connector that works with an account, such as Google. */
export const accountConnectorPreferenceSchema = z.object({
  /** Absent until the user or an upgrade has decided. */
  enabled: z.boolean().optional(),
  authState: z.enum(['connected', 'disconnected']).default('disconnected'),
  /** The parts of the connector that are on. A missing one is off. */
  subConnectors: z.record(z.string(), z.boolean()).default({}),
  /** Microsoft 365 only: whether the account belongs to an organisation. */
  organizationMode: z.boolean().default(false),
});

export type AccountConnectorPreference = z.infer<typeof accountConnectorPreferenceSchema>;

/** An identity's connector preferences, which are stored apart from the configurations. */
export const connectorPreferencesSchema = z.object({
  /** The tools that are switched off, by connector id. */
  connectorDisabledTools: z.record(z.string(), z.array(z.string())).default({}),
  /** The enabled plugin connectors, each as the plugin's folder, a colon and the connector's id. */
  pluginConnectorEnabledList: z.array(z.string()).default([]),
  computerUseEnabled: z.boolean().optional(),
  /** Whether the user has installed the computer-use runtime on Windows. */
  computerUseInstalled: z.boolean().optional(),
  /** Whether agents may use the user's browser through its extension. */
  browserRelayEnabled: z.boolean().optional(),
  googleConnector: accountConnectorPreferenceSchema.optional(),
  microsoft365Connector: accountConnectorPreferenceSchema.optional(),
  /** What the user has chosen for the agent of HarmonyOS's browser: whether it is authorised and enabled. */
  browserAgent: z.record(z.string(), z.unknown()).optional(),
  /** Whether agents may use macOS's own applications. */
  appleCalendarEnabled: z.boolean().optional(),
  appleContactsEnabled: z.boolean().optional(),
  appleMailEnabled: z.boolean().optional(),
  appleNotesEnabled: z.boolean().optional(),
  appleRemindersEnabled: z.boolean().optional(),
  /** Whether the workspace command-line tool is switched on. */
  kpwEnabled: z.boolean().optional(),
  /** Whether the workspace command-line tool may use the user's local profile. */
  kpwProfileAuth: z.object({ version: z.literal(2), allowed: z.boolean() }).optional(),
});

export type ConnectorPreferences = z.infer<typeof connectorPreferencesSchema>;
