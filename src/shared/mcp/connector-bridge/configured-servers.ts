import { isRecord } from '#shared/json.ts';
import type { McpConfigGroups, ShownConfigEntry } from '../config-groups.ts';
import { connectorNameKey } from '../connector.ts';
import { serverConfigEditSchema } from '../server-config.ts';
import { type BridgeServerForm, toCustomMcpConfig } from './custom-config.ts';
import { inspectBridgeDisplayText } from './localized-text.ts';
import { inferTransport } from './market-items.ts';

/** A connector of the user as embedded pages get it. */
export interface ConfiguredBridgeItem {
  serverName: string;
  displayName: string;
  enabled: boolean;
  /** Who manages the connector. */
  source: string;
  transport: string;
  installSource?: string;
  iconUrl?: string;
}

export interface ServerFormErrors {
  valid: boolean;
  errors: { serverName: string; error: string }[];
}

const maxNameLength = 100;
const maxTextLength = { displayName: 200, description: 2000 };

/** Returns the connectors of all groups by name. */
export function flattenMcpConfigGroups(
  groups: Partial<McpConfigGroups>,
): Record<string, ShownConfigEntry> {
  return Object.assign({}, ...Object.values(groups)) as Record<string, ShownConfigEntry>;
}

/** Returns the connector that saving under the name would change. */
export function findConfiguredServer(
  servers: Readonly<Record<string, ShownConfigEntry>>,
  serverName: string,
): ShownConfigEntry | undefined {
  const key = connectorNameKey(serverName);
  return Object.entries(servers).find(([name]) => connectorNameKey(name) === key)?.[1];
}

export function mapMcpConfigToBridgeItems({
  mcpServers,
}: {
  mcpServers: Readonly<Record<string, ShownConfigEntry>>;
}): ConfiguredBridgeItem[] {
  return Object.entries(mcpServers).map(([serverName, entry]) => ({
    serverName,
    displayName: entry._displayName?.trim() || serverName,
    enabled: entry.enabled,
    source: entry._source ?? 'custom',
    transport: inferTransport({ ...entry }),
    ...(entry._installSource && { installSource: entry._installSource }),
    ...(entry._iconUrl && { iconUrl: entry._iconUrl }),
  }));
}

/** Checks the connectors that a page wants to save, and returns the first problem of each. */
export function validateCustomServers({ servers }: { servers: unknown }): ServerFormErrors {
  const entries = isRecord(servers) ? Object.entries(servers) : [];
  const errors = entries.flatMap(([serverName, form]) => {
    const error = findProblem(serverName, form);
    return error === undefined ? [] : [{ serverName, error }];
  });
  if (entries.length === 0) errors.push({ serverName: '', error: 'INVALID_PARAMS' });
  return { valid: errors.length === 0, errors };
}

function findProblem(serverName: string, form: unknown): string | undefined {
  if (serverName.trim() !== serverName || !serverName || serverName.length > maxNameLength) {
    return `serverName must be a non-empty string of at most ${maxNameLength} characters`;
  }
  if (!isRecord(form)) return 'config must be an object';
  for (const field of ['displayName', 'description'] as const) {
    if (form[field] === undefined) continue;
    const problem = inspectBridgeDisplayText(form[field], maxTextLength[field]);
    if (problem) return `${field} ${problem}`;
  }
  return findConnectionProblem(form);
}

function findConnectionProblem(form: BridgeServerForm): string | undefined {
  if (form.command === undefined && form.url === undefined) return 'command or url is required';
  if (form.command !== undefined && form.url !== undefined) {
    return 'command and url exclude each other';
  }
  const issue = serverConfigEditSchema.safeParse(toCustomMcpConfig(form)).error?.issues[0];
  return issue && `config is invalid: ${issue.message}`;
}
