import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ConnectorRecord } from '#shared/mcp/connector.ts';
import { findSecret } from '#shared/mcp/describe-server.ts';
import {
  type McpServerConfig,
  mcpServerConfigSchema,
  type ServerConfigEdit,
  type StoredServerConfig,
} from '#shared/mcp/server-config.ts';
import { type ConnectorDocument, requireRecord } from '../connectors/connector-document.ts';
import { ConnectorError } from '../connectors/connector-error.ts';
import type { IdentityConnectorConfigStore } from '../connectors/connector-store.ts';
import { editServerConfig } from '../connectors/server-edit.ts';
import { parsePastedServerConfig } from './config-text.ts';
import { applyCredentialEdits, type CredentialEditMode } from './credential-edits.ts';
import { assertCustomServer, isUserCustomMcpServerEntry } from './custom-entries.ts';
import { assertMcpDeeplinkReplacement, parseMcpDeeplinkConfig } from './deep-link.ts';
import {
  type AdmissionDeps,
  approveManualConfig,
  assertConnectorAccess,
} from './manual-approval.ts';
import { mergeServerConfigPreservingInternal } from './server-merge.ts';
import { ConnectorServiceError } from './service-error.ts';
import { toPlainUrl } from './shown-config.ts';

interface Deps extends AdmissionDeps {
  store: Pick<IdentityConnectorConfigStore, 'byName' | 'createCustom' | 'mutateSync'>;
  log: CategoryLogger;
}

export interface ImportCount {
  success: true;
  importedCount: number;
}

interface CredentialChange {
  mode: CredentialEditMode;
  headers?: Record<string, string>;
  env?: Record<string, string>;
  parameters?: Record<string, string>;
}

/** The part of a user's connector that an edit form may show. */
export interface CustomEditConfig {
  type?: string;
  command?: string;
  timeout?: number;
  url?: string;
  _customApiKey?: true;
}

/** Stores the connectors that users configure themselves. */
export class CustomServers {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Stores the connector once the organisation has approved it, if its profile asks for that. */
  async createCustomMcpServer(
    scope: LocalIdentityScope,
    name: string,
    config: McpServerConfig,
  ): Promise<ImportCount> {
    assertCustomServer(name, config);
    assertConnectorAccess(
      this.#deps.accessPolicy(),
      { source: 'custom', name, config },
      'configure',
    );
    await approveManualConfig(this.#deps, scope, name, config);
    this.#deps.store.createCustom(scope, name, config);
    return { success: true, importedCount: 1 };
  }

  /** An edit needs approval too, because it can turn an approved connector into any other. */
  async updateCustomMcpServer(
    scope: LocalIdentityScope,
    name: string,
    edit: ServerConfigEdit,
    credentials?: CredentialChange,
  ): Promise<ImportCount> {
    const before = this.#requireCustom(scope, name);
    assertConnectorAccess(this.#deps.accessPolicy(), before, 'configure');
    const edited = mergeServerConfigPreservingInternal(
      before.config,
      editServerConfig(before.config, edit),
    );
    const config = credentials ? changeCredentials(before.config, edited, credentials) : edited;
    if ('_customApiKey' in config) throw new ConnectorError('API_KEY_TEST_REQUIRED');
    await approveManualConfig(this.#deps, scope, name, config);
    this.#deps.store.mutateSync(scope, (document) => {
      const record = requireUnchanged(document, before);
      record.config = config;
      if (edit._displayName) record.displayName = edit._displayName;
      if (edit.enabled !== undefined) record.enabled = edit.enabled;
      delete record.claimState;
    });
    return { success: true, importedCount: 1 };
  }

  /** Updates a connector of that name, or creates it. */
  async saveCustomMcpServer(
    scope: LocalIdentityScope,
    name: string,
    edit: ServerConfigEdit,
  ): Promise<ImportCount> {
    if (this.#deps.store.byName(scope, name)) return this.updateCustomMcpServer(scope, name, edit);
    const { data, error } = mcpServerConfigSchema.safeParse(edit);
    if (error) throw new ConnectorError('IDENTITY_CONNECTOR_INVALID_CONFIG', error);
    const display = Object.entries(edit).filter(([field]) => field.startsWith('_'));
    return this.createCustomMcpServer(scope, name, { ...data, ...Object.fromEntries(display) });
  }

  /** Remembers what the user has typed, so that later questions about the connector do not show it. */
  noteTypedValues(scope: LocalIdentityScope, name: string, edit: ServerConfigEdit): void {
    const values = edit.command === undefined ? edit.headers : edit.env;
    const args = edit.command === undefined ? [] : (edit.args ?? []);
    const secrets = args.flatMap((word, index) => findSecret(word, args[index - 1]) ?? []);
    const typed = [...Object.values(values ?? {}), ...secrets].filter((value) => value !== null);
    if (typed.length === 0) return;
    this.#deps.store.mutateSync(scope, (document) => {
      const record = requireRecord(document, name);
      record.typedValues = [...new Set([...(record.typedValues ?? []), ...typed.map(sha256Hex)])];
    });
  }

  /** Completes a connector with the configuration that its provider's page has shown to the user. */
  async applyGuidedSetupConfig(
    scope: LocalIdentityScope,
    name: string,
    pastedText: string,
  ): Promise<ImportCount> {
    try {
      const config = parsePastedServerConfig(pastedText);
      const record = this.#deps.store.byName(scope, name);
      if (!record || !isConfiguredByUser(record)) {
        throw new ConnectorError('IDENTITY_CONNECTOR_NOT_FOUND');
      }
      const result = await this.updateCustomMcpServer(
        scope,
        name,
        config.url === undefined
          ? { ...config, type: config.type ?? 'stdio' }
          : { ...config, type: config.type ?? 'http' },
      );
      this.#deps.log.info('Applied guided setup config', { name });
      return result;
    } catch (error) {
      assertLocalIdentityScope(scope);
      const message = errorMessage(error) || 'Unknown error';
      this.#deps.log.warn('applyGuidedSetupConfig error', { name, error: message });
      throw new ConnectorServiceError(
        'MCP_SETUP_FAILED',
        `Failed to apply config: ${message}`,
        error,
      );
    }
  }

  /** Arguments, variables, headers and parameters are left out, because they can hold secrets. */
  getCustomMcpEditConfig(scope: LocalIdentityScope, name: string): CustomEditConfig {
    const record = this.#deps.store.byName(scope, name);
    if (record?.source !== 'custom') throw new ConnectorError('IDENTITY_CONNECTOR_NOT_FOUND');
    const { type, command, timeout, url, _customApiKey } = record.config;
    const plainUrl = url === undefined ? undefined : toPlainUrl(url);
    return {
      ...(_customApiKey !== undefined && { _customApiKey: true }),
      ...(type !== undefined && { type }),
      ...(command !== undefined && { command }),
      ...(timeout !== undefined && { timeout }),
      ...(plainUrl !== undefined && { url: plainUrl }),
    };
  }

  /** Returns what a link proposes, so that the user can decide. Throws if it must not be applied. */
  inspectMcpDeeplink(
    scope: LocalIdentityScope,
    name: string,
    entry: unknown,
  ): { config: McpServerConfig; isChange: boolean } {
    const config = parseMcpDeeplinkConfig(entry);
    const record = this.#deps.store.byName(scope, name);
    if (record) assertReplaceable(record, config);
    else assertCustomServer(name, config);
    return { config, isChange: record !== undefined };
  }

  /**
   * Applies a link's proposal that the user has confirmed. `expected` says whether they confirmed a change of an
   * existing connector, of which a link can replace only the credentials.
   */
  async confirmCustomMcpDeeplink(
    scope: LocalIdentityScope,
    name: string,
    entry: unknown,
    expected: boolean,
  ): Promise<ImportCount> {
    const config = parseMcpDeeplinkConfig(entry);
    const record = this.#deps.store.byName(scope, name);
    if ((record !== undefined) !== expected) {
      throw new ConnectorError('IDENTITY_CONNECTOR_CONFLICT');
    }
    if (!record) return this.createCustomMcpServer(scope, name, config);
    assertReplaceable(record, config);
    // The user has not seen the other fields, such as where a sign-in fetches its token.
    if (config.url === undefined) {
      const { command, args, env } = config;
      return this.updateCustomMcpServer(scope, name, { command, args }, { mode: 'replace', env });
    }
    const { url, headers } = config;
    return this.updateCustomMcpServer(scope, name, { url }, { mode: 'replace', headers });
  }

  #requireCustom(scope: LocalIdentityScope, name: string): ConnectorRecord {
    const record = this.#deps.store.byName(scope, name);
    if (!record) throw new ConnectorError('IDENTITY_CONNECTOR_NOT_FOUND');
    if (isConfiguredByUser(record)) return record;
    throw new ConnectorError('IDENTITY_CONNECTOR_PROTECTED_FIELD');
  }
}

/** Throws unless a link may replace the credentials of the connector by those of `config`. */
function assertReplaceable(
  { source, config: stored }: ConnectorRecord,
  config: McpServerConfig,
): void {
  if (source !== 'custom') throw new ConnectorError('IDENTITY_CONNECTOR_PROTECTED_FIELD');
  assertMcpDeeplinkReplacement(stored, config);
}

/** A market's guided setup leaves it to the user to say where the server is. */
function isConfiguredByUser(record: ConnectorRecord): boolean {
  return isUserCustomMcpServerEntry(record) || record.config.type === 'guided-setup';
}

/** Returns the connector to write. Throws if it has changed since it was read. */
function requireUnchanged(document: ConnectorDocument, before: ConnectorRecord): ConnectorRecord {
  const record = requireRecord(document, before.name);
  const isUnchanged =
    record.connectorId === before.connectorId && record.configRevision === before.configRevision;
  if (isUnchanged) return record;
  throw new ConnectorError('IDENTITY_CONNECTOR_REVISION_STALE');
}

function changeCredentials(
  stored: StoredServerConfig,
  edited: StoredServerConfig,
  { mode, headers, env, parameters }: CredentialChange,
): StoredServerConfig {
  const isRemote = edited.url !== undefined;
  return {
    ...edited,
    ...(isRemote && { headers: applyCredentialEdits(stored.headers, headers, mode) }),
    ...(!isRemote && { env: applyCredentialEdits(stored.env, env, mode) }),
    ...((stored._parameters ?? parameters) && {
      _parameters: applyCredentialEdits(stored._parameters, parameters, mode),
    }),
  };
}
