import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { StoredServerConfig } from '#shared/mcp/server-config.ts';
import {
  type ConnectorAccessPolicySnapshot,
  decideConnectorAccess,
} from '../access/access-policy.ts';
import { findByName } from '../connectors/connector-document.ts';
import { ConnectorError } from '../connectors/connector-error.ts';
import type { IdentityConnectorConfigStore } from '../connectors/connector-store.ts';
import { createConnectorRecord } from '../connectors/custom-config.ts';
import {
  applyCredentialEdits,
  type CredentialEditMode,
  type CredentialEdits,
} from './credential-edits.ts';
import type { BuiltinServerDefinition, ConnectorServiceExtensions } from './extensions.ts';
import { ConnectorServiceError } from './service-error.ts';

interface Deps {
  store: Pick<IdentityConnectorConfigStore, 'list' | 'mutateSync'>;
  accessPolicy: () => ConnectorAccessPolicySnapshot;
  extensions: () => Partial<ConnectorServiceExtensions>;
  disconnect: (scope: LocalIdentityScope, name: string) => Promise<void>;
  reloadInBackground: (scope: LocalIdentityScope, reason: string) => void;
}

interface BuiltinEdit {
  enabled?: boolean;
  parameters?: CredentialEdits;
  timeout?: number;
  credentialMode?: CredentialEditMode;
}

export interface BuiltinServerState extends Omit<BuiltinServerDefinition, 'defaultConfig'> {
  enabled: boolean;
  timeout?: number;
  /** The parameters that have a value. The values stay in the main process. */
  filledParameters: string[];
}

/** Configures the connectors that ship with the application. */
export class BuiltinServers {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  listBuiltinServers(scope: LocalIdentityScope): BuiltinServerState[] {
    const definitions = this.#deps.extensions().builtinServers?.listBuiltinServers() ?? [];
    return definitions
      .filter(({ hidden }) => !hidden)
      .map(({ defaultConfig: _defaultConfig, ...definition }) => {
        const record = this.#find(scope, definition.id);
        const values = record?.config._parameters ?? {};
        return {
          ...definition,
          enabled: record?.enabled ?? false,
          timeout: record?.config.timeout,
          filledParameters: Object.keys(values).filter((key) => values[key]!.trim() !== ''),
        };
      });
  }

  /** Stores the parameters without filling them in. Throws before anything is written if one is missing. */
  async updateIdentityBuiltin(
    scope: LocalIdentityScope,
    id: string,
    { enabled, parameters, timeout, credentialMode }: BuiltinEdit,
  ): Promise<{ success: true }> {
    assertLocalIdentityScope(scope);
    const definition = this.#requireDefinition(id);
    const isAllowed = decideConnectorAccess(
      this.#deps.accessPolicy(),
      { source: 'market', id },
      'configure',
    );
    if (!isAllowed) throw new ConnectorError('IDENTITY_CONNECTOR_ACCESS_DENIED');
    const stored = this.#find(scope, id);
    const base = stored?.config;
    const values = applyCredentialEdits(
      base?._parameters ?? this.#readInheritedBuiltinParameters(scope, id),
      parameters,
      credentialMode,
    );
    if (enabled === true || (parameters && credentialMode !== 'clear')) {
      assertRequiredParameters(definition, values);
    }
    const isOn = enabled ?? stored?.enabled ?? false;
    const nextTimeout = timeout ?? base?.timeout;
    const { timeout: _timeout, ...rest } = { ...base, ...definition.defaultConfig };
    const config: StoredServerConfig = {
      ...rest,
      _builtinId: id,
      _parameters: values,
      enabled: isOn,
      ...(nextTimeout !== undefined && { timeout: nextTimeout }),
    };
    this.#deps.store.mutateSync(scope, (document) => {
      const record = findByName(document, stored?.name ?? id);
      if (record && record.source !== 'builtin_connector') {
        throw new ConnectorError('IDENTITY_CONNECTOR_CONFLICT');
      }
      if (record) Object.assign(record, { config, enabled: isOn });
      else {
        const created = createConnectorRecord(id, config);
        const displayName = definition.name;
        document.connectors.push({ ...created, source: 'builtin_connector', displayName });
      }
    });
    if (enabled === false) await this.#deps.disconnect(scope, stored?.name ?? id);
    if (enabled === true) this.#deps.reloadInBackground(scope, 'retryIdentityBuiltin');
    return { success: true };
  }

  #requireDefinition(id: string): BuiltinServerDefinition {
    const definition = this.#deps.extensions().builtinServers?.getBuiltinServerById(id);
    if (!definition || definition.hidden) throw new ConnectorError('IDENTITY_CONNECTOR_NOT_FOUND');
    return definition;
  }

  #find(scope: LocalIdentityScope, id: string) {
    return this.#deps.store
      .list(scope)
      .find(
        ({ source, name, config }) =>
          source === 'builtin_connector' && (config._builtinId ?? name) === id,
      );
  }

  /** Earlier versions installed some of these connectors from the market, under the same id. */
  #readInheritedBuiltinParameters(
    scope: LocalIdentityScope,
    id: string,
  ): Record<string, string> | undefined {
    const installed = this.#deps.store.list(scope).find(({ config }) => config._builtinId === id);
    return installed?.config._parameters;
  }
}

function assertRequiredParameters(
  { parameters = [] }: BuiltinServerDefinition,
  values: Readonly<Record<string, string>>,
): void {
  const missing = parameters.find(({ key, required }) => required && !values[key]?.trim());
  if (!missing) return;
  const message = `Missing required parameter: ${missing.key}`;
  throw new ConnectorServiceError('MCP_PARAMETER_REQUIRED', message);
}
