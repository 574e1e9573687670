import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import { errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { StoredServerConfig } from '#shared/mcp/server-config.ts';
import type {
  CliConnectorState,
  CliInstanceInput,
  CliServerConfig,
} from '../../connector-service/cli/cli-config.ts';
import { getCliExecutionMode } from '../../connector-service/cli/execution-mode.ts';
import type {
  CliIdentityBinding,
  CliIdentityBindings,
} from '../../connector-service/cli/identity-binding.ts';
import type { KibuyRules, ManagedCli } from '../../connector-service/extensions.ts';
import { MarketError } from '../definitions/market-error.ts';
import type { CliBundleManifest } from './bundle-root.ts';
import {
  type CliBundle,
  type CliBundleStore,
  getBundleHash,
  resolveBundleProgram,
} from './bundle-store.ts';
import { httpRuntimeFingerprint } from './cli-descriptor.ts';
import type { ManagedCliRuntime } from './cli-runtime.ts';
import type { runHealthCheck } from './health-check.ts';

interface Deps {
  requireScope: () => LocalIdentityScope;
  bindings: () => CliIdentityBindings;
  runtime: () => ManagedCliRuntime | undefined;
  bundles: Pick<CliBundleStore, 'install' | 'remove'>;
  healthCheck: typeof runHealthCheck;
  /** Returns the configurations of the identity's connectors that have a command-line tool. */
  listCliEntries: () => Record<string, StoredServerConfig>;
  /** Returns the configuration that the market publishes for an installed connector now. */
  readPublishedConfig: (
    serverName: string,
    entry: StoredServerConfig,
  ) => StoredServerConfig | undefined;
  parseCliConfig: (serverName: string, entry: StoredServerConfig) => CliServerConfig | null;
  kibuy: () => Pick<KibuyRules, 'isKibuyMcpProjection'> | undefined;
  cancelOAuthFlow: (serverName: string) => void;
  /** Forgets the connector's cached gateway tokens. */
  dropProviderTokens: (serverName: string) => void;
  clearAuthorization: (serverName: string) => Promise<void>;
  isIdentityMode: boolean;
  platformKey: string;
  log: CategoryLogger;
}

export interface ReadyCli {
  config: CliServerConfig;
  /** The directory of the unpacked tool. */
  root: string;
  manifest: NonNullable<CliConnectorState['manifest']>;
}

interface InvalidationOptions {
  preserveMcpAuthorization?: boolean;
}

/** Installs the command-line tools of connectors, and withdraws them when their connector changes. */
export class ManagedCliConnectors implements ManagedCli {
  readonly #deps: Deps;
  readonly #changed = new Emitter();
  readonly #installs = new SingleFlight<string, void>();
  readonly #cleanups = new KeyedMutex();
  readonly #enableTasks = new Map<string, Promise<void>>();
  /** Grows with each invalidation, so that an enable task notices that it was overtaken. */
  readonly #lifecycleVersions = new Map<string, number>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  readonly onChanged = (listener: () => void): Dispose => this.#changed.on(listener);

  buildInstanceConfig(input: CliInstanceInput): CliServerConfig | undefined {
    return this.#deps.runtime()?.buildInstanceConfig(input);
  }

  getCliState(serverName: string): CliConnectorState | undefined {
    return this.#states().get(serverName);
  }

  /** Returns the tools that the current identity can use now. */
  listReady(): ReadyCli[] {
    return Array.from(this.#states().values()).flatMap(({ status, config, root, manifest }) =>
      status === 'ready' && root !== undefined && manifest ? [{ config, root, manifest }] : [],
    );
  }

  /** Returns whether the rules of the organisation admit the tool of a connector. */
  isPermitted(serverName: string): boolean {
    return this.#deps.bindings().isPermitted(this.#deps.requireScope(), serverName);
  }

  /**
   * Prepares the tools of the connectors that are switched on, unless they are ready or have failed. A failure becomes the
   * state of its connector. A tool that the organisation forbids loses its skills, so that no agent tries it.
   */
  async prepareMissing(): Promise<void> {
    const { listCliEntries, parseCliConfig, log } = this.#deps;
    const prepare = async ([name, entry]: [string, StoredServerConfig]): Promise<void> => {
      const state = this.#states().get(name);
      if (entry.enabled === false || (state && state.status !== 'pending')) return;
      try {
        if (!this.isPermitted(name)) {
          await this.#deps.runtime()?.removeSkillProjection(name);
          return;
        }
        const config = parseCliConfig(name, entry);
        if (config) await this.installCli(config);
      } catch (error) {
        log.warn('Failed to prepare a command-line tool', { name, error: errorMessage(error) });
      }
    };
    await Promise.all(Object.entries(listCliEntries()).map(prepare));
  }

  /** Installs the tool of a connector that is being switched on. Throws if the connector changes meanwhile. */
  async prepareCliOnEnable(
    serverName: string,
    config: CliServerConfig,
    isCurrent: () => boolean,
  ): Promise<void> {
    const key = this.#keyOf(serverName);
    const version = this.#lifecycleVersions.get(key);
    const assertCurrent = (): void => {
      if (isCurrent() && this.#lifecycleVersions.get(key) === version) return;
      throw new Error('CLI connector operation was cancelled');
    };
    const task = this.installCli(config, { prepareForEnable: true });
    this.#enableTasks.set(key, task);
    try {
      await task;
      assertCurrent();
    } finally {
      if (this.#enableTasks.get(key) === task) this.#enableTasks.delete(key);
    }
  }

  async teardownCliOnDisable(serverName: string, options: InvalidationOptions = {}): Promise<void> {
    this.invalidateCliConnectorLifecycle(serverName, options);
    await this.cleanupHttpCli(serverName);
  }

  /** Installs the tool. Concurrent installations for the same revision of a connector share one run. */
  installCli(config: CliServerConfig, { prepareForEnable = false } = {}): Promise<void> {
    const { bindings, requireScope, isIdentityMode } = this.#deps;
    const scope = requireScope();
    const { serverName } = config;
    const owner = bindings();
    if (prepareForEnable) {
      const binding = owner.captureCliEnablePreparation(scope, serverName, config);
      const check = (): void => owner.assertCliEnablePreparation(binding);
      const install = () => this.#install(config, binding, check);
      return isIdentityMode ? this.#installs.run(JSON.stringify(binding), install) : install();
    }
    const binding = owner.captureCliIdentityBinding(scope, serverName, config);
    const check = (): void => owner.assertCliIdentityBinding(binding);
    const install = () => this.#install(config, binding, check);
    const key = JSON.stringify({ binding, prepareOnly: false });
    return isIdentityMode ? this.#installs.run(key, install) : install();
  }

  /** Removes the tool's state. The bundle goes too with `purgeBundle`, unless other identities may use it. */
  async uninstallCli(serverName: string, { purgeBundle = false } = {}): Promise<void> {
    const { runtime: getRuntime, bundles, isIdentityMode, platformKey, log } = this.#deps;
    const runtime = getRuntime();
    runtime?.closeServerLeases(serverName);
    // The state is gone already if the connector was switched off or removed first.
    const state = this.#states().get(serverName);
    this.#states().delete(serverName);
    this.#changed.emit();
    await runtime?.cancelCliStreamingSpools(serverName);
    await runtime?.removeSkillProjection(serverName);
    if (!state) return;
    const { config } = state;
    const hash = getBundleHash(config, platformKey);
    const purged = purgeBundle && !isIdentityMode && hash !== undefined;
    if (purged) await bundles.remove(hash);
    log.info('CLI uninstalled', { serverName, command: config.command, purged });
  }

  /** Withdraws the tool until it is prepared again, because its connector changes. */
  invalidateCliConnectorLifecycle(
    serverName: string,
    { preserveMcpAuthorization = false }: InvalidationOptions = {},
  ): void {
    const { runtime, kibuy, cancelOAuthFlow, dropProviderTokens } = this.#deps;
    this.#advance(serverName);
    const state = this.#states().get(serverName);
    const returnsToPending =
      state?.config.executionMode === 'managed_http_proxy' ||
      (state && kibuy()?.isKibuyMcpProjection(state.config));
    if (state && returnsToPending) {
      const { config, binding } = state;
      this.#states().set(serverName, { status: 'pending', config, binding });
      this.#changed.emit();
    }
    runtime()?.closeServerLeases(serverName);
    if (preserveMcpAuthorization) return;
    cancelOAuthFlow(serverName);
    dropProviderTokens(serverName);
  }

  /** Removes an HTTP tool once its running preparation and earlier clean-ups have ended. */
  cleanupHttpCli(serverName: string, purge = false): Promise<void> {
    const { platformKey, bundles, isIdentityMode } = this.#deps;
    const key = this.#keyOf(serverName);
    const requested = this.#states().get(serverName);
    const hash = requested && getBundleHash(requested.config, platformKey);
    return this.#cleanups.run(key, async () => {
      await this.#enableTasks.get(key)?.catch(() => {});
      const isInstalled = this.#states().has(serverName);
      await this.uninstallCli(serverName, { purgeBundle: purge });
      if (purge && !isInstalled && hash && !isIdentityMode) await bundles.remove(hash);
    });
  }

  /** Returns undefined unless the entry is an installed HTTP tool of this organisation. */
  resolveInstalledHttpCliRuntimeConfig({
    config,
    organizationId,
    forPreparation,
  }: Parameters<ManagedCli['resolveInstalledHttpCliRuntimeConfig']>[0]):
    | { config: StoredServerConfig }
    | undefined {
    const { _source: source, _builtinId: builtinId } = config;
    const isOwn = source === 'enterprise' && config._enterpriseOrganizationId === organizationId;
    const isUsable =
      getCliExecutionMode(config) === 'managed_http_proxy' &&
      builtinId !== undefined &&
      (source === 'market' || isOwn) &&
      (forPreparation || config.enabled !== false);
    return isUsable ? { config } : undefined;
  }

  async prepareHttpCliDefinition(
    serverName: string,
    entry: StoredServerConfig,
  ): Promise<{ config: StoredServerConfig; isCurrent: () => boolean }> {
    const read = () => this.#deps.readPublishedConfig(serverName, entry) ?? entry;
    const config = read();
    const fingerprint = httpRuntimeFingerprint(config);
    return { config, isCurrent: () => httpRuntimeFingerprint(read()) === fingerprint };
  }

  async prepareKibuyCliDefinition(
    serverName: string,
    entry: StoredServerConfig,
  ): ReturnType<ManagedCli['prepareKibuyCliDefinition']> {
    const published = await this.prepareHttpCliDefinition(serverName, entry);
    const config = this.#deps.parseCliConfig(serverName, published.config);
    if (!config) return undefined;
    const replacesCli = JSON.stringify(published.config.cli) !== JSON.stringify(entry.cli);
    return { config, replacesCli, isCurrent: published.isCurrent };
  }

  async clearAuthorization(serverName: string): Promise<void> {
    this.invalidateCliConnectorLifecycle(serverName);
    await this.#deps.clearAuthorization(serverName);
  }

  async #install(
    config: CliServerConfig,
    binding: CliIdentityBinding,
    assertCurrent: () => void,
  ): Promise<void> {
    const { runtime: getRuntime, bundles, healthCheck, platformKey } = this.#deps;
    const { serverName } = config;
    const report = (state: Omit<CliConnectorState, 'config'>): void => {
      this.#states().set(serverName, { ...state, config, binding });
      this.#changed.emit();
    };
    report({ status: 'pending' });
    try {
      const runtime = getRuntime();
      if (!runtime) throw new MarketError('CLI_RUNTIME_UNAVAILABLE');
      const bundle = await bundles.install(config, serverName);
      assertCurrent();
      if (!bundle) {
        report({ status: 'unsupported-platform', platformKey });
        return;
      }
      await checkHealth(bundle, healthCheck);
      assertCurrent();
      await runtime.publish(config, bundle, assertCurrent);
      assertCurrent();
      report({ status: 'ready', ...bundle });
    } catch (error) {
      // If the connector has changed, the state belongs to whoever changed it.
      assertCurrent();
      report({ status: 'failed', error: errorMessage(error) });
      throw error;
    }
  }

  #advance(serverName: string): void {
    const key = this.#keyOf(serverName);
    this.#lifecycleVersions.set(key, (this.#lifecycleVersions.get(key) ?? 0) + 1);
  }

  #states() {
    const { bindings, requireScope } = this.#deps;
    return bindings().currentStates(requireScope());
  }

  #keyOf(serverName: string): string {
    return JSON.stringify([this.#deps.requireScope().identityKey, serverName]);
  }
}

async function checkHealth(bundle: CliBundle, healthCheck: typeof runHealthCheck): Promise<void> {
  const { healthCheckArgs }: CliBundleManifest['runtime'] = bundle.manifest.runtime;
  const program = resolveBundleProgram(bundle);
  if (!program || !healthCheckArgs) return;
  const result = await healthCheck(program, healthCheckArgs);
  if (!result.ok) throw new Error(result.error);
}
