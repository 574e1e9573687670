import { randomUUID } from 'node:crypto';
import {
  dedupeBySourcePriority,
  type LocatedPlugin,
} from '#main/lib/extensions/plugins/installed-plugins.ts';
import { readPluginMcpFile } from '#main/lib/extensions/plugins/package/connectors.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ConnectorRecord } from '#shared/mcp/connector.ts';
import type { StoredServerConfig } from '#shared/mcp/server-config.ts';
import type { PluginSource } from '#shared/plugins/plugin-records.ts';
import { type ConnectorDocument, findByName } from '../connectors/connector-document.ts';
import { digestTemplate, toPluginServerConfig } from './plugin-server-config.ts';

const recordPrefix = 'plugin:';
/** The sources whose connectors a plugin's connector of the same name replaces. */
const replaceableSources = ['custom', 'market'];

/** A connector of an enabled plugin. */
export interface DeclaredConnector {
  /** The plugin's folder, a colon and the connector's id. */
  key: string;
  connectorId: string;
  displayName: string;
  /** Says which one of several plugins with the same folder name it belongs to. */
  source: PluginSource;
  config: StoredServerConfig;
}

export function pluginConnectorKey(folderName: string, connectorId: string): string {
  return `${folderName}:${connectorId}`;
}

/** Returns the name under which the connector's record is stored and its client runs. */
export function pluginConnectorName(key: string): string {
  return recordPrefix + key;
}

export function isPluginConnector({ source, name }: ConnectorRecord): boolean {
  return source === 'plugin' && name.startsWith(recordPrefix);
}

/**
 * Lists the connectors of the enabled plugins that no other one of the same name hides. An invalid one is logged and left
 * out.
 */
export async function listDeclaredConnectors(
  plugins: readonly LocatedPlugin[],
  log: CategoryLogger,
): Promise<DeclaredConnector[]> {
  const declared = dedupeBySourcePriority(plugins)
    .filter(({ disabled }) => !disabled)
    .map(async ({ folderName, directory, source, connectors }) => {
      const servers = (await readPluginMcpFile(directory))?.mcpServers ?? {};
      return Object.entries(servers).flatMap(([connectorId, entry]): DeclaredConnector[] => {
        const key = pluginConnectorKey(folderName, connectorId);
        const displayName = connectors.find(({ id }) => id === connectorId)?.name ?? connectorId;
        try {
          const config = toPluginServerConfig(entry, { pluginDir: directory, displayName });
          return [{ key, connectorId, displayName, source, config }];
        } catch (error) {
          log.warn('Skipping an invalid plugin connector', { key, error: errorMessage(error) });
          return [];
        }
      });
    });
  return (await Promise.all(declared)).flat();
}

/**
 * Brings the document's plugin connectors in line with the enabled plugins and with what the user has switched on.
 * While a plugin's connector is on, it replaces the user's connector of the same name.
 */
export function applyDeclaredConnectors(
  document: ConnectorDocument,
  declared: readonly DeclaredConnector[],
): void {
  const byName = new Map(declared.map((item) => [pluginConnectorName(item.key), item]));
  // The user has neither switched on nor given any keys to the connector of another plugin of that name.
  forgetConnectors(document, (key) => {
    const name = pluginConnectorName(key);
    const [source, digest] = findByName(document, name)?.sourceRef?.split(':') ?? [];
    return digest !== undefined && source !== (byName.get(name)?.source ?? source);
  });
  const enabledKeys = new Set(document.preferences.pluginConnectorEnabledList);
  for (const record of document.connectors.filter(isPluginConnector)) {
    const item = byName.get(record.name);
    byName.delete(record.name);
    // The connector of a disabled plugin keeps the user's settings.
    record.enabled = item !== undefined && enabledKeys.has(item.key);
    if (item) updateRecord(record, item);
  }
  for (const item of byName.values()) {
    if (enabledKeys.has(item.key)) document.connectors.push(createRecord(item));
  }
  markReplaced(
    document,
    declared.filter(({ key }) => enabledKeys.has(key)),
  );
}

/** Removes the connectors of plugins, with the user's settings. Returns the keys that were switched on. */
export function forgetConnectors(
  document: ConnectorDocument,
  isGone: (key: string) => boolean,
): string[] {
  const { preferences } = document;
  const removed = preferences.pluginConnectorEnabledList.filter(isGone);
  preferences.pluginConnectorEnabledList = preferences.pluginConnectorEnabledList.filter(
    (key) => !isGone(key),
  );
  document.connectors = document.connectors.filter(
    (record) => !isPluginConnector(record) || !isGone(record.name.slice(recordPrefix.length)),
  );
  return removed;
}

/** Returns the connector in use whose place the plugin's one of this id takes, if there is one. */
export function findReplaced(
  document: Pick<ConnectorDocument, 'connectors'>,
  connectorId: string,
): ConnectorRecord | undefined {
  const record = findByName(document, connectorId);
  const isInUse = record?.enabled && record.config._managedByPlugin === undefined;
  const sources = [...replaceableSources, 'builtin_connector'];
  return isInUse && sources.includes(record.source) ? record : undefined;
}

/** Marks the user's connectors that the active ones replace, and unmarks all others. */
function markReplaced(document: ConnectorDocument, active: readonly DeclaredConnector[]): void {
  const activeKeys = new Set(active.map(({ key }) => key));
  for (const { config } of document.connectors) {
    const mark = config._managedByPlugin;
    if (mark !== undefined && !activeKeys.has(mark)) delete config._managedByPlugin;
  }
  for (const { key, connectorId } of active) {
    const record = findByName(document, connectorId);
    if (record && replaceableSources.includes(record.source)) {
      record.config._managedByPlugin ??= key;
    }
  }
}

function createRecord(item: DeclaredConnector): ConnectorRecord {
  const { key, displayName, config } = item;
  return {
    schemaVersion: 1,
    connectorId: randomUUID(),
    name: pluginConnectorName(key),
    displayName,
    source: 'plugin',
    sourceRef: toSourceRef(item),
    enabled: true,
    configRevision: 1,
    config,
  };
}

/** An update of the plugin replaces its configuration, unless the user has edited that. */
function updateRecord(record: ConnectorRecord, item: DeclaredConnector): void {
  const sourceRef = toSourceRef(item);
  if (record.sourceRef === sourceRef) return;
  // Earlier records have only the digest.
  if (record.sourceRef?.split(':').at(-1) === digestTemplate(record.config)) {
    const { _parameters } = record.config;
    record.config = { ...item.config, ...(_parameters && { _parameters }) };
    record.displayName = item.displayName;
  }
  record.sourceRef = sourceRef;
}

function toSourceRef({ source, config }: Pick<DeclaredConnector, 'source' | 'config'>): string {
  return `${source}:${digestTemplate(config)}`;
}
