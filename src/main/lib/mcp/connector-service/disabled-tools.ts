import type { Tool } from '@modelcontextprotocol/client';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { ConnectorRecord } from '#shared/mcp/connector.ts';
import { type ConnectorDocument, requireRecord } from '../connectors/connector-document.ts';
import type { IdentityConnectorConfigStore } from '../connectors/connector-store.ts';
import type { McpClientPool } from '../servers/client-pool.ts';
import { ConnectorServiceError } from './service-error.ts';

interface Deps {
  store: Pick<IdentityConnectorConfigStore, 'mutateSync' | 'catalog'>;
  pool: Pick<McpClientPool, 'instances'>;
}

/** Stores which tools of each connector the user has switched off. */
export class DisabledConnectorTools {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns the names of the tools that are switched off, by connector. */
  getDisabledConnectorTools(scope: LocalIdentityScope): Map<string, readonly string[]> {
    const document = this.#deps.store.catalog(scope);
    return new Map(
      document.connectors.flatMap((record) => {
        const tools = this.#readDisabled(scope, document, record);
        return tools.length > 0 ? [[record.name, tools] as const] : [];
      }),
    );
  }

  setDisabledConnectorTools(
    scope: LocalIdentityScope,
    name: string,
    toolNames: readonly string[],
  ): { success: true } {
    this.#deps.store.mutateSync(scope, (document) => {
      const { connectorId } = requireRecord(document, name);
      const wereLost = areSwitchesLost(document);
      if (wereLost) this.#switchEverythingOff(scope, document);
      writeDisabled(document, connectorId, toolNames, wereLost);
    });
    return { success: true };
  }

  /** Throws if the connector has no such tool. A tool that is off can be switched on while its server is away. */
  setConnectorToolEnabled(
    scope: LocalIdentityScope,
    name: string,
    toolName: string,
    enabled: boolean,
  ): { success: true; enabled: boolean; disabledTools: string[] } {
    return this.#deps.store.mutateSync(scope, (document) => {
      const record = requireRecord(document, name);
      const wereLost = areSwitchesLost(document);
      if (wereLost) this.#switchEverythingOff(scope, document);
      const disabled = new Set(this.#readDisabled(scope, document, record));
      if (!disabled.has(toolName) && !this.#listTools(scope, record).includes(toolName)) {
        const message = `MCP tool not found: ${name}.${toolName}`;
        throw new ConnectorServiceError('MCP_TOOL_NOT_FOUND', message);
      }
      if (enabled) disabled.delete(toolName);
      else disabled.add(toolName);
      const disabledTools = Array.from(disabled);
      writeDisabled(document, record.connectorId, disabledTools, wereLost);
      return { success: true, enabled, disabledTools };
    });
  }

  #readDisabled(
    scope: LocalIdentityScope,
    document: ConnectorDocument,
    record: ConnectorRecord,
  ): readonly string[] {
    if (areSwitchesLost(document)) return this.#listTools(scope, record);
    return document.preferences.connectorDisabledTools[record.connectorId] ?? [];
  }

  #listTools(scope: LocalIdentityScope, { connectorId }: ConnectorRecord): string[] {
    const instances = this.#deps.pool.instances.snapshot(scope);
    return listToolNames(instances.find(({ record }) => record.connectorId === connectorId));
  }

  /** Replaces unreadable switches, so that no tool that may have been off comes back on by itself. */
  #switchEverythingOff(scope: LocalIdentityScope, document: ConnectorDocument): void {
    for (const record of document.connectors) {
      const tools = this.#listTools(scope, record);
      document.preferences.connectorDisabledTools[record.connectorId] = tools;
      // Its tools are not known now, so the whole connector is switched off.
      if (tools.length === 0) record.enabled = false;
    }
    delete document.unreadablePreferences;
  }
}

export function areSwitchesLost({ unreadablePreferences = [] }: ConnectorDocument): boolean {
  return unreadablePreferences.includes('connectorDisabledTools');
}

export function listToolNames(client: { tools: readonly Tool[] } | undefined): string[] {
  return client?.tools.map(({ name }) => name) ?? [];
}

/** `keepEmpty` makes the preference differ from its default, so that an unreadable row is replaced. */
function writeDisabled(
  { preferences }: ConnectorDocument,
  connectorId: string,
  toolNames: readonly string[],
  keepEmpty: boolean,
): void {
  if (toolNames.length > 0 || keepEmpty)
    preferences.connectorDisabledTools[connectorId] = [...toolNames];
  else delete preferences.connectorDisabledTools[connectorId];
}
