import * as z from 'zod';
import { storedServerConfigSchema } from './server-config.ts';

/** A server that an identity has, as it is stored. */
export const connectorRecordSchema = z.object({
  schemaVersion: z.literal(1),
  connectorId: z.string().min(1),
  /** Unique within the identity, whatever the case. */
  name: z.string().min(1),
  displayName: z.string(),
  /** Who put it there: "custom" for the user. */
  source: z.string(),
  /** What it stands for there, such as "provider:" and the name of a connector of our own. */
  sourceRef: z.string().optional(),
  /** Set for connectors that run as a command-line tool and have no MCP server of their own. */
  configBucket: z.literal('cliConnectors').optional(),
  enabled: z.boolean(),
  /** Grows with each change of `config`. */
  configRevision: z.int().min(1),
  config: storedServerConfigSchema,
  /** It came from older data, and the user has to look at its credentials first. */
  claimState: z.literal('requires_setup').optional(),
});

export type ConnectorRecord = z.infer<typeof connectorRecordSchema>;

export type ConnectorStatus =
  | 'disabled'
  | 'pending'
  | 'connected'
  | 'failed'
  /** The server wants to know who asks. */
  | 'needs-auth'
  | 'needs-setup';

/** Why a connector does not work, as far as it can be told. */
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
  /** ISO time. */
  occurredAt: string;
  code: ConnectorFailureCode;
  httpStatus?: number;
  /** In the words of the server or the system. */
  message: string;
}

/** What a page learns of a connector: never a value that may be a secret. */
export interface ConnectorState {
  connectorId: string;
  name: string;
  displayName: string;
  status: ConnectorStatus;
  failure?: ConnectorFailure;
  tools: ConnectorToolState[];
  config: ShownServerConfig;
}

export interface ConnectorToolState {
  name: string;
  title?: string;
  description?: string;
  enabled: boolean;
}

export interface ShownServerConfig {
  type: 'stdio' | 'http' | 'sse';
  command?: string;
  /** Missing when it holds more than the way to the server. */
  url?: string;
  timeout?: number;
  /** The names of its variables or headers. */
  secretNames: string[];
}

/** What an identity has set for its connectors, apart from their configuration. */
export const connectorPreferencesSchema = z.object({
  /** The tools that are switched off, by connector id. */
  connectorDisabledTools: z.record(z.string(), z.array(z.string())).default({}),
});

export type ConnectorPreferences = z.infer<typeof connectorPreferencesSchema>;
