import { sha256Hex } from '#main/lib/system/digest.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import type { FeedbackDeliveryState } from '#shared/diagnostics/feedback-timeline.ts';
import type { LogRequest, LogRequestRecord, LogRequestStore } from './request-store.ts';
import type { UploadCommand } from './upload-command.ts';

/** The account for which a request is handled. */
export interface RequestContext {
  /** Throws once another account is signed in. */
  assertActive: () => void;
  userId: string;
  owner: string;
  endpoint: string;
}

/** The part of a feedback delivery that answers a request. */
export interface LogDelivery {
  state: FeedbackDeliveryState;
  endpoint: string;
  /** JSON with the binding of the request. */
  extra?: string;
  url?: string;
}

export interface LogRequestResponse {
  request: LogRequest;
  state: FeedbackDeliveryState | 'preparing' | 'failed';
  status: number;
  code?: string;
  url?: string;
}

interface Deps {
  requests: Pick<LogRequestStore, 'get' | 'save'>;
  getContext: () => RequestContext;
  getDelivery: (requestId: string, owner: string) => Promise<LogDelivery | undefined>;
  collect: (
    request: LogRequest,
    checkActive: () => void,
    command?: UploadCommand,
  ) => Promise<{ zipPath: string; cleanup: () => Promise<void> }>;
  /** Resolves once the delivery has its own copy of the archive. */
  enqueue: (
    request: LogRequest,
    zipPath: string,
    binding: string,
    checkActive: () => void,
    command?: UploadCommand,
  ) => Promise<void>;
  now?: () => number;
  log: CategoryLogger;
}

type CommandErrorCode =
  | 'PREPARATION_FAILED'
  | 'PERSISTENCE_UNAVAILABLE'
  | 'PREPARATION_RETRY_EXHAUSTED'
  | 'LOCAL_ACCEPTANCE_EXPIRED'
  | 'COMMAND_CONFLICT';

const retryableCodes: ReadonlySet<CommandErrorCode> = new Set([
  'PREPARATION_FAILED',
  'PERSISTENCE_UNAVAILABLE',
]);

/** Says why a pushed command was not carried out. */
export class DeviceLogUploadCommandError extends CodedError {
  readonly isRetryable: boolean;

  constructor(code: CommandErrorCode, cause?: unknown) {
    super(code, { cause });
    this.isRetryable = retryableCodes.has(code);
  }
}

export const maxPreparationFailures = 5;
const longestRequestMs = 7 * 24 * 60 * 60_000;
const clockToleranceMs = 5 * 60_000;

/** Returns the digest by which repetitions of a request are recognised. */
export function bindingOf({ requestId, targetUid, requestedAt, expiresAt }: LogRequest): string {
  return sha256Hex(JSON.stringify([requestId, targetUid, requestedAt, expiresAt]));
}

/** Collects the logs of this computer when one of the user's other devices or the service asks for them. */
export class RemoteLogCollectionService {
  readonly #deps: Deps;
  readonly #now: () => number;
  #preparing: { requestId: string; binding: string } | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
    this.#now = deps.now ?? Date.now;
  }

  /** Whether an archive is being collected. Another one has to wait. */
  get isBusy(): boolean {
    return this.#preparing !== undefined;
  }

  /** Answers a request. The first answer comes before the archive is there, so the caller asks again. */
  async accept(request: LogRequest): Promise<LogRequestResponse> {
    if (!this.#hasValidTimes(request)) {
      return { request, state: 'failed', status: 400, code: 'INVALID_REQUEST_TIME' };
    }
    const context = this.#deps.getContext();
    // The logs tell of whoever is signed in.
    if (request.targetUid !== context.userId) {
      return { request, state: 'failed', status: 403, code: 'ACCOUNT_MISMATCH' };
    }
    const existing = await this.existing(request, context);
    context.assertActive();
    if (existing) return existing;
    if (this.#hasExpired(request)) {
      return { request, state: 'expired', status: 410, code: 'REQUEST_EXPIRED' };
    }
    if (this.#preparing) {
      return { request, state: 'needs-attention', status: 429, code: 'COLLECTOR_BUSY' };
    }
    const { owner, endpoint } = context;
    const record = { request, binding: bindingOf(request), owner, endpoint };
    this.#deps.requests.save(record, context.assertActive);
    void this.prepare(record, context).catch((error: unknown) => {
      this.#deps.log.warn('Failed to collect logs for another device', {
        error: errorMessage(error),
      });
    });
    return { request, state: 'preparing', status: 202 };
  }

  /** Returns the answer to a request that was accepted before. Throws if another one had the same id. */
  async existing(
    request: LogRequest,
    context: RequestContext,
  ): Promise<LogRequestResponse | undefined> {
    const { requestId } = request;
    const binding = bindingOf(request);
    const record = this.#deps.requests.get(requestId, context.owner);
    const delivery = await this.#deps.getDelivery(requestId, context.owner);
    context.assertActive();
    const running = this.#preparing?.requestId === requestId ? this.#preparing : undefined;
    if ([record, running].some((known) => known && known.binding !== binding)) throw conflict();
    if (delivery) {
      if (!isDeliveryOf(delivery, binding, context)) throw conflict();
      const { state, url } = delivery;
      const code = state === 'needs-attention' ? { code: 'DELIVERY_NEEDS_ATTENTION' } : {};
      return { request, state, status: 200, ...code, ...(url !== undefined && { url }) };
    }
    if (record?.failure) {
      const state = record.failure === 'REQUEST_EXPIRED' ? 'expired' : 'failed';
      return { request, state, status: 200, code: record.failure };
    }
    return running && { request, state: 'preparing', status: 202 };
  }

  /** Collects the archive and hands it to the delivery. Without a command, a failure is stored as the answer. */
  async prepare(
    record: LogRequestRecord,
    context: RequestContext,
    forCommand = false,
  ): Promise<void> {
    const { request, binding, syncCommand } = record;
    const checkActive = (): void => {
      context.assertActive();
      if (this.#hasExpired(request)) throw new CodedError('REMOTE_LOG_REQUEST_EXPIRED');
    };
    const preparing = { requestId: request.requestId, binding };
    this.#preparing = preparing;
    let archive: Awaited<ReturnType<Deps['collect']>> | undefined;
    try {
      checkActive();
      archive = await this.#deps.collect(request, checkActive, syncCommand);
      checkActive();
      await this.#deps.enqueue(request, archive.zipPath, binding, checkActive, syncCommand);
      context.assertActive();
    } catch (error) {
      if (forCommand) {
        const code = archive ? 'PERSISTENCE_UNAVAILABLE' : 'PREPARATION_FAILED';
        throw new DeviceLogUploadCommandError(code, error);
      }
      await this.#storeFailure(record, context);
      throw error;
    } finally {
      await archive?.cleanup().catch((error: unknown) => {
        this.#deps.log.warn('Failed to delete collected logs', { error: errorMessage(error) });
      });
      if (this.#preparing === preparing) this.#preparing = undefined;
    }
  }

  /** Carries out a pushed command. Throws a `DeviceLogUploadCommandError` unless the archive was handed over. */
  async prepareDeviceCommand(record: LogRequestRecord, context: RequestContext): Promise<void> {
    const error = await this.prepare(record, context, true).then(
      () => undefined,
      (reason: unknown) => reason,
    );
    context.assertActive();
    if (await this.confirmCommandHandoff(record, context)) return;
    if (this.#hasExpired(record.request)) {
      throw new DeviceLogUploadCommandError('LOCAL_ACCEPTANCE_EXPIRED', error);
    }
    if (error instanceof DeviceLogUploadCommandError && error.code === 'PERSISTENCE_UNAVAILABLE') {
      throw error;
    }
    const preparationFailures = (record.preparationFailures ?? 0) + 1;
    const failed = { ...record, failure: 'PREPARATION_FAILED' as const, preparationFailures };
    this.#deps.requests.save(failed, context.assertActive);
    const isExhausted = preparationFailures >= maxPreparationFailures;
    throw new DeviceLogUploadCommandError(
      isExhausted ? 'PREPARATION_RETRY_EXHAUSTED' : 'PREPARATION_FAILED',
      error,
    );
  }

  /** Returns whether the delivery has the archive of a command, and notes that. */
  async confirmCommandHandoff(record: LogRequestRecord, context: RequestContext): Promise<boolean> {
    const delivery = await this.#deps.getDelivery(record.request.requestId, context.owner);
    context.assertActive();
    if (!delivery) return false;
    if (!isDeliveryOf(delivery, record.binding, context)) {
      throw new DeviceLogUploadCommandError('COMMAND_CONFLICT');
    }
    const { failure: _, ...rest } = record;
    const handedOffAt = new Date(this.#now()).toISOString();
    this.#deps.requests.save({ ...rest, handedOffAt }, context.assertActive);
    return true;
  }

  async #storeFailure(record: LogRequestRecord, context: RequestContext): Promise<void> {
    try {
      if (await this.#deps.getDelivery(record.request.requestId, context.owner)) return;
      const failure = this.#hasExpired(record.request) ? 'REQUEST_EXPIRED' : 'PREPARATION_FAILED';
      this.#deps.requests.save({ ...record, failure }, context.assertActive);
    } catch {
      // Without the record, the next request starts again.
    }
  }

  #hasExpired({ expiresAt }: LogRequest): boolean {
    return this.#now() >= Date.parse(expiresAt);
  }

  #hasValidTimes({ requestedAt, expiresAt }: LogRequest): boolean {
    const [start, end] = [Date.parse(requestedAt), Date.parse(expiresAt)];
    return (
      start < end && end - start <= longestRequestMs && start <= this.#now() + clockToleranceMs
    );
  }
}

function conflict(): CodedError {
  return new CodedError('REMOTE_LOG_REQUEST_CONFLICT');
}

function isDeliveryOf(
  { extra = '', endpoint }: LogDelivery,
  binding: string,
  context: RequestContext,
): boolean {
  const details = parseJson(extra);
  const isBound = isRecord(details) && details.remoteLogBinding === binding;
  return isBound && endpoint === context.endpoint;
}
