import type { FeatureScope } from '#main/lib/config/gates/feature-scope.ts';
import type { GateRegistry, GateResetReason } from '#main/lib/config/gates/gate-registry.ts';
import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { ConfigClient, ConfigFetchError, type ConfigValues } from './config-client.ts';
import {
  assertScopeCurrent,
  captureSession,
  type ConfigAccounts,
  createFeatureScope,
  readConfigAuthToken,
} from './feature-scope.ts';
import { ReadySignal } from './ready-signal.ts';
import type { ConfigServiceParams } from './service-params.ts';

export interface ConfigServiceDeps {
  accounts: ConfigAccounts;
  registry: GateRegistry;
  resolveParams: () => ConfigServiceParams;
  resolveConfigServiceClientVersion: () => string;
  fetch: NetworkFetch;
  /** Keeps the last values of each scope across restarts. Neither operation throws. */
  cache: {
    read: (scope: FeatureScope) => ConfigValues | undefined;
    write: (scope: FeatureScope, values: ConfigValues) => void;
  };
  log: CategoryLogger;
}

type ConfigRefreshResult =
  | { status: 'not_initialized' | 'success' }
  | { status: 'auth_pending' | 'failed'; error: unknown };

const clientType = 'devizovev';

/** Runs one client of the remote configuration service for the signed-in identity and feeds the gates from it. */
export class ConfigService {
  readonly #deps: ConfigServiceDeps;
  readonly #lifecycle = new KeyedMutex();
  readonly #restarting = new Emitter();
  readonly #clientChanged = new Emitter();
  readonly #unsubscribes: Dispose[] = [];
  /** Increases with every restart. Work from an earlier epoch stops at its next check. */
  #epoch = 0;
  #client: ConfigClient | undefined;

  /** Its payload is the scope that the response was confirmed for. */
  readonly ready: ReadySignal<FeatureScope>;
  /** Fires when a restart begins, for state that is derived from remote values but is not a gate. */
  readonly onRestart = this.#restarting.on;
  /** Fires when a client has started or ended. */
  readonly onClientChanged = this.#clientChanged.on;

  constructor(deps: ConfigServiceDeps) {
    this.#deps = deps;
    this.ready = new ReadySignal(deps.log);
  }

  getClientInstance(): ConfigClient | undefined {
    return this.#client;
  }

  /** Returns the scope of the signed-in account. A premium deployment has none. */
  readCurrentFeatureScope(): FeatureScope | undefined {
    const { accounts, resolveParams, resolveConfigServiceClientVersion } = this.#deps;
    if (accounts.getAuthRealm() === 'premiumIam') return undefined;
    const epoch = this.#epoch;
    const session = captureSession(accounts);
    const isCurrent = (): boolean => this.#epoch === epoch && session.isCurrent();
    return createFeatureScope(
      accounts,
      resolveParams(),
      resolveConfigServiceClientVersion(),
      isCurrent,
    );
  }

  /** Returns the gates to their defaults at once, then starts a client for the account that is signed in now. */
  restartConfigService(reason: GateResetReason = 'client-restart'): Promise<void> {
    const epoch = this.#supersede(reason);
    return this.#enqueueLifecycle(async () => {
      if (epoch === this.#epoch) await this.#stopConfigServiceInternal();
      if (epoch === this.#epoch) this.#initConfigServiceInternal();
    });
  }

  stopConfigService(reason: string): Promise<void> {
    this.#deps.log.info('Stopping config service', { reason });
    this.#supersede('client-restart');
    return this.#enqueueLifecycle(() => this.#stopConfigServiceInternal());
  }

  /** Fetches the values now. Never throws. */
  async refreshConfigService(): Promise<ConfigRefreshResult> {
    if (!this.#client) return { status: 'not_initialized' };
    try {
      await this.#client.refreshOrThrow();
      return { status: 'success' };
    } catch (error) {
      if (!(error instanceof ConfigFetchError)) {
        const message = 'refreshConfigService: unexpected non-SDK error thrown by refreshOrThrow';
        this.#deps.log.warn(message, error);
      }
      return classifyConfigRefreshError(error);
    }
  }

  /** Reads one value through a client of its own. Throws as soon as `signal` aborts or the scope ends. */
  async resolveConfigValueOnce(
    params: ConfigServiceParams,
    clientVersion: string,
    namespace: string,
    key: string,
    signal: AbortSignal,
    isCurrent: () => boolean,
  ): Promise<unknown> {
    const check = (): void => {
      signal.throwIfAborted();
      assertScopeCurrent(isCurrent);
    };
    check();
    const client = new ConfigClient({
      ...params,
      clientType,
      clientVersion,
      namespaces: [namespace],
      keys: [key],
      sse: { enabled: false },
      fetch: this.#deps.fetch,
      getAuthToken: async () => {
        check();
        return readConfigAuthToken(this.#deps.accounts).finally(check);
      },
    });
    let stopping: Promise<void> | undefined;
    const stop = (): void => void (stopping ??= client.stop());
    signal.addEventListener('abort', stop);
    try {
      await client.refreshOrThrow().finally(check);
      return client.getValue(namespace, key);
    } finally {
      signal.removeEventListener('abort', stop);
      stop();
      await stopping;
    }
  }

  #enqueueLifecycle(job: () => Promise<void>): Promise<void> {
    return this.#lifecycle.run('', job);
  }

  #supersede(reason: GateResetReason): number {
    this.#epoch += 1;
    this.#deps.registry.resetFeatureGateStates(reason);
    this.ready.resetConfigServiceReady();
    this.#restarting.emit();
    return this.#epoch;
  }

  #initConfigServiceInternal(): void {
    const { accounts, registry, cache, fetch } = this.#deps;
    const scope = this.readCurrentFeatureScope();
    const namespaces = registry.open(scope);
    if (!scope) return;
    // Whole namespaces are fetched, so that a gate in a module that loads later finds its value.
    const client = new ConfigClient({
      ...this.#deps.resolveParams(),
      clientType,
      clientVersion: scope.clientVersion,
      namespaces,
      sse: { enabled: true },
      cached: cache.read(scope),
      fetch,
      getAuthToken: scope.getAuthToken,
      tokens: accounts,
    });
    this.#client = client;
    this.#feedGates(client, scope);
    registry.seal({
      isConfirmed: (namespace) => client.isConfirmed(namespace),
      getValue: (namespace, key) => client.getValue(namespace, key),
      watch: (namespace) => client.watch(namespace),
    });
    client.start();
    this.#clientChanged.emit();
  }

  #feedGates(client: ConfigClient, scope: FeatureScope): void {
    const { registry, cache, log } = this.#deps;
    let isFailing = false;
    this.#unsubscribes.push(
      client.onFetchError((error) => {
        if (!scope.isCurrent() || isFailing) return;
        isFailing = true;
        log.warn('Failed to fetch the remote configuration', { error: error.message });
        registry.reportFetchError();
      }),
      client.onFetched((values) => {
        if (!scope.isCurrent()) return;
        cache.write(scope, values);
        registry.dispatch();
        if (isFailing) registry.reportFetchRecovered();
        isFailing = false;
        if (!this.ready.isReady) this.ready.fireConfigServiceReady(scope.isCurrent, scope);
      }),
    );
  }

  async #stopConfigServiceInternal(): Promise<void> {
    const { registry, log } = this.#deps;
    const client = this.#client;
    this.#client = undefined;
    if (client) this.#clientChanged.emit();
    registry.unsealRegistry();
    for (const unsubscribe of this.#unsubscribes.splice(0)) {
      try {
        unsubscribe();
      } catch (error) {
        log.warn('Error removing config service listener', { error: errorMessage(error) });
      }
    }
    await client?.stop().then(
      () => log.info('Config service stopped'),
      (error: unknown) => log.warn('Error stopping config service', { error: errorMessage(error) }),
    );
  }
}

function classifyConfigRefreshError(error: unknown): ConfigRefreshResult {
  const isAuthPending = error instanceof ConfigFetchError && error.isAuthPending;
  return { status: isAuthPending ? 'auth_pending' : 'failed', error };
}
