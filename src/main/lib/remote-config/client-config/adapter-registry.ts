import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ProfileProjection } from './adapters/profile-projection.ts';
import type {
  CacheScope,
  ClientConfig,
  IdentityContext,
  PayloadKind,
} from './sources/source-strategy.ts';

export type Prepared<Value> = { ok: true; value: Value } | { ok: false; reason: string };

export interface PrepareContext extends Pick<IdentityContext, 'orgId' | 'edition'> {
  payloadKind: PayloadKind;
  profileProjection?: ProfileProjection;
  generation: number;
  serverVersion?: number;
}

/** Takes one feature's share of the primary source's document. */
export interface ClientConfigAdapter<Value = unknown> {
  /** Validates and converts the share without changing anything. */
  prepare(config: ClientConfig, context: PrepareContext): Prepared<Value>;
  /** Returns false if the feature refuses the value. */
  apply(value: Value, context: PrepareContext): boolean;
  /** Called when an identity begins, before any value. */
  activate?(context: IdentityContext): void;
  reset(): void;
}

/** "stale" means that the value is from the cache or that its last refresh failed. */
export type ModulePhase = 'loading' | 'ready' | 'stale' | 'unavailable' | 'not-applicable';

export interface ModuleState<Value> {
  phase: ModulePhase;
  scope: CacheScope;
  /** Absent until a value has arrived. */
  value?: Value;
}

/** Declares a module that is refreshed on its own, in a lane. */
export interface ModuleRegistration<Value = unknown> {
  sourceId: string;
  moduleKey: string;
  syncMode: 'pull-primary' | 'push-primary-with-pull-fallback' | 'push-only';
  refreshPolicy: {
    /** How long a push is awaited before the module is pulled. */
    requestTimeoutMs: number;
    minimumAttemptIntervalMs?: number;
    /** The delays after consecutive failures. The last one repeats. */
    failureRetryDelaysMs: readonly number[];
  };
  cachePolicy: {
    persistence: 'module-table' | 'memory';
    /** A value that the server has not confirmed for this long becomes unavailable. */
    maxAgeMs?: number;
  };
  isApplicable?(scope: CacheScope): boolean;
  /** Receives null if the source holds nothing for the module. */
  prepare(raw: unknown): Prepared<Value>;
  /** Returns a payload that `prepare` turns into the same value. By default it is the value itself. */
  serialize?(value: Value): unknown;
  /** Receives every state, and undefined when the identity ends. */
  onState(state: ModuleState<Value> | undefined): void;
}

/** Applies a prepared document to one adapter each. */
export type PreparedConfig = readonly (() => boolean)[];

/** Lists the features that consume the client configuration. */
export class ClientConfigAdapterRegistry {
  readonly #log: CategoryLogger;
  readonly #adapters: ClientConfigAdapter[] = [];
  readonly #modules: ModuleRegistration[] = [];
  readonly #moduleStates = new Map<ModuleRegistration, ModuleState<unknown>>();
  #isSealed = false;

  constructor(deps: { log: CategoryLogger }) {
    this.#log = deps.log;
  }

  register(adapter: ClientConfigAdapter): void {
    this.#assertOpen();
    this.#adapters.push(adapter);
  }

  registerModule(registration: ModuleRegistration): void {
    this.#assertOpen();
    this.#modules.push(registration);
  }

  seal(): void {
    this.#isSealed = true;
  }

  modulesOf(sourceId: string): ModuleRegistration[] {
    return this.#modules.filter((registration) => registration.sourceId === sourceId);
  }

  /** Prepares the document for every adapter. One invalid module rejects all of it. */
  prepare(config: ClientConfig, context: PrepareContext): Prepared<PreparedConfig> {
    const steps: (() => boolean)[] = [];
    for (const adapter of this.#adapters) {
      const prepared = adapter.prepare(config, context);
      if (!prepared.ok) return prepared;
      steps.push(() => adapter.apply(prepared.value, context));
    }
    return { ok: true, value: steps };
  }

  apply(prepared: PreparedConfig): boolean {
    return prepared.every((step) => this.#attempt('apply', step));
  }

  /** Also repeats the states of the modules, because an adapter that starts again has lost what they told it. */
  activate(context: IdentityContext): boolean {
    const isActive = this.#adapters.every((adapter) =>
      this.#attempt('activate', () => adapter.activate?.(context)),
    );
    for (const [registration, state] of this.#moduleStates) {
      this.publishModuleState(registration, state);
    }
    return isActive;
  }

  reset(): void {
    for (const adapter of this.#adapters) this.#attempt('reset', () => adapter.reset());
  }

  /** Returns whether the module can run for the scope. */
  activateModule(registration: ModuleRegistration, scope: CacheScope): boolean {
    return this.publishModuleState(registration, { phase: 'loading', scope });
  }

  publishModuleState(registration: ModuleRegistration, state?: ModuleState<unknown>): boolean {
    if (state) this.#moduleStates.set(registration, state);
    else this.#moduleStates.delete(registration);
    return this.#attempt('publish', () => registration.onState(state));
  }

  serializeModule(registration: ModuleRegistration, value: unknown): unknown {
    return registration.serialize ? registration.serialize(value) : value;
  }

  resetModules(): void {
    for (const registration of this.#modules) this.publishModuleState(registration);
  }

  #attempt(action: string, step: () => boolean | void): boolean {
    try {
      return step() !== false;
    } catch (error) {
      this.#log.error(`Failed to ${action} client config`, { error: errorMessage(error) });
      return false;
    }
  }

  #assertOpen(): void {
    if (this.#isSealed) throw new Error('The client config adapter registry is sealed');
  }
}
