import { isDeepStrictEqual } from 'node:util';
import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { isSameIdentityScope, type LocalIdentityScope } from '#shared/identity.ts';
import type { ConnectorRecord } from '#shared/mcp/connector.ts';
import type { ConnectorAccessPolicySnapshot } from '../../access/access-policy.ts';
import { ConnectorError } from '../../connectors/connector-error.ts';
import type { IdentityConnectorConfigStore } from '../../connectors/connector-store.ts';
import {
  assertIdentityConnectorExecution,
  isIdentityConnectorExecutionAllowed,
  isPermitted,
} from '../../servers/connector-execution.ts';
import type { ConnectorServiceExtensions, RecordRevision } from '../extensions.ts';
import { ConnectorServiceError } from '../service-error.ts';
import {
  type CliConnectorState,
  type CliServerConfig,
  parseCliServerConfig,
} from './cli-config.ts';
import { getCliExecutionMode } from './execution-mode.ts';
import type { MarketLookup } from './installed-market.ts';

interface Deps extends Omit<MarketLookup, 'market'> {
  store: Pick<IdentityConnectorConfigStore, 'byName' | 'execution'>;
  accessPolicy: () => ConnectorAccessPolicySnapshot;
  extensions: () => Partial<ConnectorServiceExtensions>;
  /** Returns null while nobody is signed in or the server has not confirmed the identity. */
  getPolicyIdentity: () => { organizationId: string | null } | null;
}

/** Ties a command-line tool to the revision of the connector that it was prepared for. */
export interface CliIdentityBinding extends RecordRevision {
  scope: LocalIdentityScope;
}

type BoundConnector = Pick<ConnectorRecord, 'name' | 'connectorId' | 'configRevision'>;

export interface CliEnablePreparation extends CliIdentityBinding {
  /** True while the connector is still switched off. */
  prepareOnly: boolean;
}

export type BoundCliState = CliConnectorState & { binding: CliIdentityBinding };

/** Binds the command-line tools of connectors to an identity, so that no tool outlives what it was allowed for. */
export class CliIdentityBindings {
  readonly #deps: Deps;
  #states: { identity: string; byName: Map<string, BoundCliState> } | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /**
   * Returns whether the connector's tool has the expected configuration. Without one, it only has to have a tool.
   * Set `forPreparation` for a connector that is still switched off.
   */
  matchesIdentityCliConfig(
    record: ConnectorRecord,
    expected?: CliServerConfig,
    forPreparation = false,
  ): boolean {
    if (expected && getCliExecutionMode(record.config) === 'managed_http_proxy') {
      const installed = this.#resolveHttpCliConfig(record, forPreparation);
      return installed !== null && isDeepStrictEqual(installed, expected);
    }
    const own = this.#parse(record.name, record.config);
    return own !== null && (!expected || JSON.stringify(own) === JSON.stringify(expected));
  }

  /** Returns whether the rules of the organisation admit the tool of a connector. */
  isPermitted(scope: LocalIdentityScope, serverName: string): boolean {
    return isPermitted(this.#deps.accessPolicy(), this.#require(scope, serverName));
  }

  /** Allows the installation of a tool whose connector is about to be switched on. */
  captureCliEnablePreparation(
    scope: LocalIdentityScope,
    serverName: string,
    expected?: CliServerConfig,
  ): CliEnablePreparation {
    const record = this.#require(scope, serverName);
    const binding = toBinding(scope, record);
    this.assertCliEnablePreparation(binding);
    this.#assertMatch(record, expected, true);
    return { ...binding, prepareOnly: !record.enabled };
  }

  /** Throws unless the connector is unchanged and may run once it is switched on. */
  assertCliEnablePreparation(binding: CliIdentityBinding): void {
    this.#requireExecutable(binding);
  }

  /** Binds the tool of a connector that is switched on. */
  captureCliIdentityBinding(
    scope: LocalIdentityScope,
    serverName: string,
    expected?: CliServerConfig,
  ): CliIdentityBinding {
    const record = this.#require(scope, serverName);
    const binding = toBinding(scope, record);
    this.assertCliIdentityBinding(binding);
    this.#assertMatch(record, expected, false);
    return binding;
  }

  /** Throws unless the connector is unchanged, switched on and allowed. */
  assertCliIdentityBinding({ scope, connectorId, configRevision }: CliIdentityBinding): void {
    assertIdentityConnectorExecution(scope, connectorId, configRevision, this.#deps);
  }

  /** Returns the identity's tools by connector name. Those whose connector has changed are dropped. */
  currentStates(scope: LocalIdentityScope): Map<string, BoundCliState> {
    assertLocalIdentityScope(scope);
    const identity = identityOf(scope);
    // Only one identity's tools are kept, so that nothing of the previous one is left after a switch.
    if (this.#states?.identity !== identity) this.#states = { identity, byName: new Map() };
    const { byName } = this.#states;
    for (const [name, { binding }] of byName) {
      if (!this.#isCurrent(binding)) byName.delete(name);
    }
    return byName;
  }

  /** Returns the connectors whose ready command-line tool takes the place of their MCP tools. */
  getIdentityCliToolExclusions(
    scope: LocalIdentityScope,
    records: readonly BoundConnector[],
  ): Set<string> {
    const known = this.#states?.identity === identityOf(scope) ? this.#states.byName : undefined;
    const { kibuy } = this.#deps.extensions();
    const isReplaced = ({ name, connectorId, configRevision }: BoundConnector): boolean => {
      const state = known?.get(name);
      return (
        state?.status === 'ready' &&
        state.binding.connectorId === connectorId &&
        state.binding.configRevision === configRevision &&
        isSameIdentityScope(state.binding.scope, scope) &&
        !kibuy?.isKibuyMcpProjection(state.config)
      );
    };
    return new Set(records.filter(isReplaced).map(({ name }) => name));
  }

  #resolveHttpCliConfig(
    { name, source, configBucket, config }: ConnectorRecord,
    forPreparation: boolean,
  ): CliServerConfig | null {
    const identity = this.#deps.getPolicyIdentity();
    const isInstalled = configBucket === 'cliConnectors' && source === config._source;
    if (!identity || !isInstalled) return null;
    const installed = this.#deps.extensions().managedCli?.resolveInstalledHttpCliRuntimeConfig({
      config,
      organizationId: identity.organizationId,
      authSessionGeneration: null,
      forPreparation,
    });
    return installed ? this.#parse(name, installed.config) : null;
  }

  #parse(name: string, entry: ConnectorRecord['config']): CliServerConfig | null {
    return parseCliServerConfig(name, entry, { ...this.#deps, ...this.#deps.extensions() });
  }

  #assertMatch(
    record: ConnectorRecord,
    expected: CliServerConfig | undefined,
    forPreparation: boolean,
  ): void {
    if (this.matchesIdentityCliConfig(record, expected, forPreparation)) return;
    throw new ConnectorServiceError('IDENTITY_CLI_CONFIG_MISMATCH');
  }

  #require(scope: LocalIdentityScope, serverName: string): ConnectorRecord {
    assertLocalIdentityScope(scope);
    const record = this.#deps.store.byName(scope, serverName);
    if (!record) throw new ConnectorError('IDENTITY_CONNECTOR_NOT_FOUND');
    return record;
  }

  /** Returns the bound record, whether or not it is switched on. */
  #requireExecutable({ scope, connectorId, configRevision }: CliIdentityBinding): ConnectorRecord {
    assertLocalIdentityScope(scope);
    const record = this.#deps.store.execution(scope, connectorId);
    if (record?.configRevision !== configRevision) {
      throw new ConnectorError('IDENTITY_CONNECTOR_REVISION_STALE');
    }
    const enabled = { ...record, enabled: true };
    if (isIdentityConnectorExecutionAllowed(this.#deps.accessPolicy(), enabled)) return record;
    throw new ConnectorError('IDENTITY_CONNECTOR_ACCESS_DENIED');
  }

  #isCurrent(binding: CliIdentityBinding): boolean {
    try {
      this.assertCliIdentityBinding(binding);
      return true;
    } catch {
      return false;
    }
  }
}

function toBinding(
  scope: LocalIdentityScope,
  { connectorId, configRevision }: ConnectorRecord,
): CliIdentityBinding {
  return { scope, connectorId, configRevision };
}

function identityOf({ identityKey, activationId, identityVersion }: LocalIdentityScope): string {
  return JSON.stringify([identityKey, activationId, identityVersion]);
}
