import type { LocalIdentityScope } from '#shared/identity.ts';
import {
  type McpServerConfig,
  mcpServerConfigSchema,
  type StoredServerConfig,
} from '#shared/mcp/server-config.ts';
import { type ConnectorDocument, findByName } from '../connectors/connector-document.ts';
import { ConnectorError } from '../connectors/connector-error.ts';
import type { IdentityConnectorConfigStore } from '../connectors/connector-store.ts';
import { createConnectorRecord } from '../connectors/custom-config.ts';
import { getCliExecutionMode } from './cli/execution-mode.ts';
import { convertForeignEntry, type ForeignEntries, parseMcpConfigText } from './config-text.ts';
import {
  type CustomEntryProblem,
  findCustomEntryProblem,
  isReservedServerName,
  isUserCustomMcpServerEntry,
} from './custom-entries.ts';
import { matchesLegacyStrippedMcpImport, stripImportedCredentials } from './import-credentials.ts';
import {
  type AdmissionDeps,
  approveManualConfig,
  assertConnectorAccess,
} from './manual-approval.ts';

interface Deps extends AdmissionDeps {
  store: Pick<IdentityConnectorConfigStore, 'catalog' | 'mutateSync'>;
}

export interface ImportInspectionItem {
  serverName: string;
  config: McpServerConfig;
  targetExists: boolean;
  /** Set if an earlier import has stored this connector without its secrets. */
  legacyCredentialRepairable?: true;
}

/** An entry that an import leaves out. */
export interface UnusableImportItem {
  serverName: string;
  /** "market-only" for a command-line tool, which only its market can configure. */
  reason: CustomEntryProblem | 'market-only';
}

export interface ImportInspection {
  itemCount: number;
  /** The number of entries that an import would add or repair. */
  pendingItemCount: number;
  items: ImportInspectionItem[];
  unusableItems: UnusableImportItem[];
}

export interface ImportOptions {
  /** An existing connector always keeps its configuration. */
  conflictStrategy?: 'target-wins';
  /** The connectors whose secrets an earlier import has left out and this one may restore. */
  repairLegacyServerNames?: ReadonlySet<string>;
  /** Without "skip", a name that belongs to the application fails the import. */
  reservedServerStrategy?: 'skip';
  includeServerNames?: ReadonlySet<string>;
  disableImported?: boolean;
  /** Without "preserve", secrets are left out and the user has to enter them again. */
  credentialStrategy?: 'preserve';
}

export interface ImportResult {
  success: true;
  importedCount: number;
  importedNames: string[];
  skippedCount: number;
}

/** Imports the configuration files of other clients. */
export class McpConfigImport {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  inspectMcpConfigImport(scope: LocalIdentityScope, text: string): ImportInspection {
    const document = this.#deps.store.catalog(scope);
    const { importable, unusableItems } = classifyEntries(parseMcpConfigText(text));
    const items = importable.map(([serverName, config]): ImportInspectionItem => {
      const known = findByName(document, serverName);
      const isRepairable =
        known &&
        isUserCustomMcpServerEntry(known) &&
        matchesLegacyStrippedMcpImport(known.config, config);
      return {
        serverName,
        config,
        targetExists: known !== undefined,
        ...(isRepairable && { legacyCredentialRepairable: true }),
      };
    });
    const pending = items.filter(
      ({ targetExists, legacyCredentialRepairable }) => !targetExists || legacyCredentialRepairable,
    );
    return { itemCount: items.length, pendingItemCount: pending.length, items, unusableItems };
  }

  /** Imports all new connectors or none. Connectors that the user has already are skipped. */
  async importMcpConfig(
    scope: LocalIdentityScope,
    text: string,
    options: ImportOptions = {},
  ): Promise<ImportResult> {
    const { includeServerNames, credentialStrategy, reservedServerStrategy } = options;
    const entries = parseMcpConfigText(text);
    const names = Object.keys(entries);
    if (reservedServerStrategy !== 'skip' && names.some(isReservedServerName)) {
      throw new ConnectorError('IDENTITY_CONNECTOR_PROTECTED_FIELD');
    }
    const included = classifyEntries(entries)
      .importable.filter(([name]) => includeServerNames?.has(name) ?? true)
      .map(([name, config]) => ({
        name,
        original: config,
        config: credentialStrategy === 'preserve' ? config : stripImportedCredentials(config),
      }));
    // A connector that exists only in memory holds its name too.
    const before = this.#deps.store.catalog(scope);
    const wanted = included.filter(
      (item) =>
        !findByName(before, item.name) || isRepair(before, item.name, item.original, options),
    );
    for (const { name, config } of wanted) {
      assertConnectorAccess(
        this.#deps.accessPolicy(),
        { source: 'custom', name, config },
        'configure',
      );
      await approveManualConfig(this.#deps, scope, name, config);
    }
    const importedNames = this.#deps.store.mutateSync(scope, (document) =>
      // The connectors may have changed while the organisation was asked.
      wanted.filter((item) => storeImported(document, item, options)).map(({ name }) => name),
    );
    return {
      success: true,
      importedCount: importedNames.length,
      importedNames,
      skippedCount: (includeServerNames?.size ?? names.length) - importedNames.length,
    };
  }
}

/** Converts the entries that can be imported, and says what is wrong with the others. */
function classifyEntries(entries: ForeignEntries) {
  const importable: [name: string, config: McpServerConfig][] = [];
  const unusableItems: UnusableImportItem[] = [];
  for (const [serverName, entry] of Object.entries(entries)) {
    const config = convertForeignEntry(entry) ?? {};
    const reason =
      findCustomEntryProblem(serverName, config) ??
      (getCliExecutionMode(config) === 'managed_mcp_proxy' ? undefined : 'market-only');
    if (reason) unusableItems.push({ serverName, reason });
    // Parsing drops the fields of other clients, and those that only the application sets.
    else importable.push([serverName, mcpServerConfigSchema.parse(config)]);
  }
  return { importable, unusableItems };
}

function isRepair(
  document: ConnectorDocument,
  name: string,
  original: McpServerConfig,
  { repairLegacyServerNames, credentialStrategy }: ImportOptions,
): boolean {
  const known = findByName(document, name);
  return (
    credentialStrategy === 'preserve' &&
    repairLegacyServerNames?.has(name) === true &&
    known !== undefined &&
    isUserCustomMcpServerEntry(known) &&
    matchesLegacyStrippedMcpImport(known.config, original)
  );
}

/** Adds or repairs the connector. Returns false if another one holds its name. */
function storeImported(
  document: ConnectorDocument,
  { name, config, original }: { name: string; config: McpServerConfig; original: McpServerConfig },
  options: ImportOptions,
): boolean {
  const known = findByName(document, name);
  if (known) {
    if (!isRepair(document, name, original, options)) return false;
    known.config = { ...known.config, ...config, enabled: known.config.enabled };
    delete known.claimState;
    return true;
  }
  const record = createConnectorRecord(name, config);
  if (options.disableImported) record.enabled = false;
  const isIncomplete =
    hasPlaceholder(config) || JSON.stringify(config) !== JSON.stringify(original);
  if (isIncomplete) record.claimState = 'requires_setup';
  document.connectors.push(record);
  return true;
}

/** Other clients ask for these values, or take them from the environment, when they start the server. */
function hasPlaceholder({ command, args = [], env, url, headers }: StoredServerConfig): boolean {
  const texts = [
    command,
    ...args,
    ...Object.values(env ?? {}),
    url,
    ...Object.values(headers ?? {}),
  ];
  return texts.some((text) => text !== undefined && /\$\{[^{}]+\}/.test(text));
}
