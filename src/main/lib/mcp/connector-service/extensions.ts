import { Emitter } from '#shared/async/emitter.ts';
import { CodedError } from '#shared/errors.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { ConnectorRecord } from '#shared/mcp/connector.ts';
import type { MarketServer, SkillWarning } from '#shared/mcp/market.ts';
import type { StoredServerConfig } from '#shared/mcp/server-config.ts';
import type { FindUserPath } from '../servers/program-transport.ts';
import type { CliConnectorState, CliInstanceInput, CliServerConfig } from './cli/cli-config.ts';

export type MarketSource = 'market' | 'enterprise';

export interface MarketInstallOptions {
  expectedMarketId?: string;
  preserveExisting?: boolean;
  allowBundledSkillReplacement?: boolean;
}

export interface MarketUninstallResult {
  success: boolean;
  removedSkills: string[];
  skippedSkills: string[];
  skillWarnings: SkillWarning[];
}

/** Knows the connectors that the markets offer, and installs them. */
export interface ConnectorMarket {
  installMarketServer(
    name: string,
    source: MarketSource,
    assertCurrent?: () => void,
    options?: MarketInstallOptions,
  ): Promise<{ success: boolean; alreadyInstalled?: boolean }>;
  uninstallMarketServer(
    name: string,
    presets: readonly { serverName: string }[],
  ): Promise<MarketUninstallResult>;
  getLoadedServer(
    id: string,
    source: MarketSource,
    organizationId?: string,
  ): MarketServer | undefined;
  getLoadedServers(organizationId: string | undefined, appModeId: string): readonly MarketServer[];
  getMarketMcpServerByIdSync(id: string): MarketServer | undefined;
  /** Returns how much of a tool's description agents get to see in a search, if the market says so. */
  getToolDescriptionMaxChars(serverName: string): number | undefined;
  /** Returns whether the market now publishes the connector for another execution mode. */
  hasPublishedExecutionModeMismatch(
    builtinId: string,
    entry: StoredServerConfig,
    source: MarketSource,
  ): boolean;
}

/** A connector definition that ships with the application. */
export interface BuiltinServerDefinition extends Pick<
  MarketServer,
  'id' | 'name' | 'name_zh' | 'description' | 'description_zh' | 'parameters' | 'iconUrl'
> {
  defaultConfig: StoredServerConfig;
  /** True for a connector that no screen offers. */
  hidden?: boolean;
}

export interface BuiltinServerCatalog {
  getBuiltinServerById(id: string): BuiltinServerDefinition | undefined;
  listBuiltinServers(): readonly BuiltinServerDefinition[];
}

/** Installs and runs the command-line tools of connectors. */
export interface ManagedCli {
  buildInstanceConfig(input: CliInstanceInput): CliServerConfig | undefined;
  getCliState(serverName: string): CliConnectorState | undefined;
  prepareCliOnEnable(
    serverName: string,
    config: CliServerConfig,
    isCurrent: () => boolean,
  ): Promise<void>;
  teardownCliOnDisable(
    serverName: string,
    options?: { preserveMcpAuthorization?: boolean },
  ): Promise<void>;
  resolveInstalledHttpCliRuntimeConfig(request: {
    config: StoredServerConfig;
    organizationId: string | null;
    /** Null in identity mode, where the scope takes its place. */
    authSessionGeneration: number | null;
    forPreparation: boolean;
  }): { config: StoredServerConfig } | undefined;
  /** Returns the definition that the market publishes now. */
  prepareHttpCliDefinition(
    serverName: string,
    entry: StoredServerConfig,
  ): Promise<{ config: StoredServerConfig; isCurrent: () => boolean }>;
  prepareKibuyCliDefinition(
    serverName: string,
    entry: StoredServerConfig,
  ): Promise<
    { config: CliServerConfig; replacesCli?: boolean; isCurrent: () => boolean } | undefined
  >;
  clearAuthorization(serverName: string): Promise<void>;
  /** Fires when the state of a tool has changed. */
  onChanged(listener: () => void): Dispose;
}

/** Manages the connectors that installed applications bring. */
export interface AppConnectorHost {
  manages(scope: LocalIdentityScope, name: string): boolean;
  setEnabled(scope: LocalIdentityScope, name: string, enabled: boolean): Promise<void>;
  setAuthReset(
    scope: LocalIdentityScope,
    name: string,
    reset: boolean,
    disable: boolean,
  ): Promise<void>;
}

/** The rules for the merchant connector of the shopping platform. */
export interface KibuyRules {
  isKibuyMcpConnector(serverName: string, entry: StoredServerConfig): boolean;
  /** Returns whether the tool only repeats the connector's MCP tools. */
  isKibuyMcpProjection(config: CliServerConfig): boolean;
}

/** Lists the MCP servers of installed plugins. */
export interface PluginConnectorSource {
  collectPluginMcpConfigs(): Promise<
    readonly { name: string; displayName?: string; config: StoredServerConfig }[]
  >;
}

/** Imports connectors from the messaging product's AI hub. */
export interface PellumImport {
  getEligibility(
    scope: LocalIdentityScope,
  ): Promise<{ isExistingPellumUser: boolean; activation?: unknown }>;
  /** Throws `PELLUM_CANDIDATE_EXPIRED` if the hub no longer knows the prepared connector. */
  startImport(scope: LocalIdentityScope, handle: string): Promise<{ success: boolean }>;
}

export interface ConnectorServiceExtensions {
  pellumImport: PellumImport;
  market: ConnectorMarket;
  builtinServers: BuiltinServerCatalog;
  managedCli: ManagedCli;
  appConnectorHost: AppConnectorHost;
  kibuy: KibuyRules;
  plugins: PluginConnectorSource;
  findUserPath: FindUserPath;
}

/** Holds what other areas contribute to the connector service. */
export class ExtensionRegistry {
  readonly #cliChanged = new Emitter();
  #registered: Partial<ConnectorServiceExtensions> = {};

  /** Fires when the state of a connector's command-line tool has changed. */
  readonly onCliChanged = this.#cliChanged.on;

  get current(): Readonly<Partial<ConnectorServiceExtensions>> {
    return this.#registered;
  }

  /** Throws `CAPABILITY_UNAVAILABLE` if nothing of that kind is registered. */
  require<Kind extends keyof ConnectorServiceExtensions>(
    kind: Kind,
  ): ConnectorServiceExtensions[Kind] {
    const extension = this.#registered[kind];
    if (!extension) throw new CodedError('CAPABILITY_UNAVAILABLE', { details: { kind } });
    return extension;
  }

  /** Replaces earlier registrations of the same kinds. The returned function removes only what is still in place. */
  register(extensions: Partial<ConnectorServiceExtensions>): Dispose {
    this.#registered = { ...this.#registered, ...extensions };
    const stopListening = extensions.managedCli?.onChanged(() => this.#cliChanged.emit());
    return () => {
      stopListening?.();
      const removed = new Map<string, unknown>(Object.entries(extensions));
      this.#registered = Object.fromEntries(
        Object.entries(this.#registered).filter(([kind, value]) => removed.get(kind) !== value),
      );
    };
  }
}

/** Identifies the stored connector that an operation works on. */
export type RecordRevision = Pick<ConnectorRecord, 'connectorId' | 'configRevision'>;
