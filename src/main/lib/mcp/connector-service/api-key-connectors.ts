import { randomUUID } from 'node:crypto';
import { readdir, readFile } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { withTemporaryDirectory } from '#main/lib/system/temporary-directory.ts';
import { unpackZip } from '#main/lib/system/unpack.ts';
import { withDeadline } from '#shared/async/deadline.ts';
import { isSameIdentityScope, type LocalIdentityScope } from '#shared/identity.ts';
import { parseJson } from '#shared/json.ts';
import type { ConnectorRecord } from '#shared/mcp/connector.ts';
import type { MarketParameter } from '#shared/mcp/market.ts';
import type { StoredServerConfig } from '#shared/mcp/server-config.ts';
import { findByName } from '../connectors/connector-document.ts';
import { ConnectorError } from '../connectors/connector-error.ts';
import type { IdentityConnectorConfigStore } from '../connectors/connector-store.ts';
import { createConnectorRecord } from '../connectors/custom-config.ts';
import { parseMarketApiKeyDefinition } from '../markets/definitions/api-key.ts';
import { getMarketServerParameters } from '../markets/definitions/installed-parameters.ts';
import { classifyConnectorDiagnosticFailure } from '../servers/connector-failure.ts';
import { sanitizeConnectorText } from '../servers/sanitize-error.ts';
import type { CredentialEdits } from './credential-edits.ts';
import { isReservedServerName } from './custom-entries.ts';
import {
  type AdmissionDeps,
  approveManualConfig,
  assertConnectorAccess,
} from './manual-approval.ts';
import { prepareMarketApiKeyParameters } from './market-api-key.ts';
import { ConnectorServiceError } from './service-error.ts';

interface Deps extends AdmissionDeps {
  store: Pick<IdentityConnectorConfigStore, 'byName' | 'mutateSync'>;
  /** Connects to the server and lists its tools. Throws if that fails. */
  testConnection: (
    scope: LocalIdentityScope,
    record: ConnectorRecord,
    signal: AbortSignal,
  ) => Promise<void>;
}

/** What the user is shown of a package before they enter their key. */
export interface ApiKeyPackage {
  selectionId: string;
  name: string;
  displayName: string;
  description?: string;
  parameters: MarketParameter[];
  /** Whether saving replaces a connector. */
  replaces: boolean;
}

interface Selection {
  id: string;
  scope: LocalIdentityScope;
  name: string;
  config: StoredServerConfig;
  /** The connector to replace, as it was when the package was chosen. */
  replaced?: ConnectorRecord;
}

const manifestName = 'connector.json';
const limits = { maxEntries: 1000, maxBytes: 100 * 1024 * 1024 };
const testTimeoutMs = 30_000;

const manifestSchema = z.object({
  name: z.string().trim().min(1).max(100),
  displayName: z.string().trim().min(1).max(200).optional(),
  description: z.string().max(2000).optional(),
  iconUrl: z.url({ protocol: /^https$/ }).optional(),
  url: z.url({ protocol: /^https?$/ }),
  credential_schema: z.unknown(),
  credential_mapping: z.unknown(),
});

/** Installs connectors that send an API key. A key is stored only once the server has accepted it. */
export class ApiKeyConnectors {
  readonly #deps: Deps;
  #selection: Selection | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Reads the package that the user has chosen. It replaces `replaceName`, or adds a connector. */
  async select(
    scope: LocalIdentityScope,
    bytes: Buffer,
    { replaceName }: { replaceName?: string } = {},
  ): Promise<ApiKeyPackage> {
    const manifest = await readManifest(bytes);
    assertLocalIdentityScope(scope);
    const { displayName = manifest.name, description, iconUrl, url } = manifest;
    const name = replaceName ?? manifest.name;
    const replaced = this.#deps.store.byName(scope, name);
    const isReplaceable = replaceName !== undefined && replaced && isApiKeyConnector(replaced);
    if (replaced && !isReplaceable) throw new ConnectorError('IDENTITY_CONNECTOR_CONFLICT');
    if (isReservedServerName(name)) throw new ConnectorError('IDENTITY_CONNECTOR_PROTECTED_FIELD');
    const config: StoredServerConfig = {
      type: 'http',
      url,
      _customApiKey: true,
      _marketCredentialSchema: manifest.credential_schema,
      _marketCredentialMapping: manifest.credential_mapping,
      _displayName: displayName,
      ...(description !== undefined && { _displayDescription: description }),
      ...(iconUrl !== undefined && { _iconUrl: iconUrl }),
    };
    const id = randomUUID();
    this.#selection = { id, scope, name, config, replaced };
    const parameters = getMarketServerParameters(config);
    const replaces = replaced !== undefined;
    return { selectionId: id, name, displayName, description, parameters, replaces };
  }

  /** Adds the selected connector with the user's key. */
  async save(
    scope: LocalIdentityScope,
    selectionId: string,
    values: Readonly<Record<string, string>>,
  ): Promise<{ success: true }> {
    const selection = this.#selection;
    if (selection?.id !== selectionId || !isSameIdentityScope(selection.scope, scope)) {
      throw new ConnectorServiceError('API_KEY_ZIP_INVALID');
    }
    const { name, config, replaced } = selection;
    await this.#store(scope, name, config, values, replaced);
    // Another window may have chosen the next package meanwhile.
    if (this.#selection === selection) this.#selection = undefined;
    return { success: true };
  }

  /** Replaces keys of a connector. Those that are left out are kept. */
  async updateKeys(
    scope: LocalIdentityScope,
    name: string,
    edits: CredentialEdits,
  ): Promise<{ success: true }> {
    const record = this.#deps.store.byName(scope, name);
    if (!record || !isApiKeyConnector(record)) {
      throw new ConnectorError('IDENTITY_CONNECTOR_NOT_FOUND');
    }
    await this.#store(scope, name, record.config, edits, record);
    return { success: true };
  }

  async #store(
    scope: LocalIdentityScope,
    name: string,
    template: StoredServerConfig,
    edits: CredentialEdits,
    before: ConnectorRecord | undefined,
  ): Promise<void> {
    const config = { ...template, _parameters: prepareMarketApiKeyParameters(template, edits) };
    const record = createConnectorRecord(name, config);
    assertConnectorAccess(this.#deps.accessPolicy(), record, 'configure');
    await approveManualConfig(this.#deps, scope, name, config);
    await this.#test(scope, record);
    assertLocalIdentityScope(scope);
    this.#deps.store.mutateSync(scope, (document) => {
      const current = findByName(document, name);
      const isUnchanged =
        current?.connectorId === before?.connectorId &&
        current?.configRevision === before?.configRevision;
      if (!isUnchanged) throw new ConnectorError('IDENTITY_CONNECTOR_REVISION_STALE');
      if (!current) document.connectors.push(record);
      else Object.assign(current, { config, displayName: record.displayName });
    });
  }

  async #test(scope: LocalIdentityScope, record: ConnectorRecord): Promise<void> {
    try {
      await withDeadline(testTimeoutMs, (signal) =>
        this.#deps.testConnection(scope, record, signal),
      );
    } catch (error) {
      const { code, message } = classifyConnectorDiagnosticFailure(error, true);
      throw new ConnectorServiceError(
        code === 'authentication' ? 'API_KEY_REJECTED' : 'API_KEY_TEST_FAILED',
        sanitizeConnectorText(message, record.config),
      );
    }
  }
}

function isApiKeyConnector({ source, config }: ConnectorRecord): boolean {
  return source === 'custom' && config._customApiKey !== undefined;
}

/** The manifest lies at the top of the archive, or in its only folder. */
async function readManifest(bytes: Buffer): Promise<z.infer<typeof manifestSchema>> {
  try {
    return await withTemporaryDirectory('connector-package-', async (directory) => {
      await unpackZip(bytes, directory, limits);
      const names = await readdir(directory);
      const root =
        names.length === 1 && names[0] !== manifestName
          ? path.join(directory, names[0]!)
          : directory;
      const text = await readFile(path.join(root, manifestName), 'utf8');
      const manifest = manifestSchema.parse(parseJson(text));
      parseMarketApiKeyDefinition(manifest.credential_schema, manifest.credential_mapping);
      return manifest;
    });
  } catch (error) {
    throw new ConnectorServiceError('API_KEY_ZIP_INVALID', undefined, error);
  }
}
