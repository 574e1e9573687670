import { isIdentityHostScopeCurrent } from '#main/auth/identity/host-scope.ts';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { EffectiveProxy, ProxySnapshot } from '#main/lib/network/proxy/proxy-snapshot.ts';
import { summarizeProxy } from '#main/lib/network/transport/proxy-address.ts';
import { workerTools } from '#shared/app-connectors/worker-protocol.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ConnectorWorker } from './connector-worker.ts';

type WorkerClient = Pick<ConnectorWorker, 'callInternalTool' | 'isLost'>;

interface Deps {
  /** The service's name in messages, such as "Google". */
  label: string;
  /** Whether the worker's requests use the application's proxy. */
  followsProxy: () => boolean;
  effectiveProxy: Pick<EffectiveProxy, 'current' | 'onChange'>;
  log: CategoryLogger;
}

const proxyTimeoutMs = 10_000;

/** Keeps a worker's requests on the application's proxy. */
export class WorkerProxy {
  readonly #deps: Deps;
  #worker: WorkerClient | undefined;
  #unsubscribe: Dispose | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Passes each change of the proxy on to the worker, while the identity is current. */
  ensureProxySubscription(scope: LocalIdentityScope): void {
    const { followsProxy, effectiveProxy, label, log } = this.#deps;
    this.stop();
    if (!followsProxy()) return;
    this.#unsubscribe = effectiveProxy.onChange(async (snapshot) => {
      if (!isIdentityHostScopeCurrent(scope)) return;
      await runWithChatIdentityScope(scope, () => this.#applyProxyChangeToActiveWorker(snapshot));
    });
    log.debug(`${label} worker proxy subscription registered`);
  }

  /** Gives a new worker the current proxy. It gets later changes in place of the worker before it. */
  async attach(worker: WorkerClient): Promise<void> {
    const { followsProxy, effectiveProxy } = this.#deps;
    this.#worker = worker;
    if (!followsProxy()) return;
    await this.#applyProxySnapshotToClient(worker, effectiveProxy.current, 'start');
  }

  stop(): void {
    this.#unsubscribe?.();
    this.#unsubscribe = undefined;
  }

  async #applyProxyChangeToActiveWorker(
    snapshot: ProxySnapshot & { reason: string },
  ): Promise<void> {
    const { label, log } = this.#deps;
    const { source, proxyUrl, reason } = snapshot;
    const worker = this.#worker;
    if (!worker || worker.isLost) {
      const data = { reason, source, hasProxy: proxyUrl !== undefined };
      log.debug(`Skipping ${label} worker proxy update because worker is not active`, data);
      return;
    }
    try {
      await this.#applyProxySnapshotToClient(worker, snapshot, reason);
      log.info(`${label} worker proxy updated`, { reason, source });
    } catch (error) {
      log.warn(`Failed to update ${label} worker proxy`, { error: errorMessage(error) });
    }
  }

  async #applyProxySnapshotToClient(
    client: WorkerClient,
    { source, proxyUrl, noProxy }: ProxySnapshot,
    reason: string,
  ): Promise<void> {
    const { label, log } = this.#deps;
    const summary = { reason, source, ...summarizeProxy(proxyUrl) };
    log.debug(`Applying ${label} worker proxy snapshot`, summary);
    const { reply } = await client.callInternalTool(
      workerTools.APPLY_PROXY,
      { source, proxyUrl, noProxy, reason },
      { timeoutMs: proxyTimeoutMs },
    );
    if (reply.success !== false) return;
    const failure = typeof reply.error === 'string' && reply.error;
    throw new Error(failure || `Failed to apply ${label} worker proxy`);
  }
}
