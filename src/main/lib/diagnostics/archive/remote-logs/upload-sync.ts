import type { AuthManager } from '#main/auth/auth-manager.ts';
import type { GatewayEvent } from '#main/lib/device-sync/gateway/device-gateway-client.ts';
import { onGatewaySyncEvent } from '#main/lib/device-sync/gateway/push-dispatch.ts';
import { backoffDelay } from '#shared/async/backoff.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { DEVICE_STREAM, UPLOAD_LOGS_EVENT } from '#shared/device-sync/push-pack.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import {
  bindingOf,
  DeviceLogUploadCommandError,
  maxPreparationFailures,
  type RemoteLogCollectionService,
  type RequestContext,
} from './remote-log-collection.ts';
import type { LogRequestRecord, LogRequestStore } from './request-store.ts';
import { commandRequestId, decodeDeviceLogUploadCommand, isForPlatform } from './upload-command.ts';

interface Deps {
  service: Pick<RemoteLogCollectionService, 'prepareDeviceCommand' | 'isBusy'>;
  requests: LogRequestStore;
  /** Throws while nobody is signed in. */
  getContext: () => RequestContext;
  /** Returns whether the user lets the service have the logs. */
  askUser: (assertActive: () => void) => Promise<boolean>;
  firstRetryMs?: number;
  now?: () => number;
  log: CategoryLogger;
}

const commandLifetimeMs = 24 * 60 * 60_000;
const longestRetryMs = 30 * 60_000;

/** Carries out the commands by which the service asks this computer for its logs, each once and if the user agrees. */
export class DeviceLogUploadSync {
  readonly #deps: Deps;
  readonly #now: () => number;
  readonly #abandoned = new Set<string>();
  #run: { isStopped: boolean } | undefined;
  #retry: NodeJS.Timeout | undefined;
  #failures = 0;

  constructor(deps: Deps) {
    this.#deps = deps;
    this.#now = deps.now ?? Date.now;
  }

  /** Stores the commands that the gateway pushes, until disposed. A command that cannot be stored is pushed again. */
  followPushes(): Dispose {
    return onGatewaySyncEvent(DEVICE_STREAM, {
      retryOnFailure: true,
      listener: ({ eventType, eventKey, data }) => {
        if (eventType !== UPLOAD_LOGS_EVENT) return;
        if (this.#store(eventKey, data)) void this.reconcile().catch(() => {});
      },
    });
  }

  /** Carries out the commands that wait for the signed-in account. Throws if there are some while nobody is signed in. */
  async reconcile(): Promise<void> {
    if (this.#deps.requests.isEmpty) return;
    const context = this.#deps.getContext();
    if (this.#run && !this.#run.isStopped) return;
    const run = { isStopped: false };
    this.#run = run;
    clearTimeout(this.#retry);
    try {
      for (;;) {
        const record = run.isStopped ? undefined : this.#findNext(context);
        if (!record) return;
        await this.#carryOut(record, context);
      }
    } catch (error) {
      if (run.isStopped) return;
      this.#deps.log.warn('Failed to upload logs', { error: errorMessage(error) });
      const delays = { firstMs: this.#deps.firstRetryMs ?? 10_000, maxMs: longestRetryMs };
      const again = (): void => void this.reconcile().catch(() => {});
      this.#retry = setTimeout(again, backoffDelay(this.#failures++, delays)).unref();
    } finally {
      if (this.#run === run) this.#run = undefined;
    }
  }

  /** Ends the work. What is not done goes on at the next reconciliation. */
  stop(): void {
    if (this.#run) this.#run.isStopped = true;
    clearTimeout(this.#retry);
    this.#failures = 0;
  }

  /** Returns whether there is something to do. */
  #store(identifier: string, data: Uint8Array): boolean {
    const { requests, getContext, log } = this.#deps;
    const decoded = decodeDeviceLogUploadCommand(identifier, data);
    if (!decoded) {
      log.warn('Ignored an invalid request for logs');
      return false;
    }
    const { identifier: _, ...syncCommand } = decoded;
    const { userId, owner, endpoint, assertActive } = getContext();
    if (syncCommand.uid !== userId || !isForPlatform(syncCommand)) return false;
    const requestId = commandRequestId(syncCommand, owner);
    if (requests.get(requestId, owner)) return true;
    const request = {
      requestId,
      targetUid: userId,
      requestedAt: new Date(this.#now()).toISOString(),
      expiresAt: new Date(this.#now() + commandLifetimeMs).toISOString(),
    };
    const binding = bindingOf(request);
    const record = { request, binding, owner, endpoint, syncCommand, preparationAttempts: 0 };
    requests.save(record, assertActive);
    return true;
  }

  #findNext({ owner }: RequestContext): LogRequestRecord | undefined {
    return this.#deps.requests
      .listWaitingCommands(owner, this.#now())
      .find(
        ({ request, preparationFailures = 0 }) =>
          !this.#abandoned.has(request.requestId) &&
          preparationFailures < maxPreparationFailures &&
          this.#now() < Date.parse(request.expiresAt),
      );
  }

  async #carryOut(found: LogRequestRecord, context: RequestContext): Promise<void> {
    const { service, requests, askUser, log } = this.#deps;
    const { preparationAttempts = 0 } = found;
    if (preparationAttempts === 0 && !(await askUser(context.assertActive))) {
      const preparationFailures = maxPreparationFailures;
      const refused = { ...found, failure: 'PREPARATION_FAILED' as const, preparationFailures };
      requests.save(refused, context.assertActive);
      return;
    }
    if (service.isBusy) throw new Error('Other logs are being collected');
    const record = { ...found, preparationAttempts: preparationAttempts + 1 };
    requests.save(record, context.assertActive);
    try {
      await service.prepareDeviceCommand(record, context);
      this.#failures = 0;
    } catch (error) {
      if (!(error instanceof DeviceLogUploadCommandError) || error.isRetryable) throw error;
      log.warn('Gave up a request for logs', { code: error.code });
      this.#abandoned.add(record.request.requestId);
    }
  }
}

type Accounts = Pick<
  AuthManager,
  | 'onAuthContextChanged'
  | 'onAuthContextCleared'
  | 'onAuthExpired'
  | 'onAuthLoginCompleted'
  | 'onIdentityCalibrated'
  | 'onLocalIdentityStatusChanged'
>;

/** Reconciles the uploads whenever an account or the gateway is ready, and stops them when the account leaves. */
export function bindDeviceLogUploadSyncLifecycle(
  auth: Accounts,
  sync: Pick<DeviceLogUploadSync, 'reconcile' | 'stop'>,
  onGatewayEvent: (listener: (event: GatewayEvent) => void) => Dispose,
  log: CategoryLogger,
): Dispose {
  const stop = (): void => sync.stop();
  const reconcile = (): void => {
    sync.reconcile().catch(() => {
      log.warn('Device log Sync unavailable', { code: 'DEVICE_LOG_SYNC_UNAVAILABLE' });
    });
  };
  const stops = [
    auth.onIdentityCalibrated(reconcile),
    auth.onAuthLoginCompleted(reconcile),
    auth.onLocalIdentityStatusChanged(reconcile),
    auth.onAuthContextChanged(({ reason }) => (reason === 'logout' ? stop() : reconcile())),
    auth.onAuthContextCleared(stop),
    auth.onAuthExpired(stop),
    onGatewayEvent(({ kind }) => {
      if (kind === 'registered' || kind === 'state') reconcile();
    }),
  ];
  reconcile();
  return () => {
    disposeAll(stops);
    stop();
  };
}
