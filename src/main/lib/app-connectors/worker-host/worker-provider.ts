import type { Tool } from '@modelcontextprotocol/client';
import { isIdentityHostScopeCurrent } from '#main/auth/identity/host-scope.ts';
import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import type { IdentityConnectorConfigStore } from '#main/lib/mcp/connectors/connector-store.ts';
import type { McpClientPool } from '#main/lib/mcp/servers/client-pool.ts';
import type { ToolCallOptions } from '#main/lib/mcp/servers/pool-client.ts';
import {
  type ProviderBinding,
  type ProviderClient,
  registerProviderClient,
} from '#main/lib/mcp/servers/provider-clients.ts';
import type { EffectiveProxy } from '#main/lib/network/proxy/proxy-snapshot.ts';
import { workerTools } from '#shared/app-connectors/worker-protocol.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import { isSameIdentityScope, type LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ConnectorRecord } from '#shared/mcp/connector.ts';
import { ensureProviderRecord } from '../provider-record.ts';
import type { ConnectorWorker } from './connector-worker.ts';
import type { ProviderCredentials } from './provider-credentials.ts';
import { WorkerProxy } from './worker-proxy.ts';

/** What tells one worker connector from another. */
export interface WorkerDefinition {
  /** The connector's name, which is also its id. */
  name: string;
  /** The service's name in messages, such as "Google". */
  label: string;
  /** Whether the worker's requests use the application's proxy. */
  followsProxy: () => boolean;
  /** Returns the failure for an internal tool that reports an error, if that ends the call. */
  internalFailure?: () => Error;
  /** Extracts what is stored from the worker's snapshot. Null means signed out. */
  toCredential: (snapshot: Record<string, unknown>) => unknown;
}

interface Deps {
  definition: WorkerDefinition;
  store: IdentityConnectorConfigStore;
  pool: Pick<McpClientPool, 'registerIdentityExternalClient' | 'instances'>;
  credentials: ProviderCredentials;
  startWorker: (
    scope: LocalIdentityScope,
    record: ConnectorRecord,
    signal: AbortSignal,
  ) => Promise<ConnectorWorker>;
  /** Returns the OAuth client and the folders that a new worker needs. */
  readRuntime: (scope: LocalIdentityScope) => Record<string, unknown>;
  effectiveProxy: Pick<EffectiveProxy, 'current' | 'onChange'>;
  /** Returns the tools that agents may see now. */
  getAllowedTools: (tools: readonly Tool[]) => readonly Tool[];
  log: CategoryLogger;
}

/**
 * Runs a connector's worker for one identity at a time, keeps its sign-in stored, and offers its tools to agents. A
 * worker that has ended comes back with the next call.
 */
export class WorkerProvider {
  readonly #deps: Deps;
  readonly #starting = new SingleFlight<AbortSignal, ConnectorWorker>();
  readonly #syncing = new SingleFlight<ConnectorWorker, void>();
  readonly #proxy: WorkerProxy;
  #active: ConnectorWorker | undefined;
  /** Ends with `unregister`, and with it the workers that are still starting and the calls that come too late. */
  #lifetime = new AbortController();

  constructor(deps: Deps) {
    this.#deps = deps;
    const { definition, effectiveProxy, log } = deps;
    this.#proxy = new WorkerProxy({ ...definition, effectiveProxy, log });
  }

  isRegistered(scope: LocalIdentityScope): boolean {
    return this.#active !== undefined && isSameIdentityScope(this.#active.scope, scope);
  }

  /** Starts the worker and offers its tools, unless it runs already for this identity. */
  async ensureReady(scope: LocalIdentityScope): Promise<void> {
    assertLocalIdentityScope(scope);
    if (this.#active && !this.isRegistered(scope)) await this.unregister();
    this.#proxy.ensureProxySubscription(scope);
    await this.#ensureWorker(scope, this.#lifetime.signal);
  }

  /** Returns the stored sign-in, or null. */
  getStoredAuth(scope: LocalIdentityScope): unknown {
    const { store, credentials, definition } = this.#deps;
    return store.byName(scope, definition.name) ? credentials.read(scope, definition.name) : null;
  }

  saveAuth(scope: LocalIdentityScope, auth: unknown): void {
    const { store, credentials, definition } = this.#deps;
    if (!store.byName(scope, definition.name)) {
      throw new CodedError('IDENTITY_PROVIDER_NOT_INSTALLED');
    }
    credentials.write(scope, definition.name, auth);
  }

  deleteStoredAuth(scope: LocalIdentityScope): void {
    this.#deps.credentials.delete(scope, this.#deps.definition.name);
  }

  /**
   * Calls a tool that controls the worker. An answer that comes after the identity or the worker has changed is
   * refused, even if the call succeeded.
   */
  async callInternalTool(
    name: string,
    input: Record<string, unknown> = {},
    options: { timeoutMs?: number; signal?: AbortSignal } = {},
  ): Promise<Record<string, unknown>> {
    const { definition, log } = this.#deps;
    const worker = this.#active;
    if (!worker || worker.isLost) throw new Error(`${definition.label} worker is not available`);
    log.debug(`Calling ${definition.label} internal worker tool`, { name });
    try {
      const { reply, isError } = await worker.callInternalTool(name, input, options);
      if (this.#active !== worker || !isIdentityHostScopeCurrent(worker.scope)) {
        throw new CodedError('IDENTITY_PROVIDER_INSTANCE_STALE');
      }
      log.debug(`${definition.label} internal worker tool completed`, { name });
      if (isError && definition.internalFailure) throw definition.internalFailure();
      return reply;
    } catch (error) {
      const data = { name, error: errorMessage(error) };
      log.warn(`${definition.label} internal worker tool failed`, data);
      throw error;
    }
  }

  /** Stores the sign-in if the worker has renewed it. Calls at the same time share one run. */
  syncAuthAfterToolCall(reason = 'tool-call'): Promise<void> {
    const { definition, log } = this.#deps;
    const worker = this.#active;
    if (!worker) {
      const message = 'post tool-call auth sync because worker is not active';
      log.debug(`Skipping ${definition.label} ${message}`, { reason });
      return Promise.resolve();
    }
    return this.#syncing.run(worker, async () => {
      const snapshot = await this.callInternalTool(workerTools.EXPORT_AUTH_SNAPSHOT, {
        consume: false,
      });
      if (snapshot.dirty !== true) return;
      this.#storeSnapshot(worker.scope, snapshot);
      // Taken only now, so that a failed write is repeated after the next call.
      const taken = await this.callInternalTool(workerTools.EXPORT_AUTH_SNAPSHOT, {
        consume: true,
      });
      if (taken.revision !== snapshot.revision) this.#storeSnapshot(worker.scope, taken);
    });
  }

  #storeSnapshot(scope: LocalIdentityScope, snapshot: Record<string, unknown>): void {
    const auth = this.#deps.definition.toCredential(snapshot);
    if (auth === null) this.deleteStoredAuth(scope);
    else this.saveAuth(scope, auth);
  }

  /** Takes the tools away from agents and ends the worker, also one that is still starting. */
  async unregister(): Promise<void> {
    const { definition, pool, log } = this.#deps;
    const worker = this.#active;
    this.#active = undefined;
    this.#lifetime.abort(new CodedError('IDENTITY_PROVIDER_INSTANCE_STALE'));
    this.#lifetime = new AbortController();
    this.#proxy.stop();
    await pool.instances.removeExternalClient(definition.name);
    if (!worker) return;
    await worker.close();
    log.info(`${definition.label} worker unregistered`);
  }

  /** Returns the running worker, and starts it first if it has ended. */
  async #ensureWorker(scope: LocalIdentityScope, lifetime: AbortSignal): Promise<ConnectorWorker> {
    lifetime.throwIfAborted();
    const worker = this.#active;
    if (worker && !worker.isLost) return worker;
    return this.#starting.run(lifetime, () => this.#start(scope, lifetime));
  }

  async #start(scope: LocalIdentityScope, lifetime: AbortSignal): Promise<ConnectorWorker> {
    const { definition, store, startWorker, log } = this.#deps;
    // Agents see this name in front of each tool. A blank would lengthen it by a digest.
    const displayName = definition.label.replaceAll(' ', '');
    const record = ensureProviderRecord(store, scope, definition.name, displayName);
    const isRestart = this.isRegistered(scope);
    const worker = await startWorker(scope, record, lifetime);
    try {
      assertLocalIdentityScope(scope);
      await this.#proxy.attach(worker);
      await this.#hydrateWorkerRuntime(worker, lifetime);
      assertLocalIdentityScope(scope);
      lifetime.throwIfAborted();
      this.#active = worker;
      if (!isRestart) await this.#register(scope, record, worker, lifetime);
      lifetime.throwIfAborted();
      log.info(`${definition.label} worker ready`, { isRestart });
      return worker;
    } catch (error) {
      if (this.#active === worker) this.#active = undefined;
      await worker.close();
      throw error;
    }
  }

  /** Gives a new worker the stored sign-in and what else it needs for its requests. */
  async #hydrateWorkerRuntime(worker: ConnectorWorker, signal: AbortSignal): Promise<void> {
    const { definition, readRuntime, log } = this.#deps;
    const token = this.getStoredAuth(worker.scope);
    const hydration = { ...readRuntime(worker.scope), token };
    const { reply } = await worker.callInternalTool(workerTools.HYDRATE_RUNTIME, hydration, {
      signal,
    });
    if (reply.success === false) {
      const reason = typeof reply.error === 'string' && reply.error;
      throw new Error(reason || `Failed to hydrate ${definition.label} worker runtime`);
    }
    log.info(`${definition.label} worker runtime hydrated`, { hasToken: token !== null });
  }

  #register(
    scope: LocalIdentityScope,
    { connectorId, configRevision }: ConnectorRecord,
    { tools }: ConnectorWorker,
    lifetime: AbortSignal,
  ): Promise<void> {
    const { definition, store, pool, getAllowedTools } = this.#deps;
    const call = async (
      name: string,
      input: Record<string, unknown>,
      signal: AbortSignal,
      options?: ToolCallOptions,
    ) => {
      const worker = await this.#ensureWorker(scope, lifetime);
      const started = Date.now();
      try {
        return await worker.callTool(name, input, signal, options);
      } catch (error) {
        const data = { name, durationMs: Date.now() - started, error: errorMessage(error) };
        this.#deps.log.warn(`${definition.label} tool call failed`, data);
        if (signal.aborted) throw error;
        const isHanging = isTimeout(error);
        if (!worker.isLost && !isHanging) throw error;
        // The next call starts another one.
        void worker.close();
        const fate = isHanging ? 'did not answer' : 'stopped unexpectedly';
        const advice = 'Check whether the call took effect before you repeat it.';
        throw new Error(`The ${definition.label} connector ${fate}. ${advice}`, { cause: error });
      }
    };
    const client: ProviderClient = {
      name: definition.name,
      status: 'connected',
      // Every call goes through `executeTool`.
      client: { callTool: () => Promise.reject(new Error('Use executeTool')) },
      tools,
      hasTrustedAnnotations: true,
      executeTool: call,
      getAllowedTools: () => [...getAllowedTools(tools)],
      onAfterToolCall: () => {
        this.syncAuthAfterToolCall().catch(() => {
          // It has been logged, and the next call tries again.
        });
      },
    };
    const binding: ProviderBinding = { scope, connectorId, configRevision };
    return registerProviderClient(client, binding, {
      requireScope: () => scope,
      store,
      pool,
    });
  }
}

function isTimeout(error: unknown): boolean {
  return error instanceof Error && /time(d )?out/i.test(error.message);
}
