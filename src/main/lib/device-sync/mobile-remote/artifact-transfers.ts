import { getOpenApiBaseUrl } from '#main/auth/api/base-urls.ts';
import {
  createServiceClient,
  type ServiceClientOptions,
  type ServiceFailure,
  type ServiceRequest,
} from '#main/auth/api/service-client.ts';
import { delay, linkedAbort } from '#shared/async/abort.ts';
import { CodedError } from '#shared/errors.ts';
import {
  ARTIFACT_TRANSFERS_PATH,
  isFinalTransferState,
  type TransferStatus,
  transferStatusSchema,
} from '#shared/device-sync/artifact-transfers.ts';
import type {
  ArtifactDescription,
  ArtifactHost,
  SessionRequest,
  UploadArtifactRequest,
} from '../session-sdk/api.ts';
import { DesktopSessionSdkError } from '../session-sdk/errors.ts';
import type { ArtifactProvider } from './artifact-provider.ts';

/** Many connections send a part of 8 MiB slowly. */
const partTimeoutMs = 2 * 60_000;
const retryDelayMs = { first: 1000, longest: 10_000 };

interface Transfer {
  request: UploadArtifactRequest;
  controller: AbortController;
  state: TransferStatus['state'];
}

interface RetryOptions {
  /** How often a failed step is repeated. */
  retries?: number;
  /** Limits each attempt. */
  timeoutMs?: number;
}

interface Deps {
  provider: ArtifactProvider;
  getApiBase?: () => string;
  /** Replaces the signed-in account's session. */
  createSession?: ServiceClientOptions['createSession'] | undefined;
  retryDelays?: typeof retryDelayMs;
}

/** An HTTP failure of one step of a transfer. */
export class ArtifactTransferHttpError extends CodedError {
  readonly status: number | undefined;
  readonly retryable: boolean;

  constructor({ status, reason, message }: Pick<ServiceFailure, 'status' | 'reason' | 'message'>) {
    super('ARTIFACT_TRANSFER_FAILED', { message });
    this.status = status;
    const isTransient = status === 408 || status === 429 || (status ?? 0) >= 500;
    this.retryable = reason === 'unreachable' || isTransient;
  }
}

/** Uploads files for the user's other devices, which cannot read this computer's disk. */
export class ArtifactTransferManager implements ArtifactHost {
  readonly #provider: ArtifactProvider;
  readonly #getApiBase: () => string;
  readonly #service;
  readonly #delays: typeof retryDelayMs;
  readonly #transfers = new Set<Transfer>();

  constructor({
    provider,
    getApiBase = () => getOpenApiBaseUrl(),
    createSession,
    retryDelays = retryDelayMs,
  }: Deps) {
    this.#provider = provider;
    this.#getApiBase = getApiBase;
    this.#delays = retryDelays;
    this.#service = createServiceClient({
      baseUrl: getApiBase,
      errorCodes: (failure) => new ArtifactTransferHttpError(failure),
      ...(createSession && { createSession }),
    });
  }

  async inspectArtifact({
    sessionId,
    relativePath,
  }: SessionRequest & { relativePath: string }): Promise<ArtifactDescription> {
    const file = await this.#provider.inspectArtifact({ sessionId, relativePath });
    return { sessionId, ...file, sha256: file.fileVersion };
  }

  async uploadArtifact(request: UploadArtifactRequest): Promise<TransferStatus> {
    const transfer: Transfer = { request, controller: new AbortController(), state: 'STARTING' };
    this.#transfers.add(transfer);
    try {
      return await this.#upload(transfer);
    } catch (error) {
      // The other device learns why the transfer was stopped, and not which step noticed it.
      transfer.controller.signal.throwIfAborted();
      if (!(error instanceof ArtifactTransferHttpError)) throw error;
      throw interrupted('the file could not be sent');
    } finally {
      this.#transfers.delete(transfer);
    }
  }

  /** Takes over what the service says about a transfer. Stops the transfer if the service has ended it. */
  acceptStatus(transfer: Transfer, report: TransferStatus): TransferStatus {
    const { transferId, sessionId } = transfer.request;
    if (report.transferId !== transferId || report.sessionId !== sessionId) {
      const message = 'artifact response scope mismatch';
      throw new DesktopSessionSdkError('PERMISSION_DENIED', 'INVALID_REQUEST', message);
    }
    transfer.state = report.state;
    if (isFinalTransferState(report.state) && report.state !== 'SUCCEEDED') {
      transfer.controller.abort(interrupted('artifact task terminated'));
    }
    return report;
  }

  /** Runs a step of a transfer, and repeats it after a transient failure. */
  async retry<Result>(
    { controller: { signal } }: Pick<Transfer, 'controller'>,
    step: (signal: AbortSignal) => Promise<Result>,
    { retries = 5, timeoutMs = 20_000 }: RetryOptions = {},
  ): Promise<Result> {
    for (let attempt = 0; ; attempt++) {
      signal.throwIfAborted();
      const own = linkedAbort(signal);
      const timer = setTimeout(() => {
        const message = 'The artifact service did not answer in time';
        own.abort(new ArtifactTransferHttpError({ status: 408, reason: 'unreachable', message }));
      }, timeoutMs);
      try {
        return await step(own.signal);
      } catch (error) {
        const isFinal =
          error instanceof DesktopSessionSdkError ||
          (error instanceof ArtifactTransferHttpError && !error.retryable);
        if (signal.aborted || attempt === retries || isFinal) throw error;
      } finally {
        clearTimeout(timer);
      }
      await delay(Math.min(this.#delays.first * 2 ** attempt, this.#delays.longest), signal);
    }
  }

  stopAll(): void {
    for (const { controller } of this.#transfers) {
      controller.abort(interrupted('the computer no longer serves other devices'));
    }
  }

  async #upload(transfer: Transfer): Promise<TransferStatus> {
    const { sessionId, transferId, relativePath, ...expected } = transfer.request;
    const file = await this.#provider.inspectArtifact({ sessionId, relativePath });
    const isExpected =
      file.sizeBytes === expected.expectedSizeBytes &&
      file.fileVersion === expected.expectedFileVersion.toLowerCase() &&
      file.fileVersion === expected.expectedSha256.toLowerCase();
    if (!isExpected) {
      const message = 'artifact changed during upload';
      throw new DesktopSessionSdkError('ABORTED', 'FILE_CHANGED', message);
    }
    const apiBase = this.#getApiBase();
    const call = async (request: Omit<ServiceRequest, 'path'> & { path: string }) => {
      const { timeoutMs } = request;
      const send = (signal: AbortSignal): Promise<TransferStatus> => {
        if (this.#getApiBase() !== apiBase) throw interrupted('artifact runtime changed');
        const path = `${ARTIFACT_TRANSFERS_PATH}/${encodeURIComponent(transferId)}${request.path}`;
        return this.#service.call({ ...request, path, signal }, transferStatusSchema);
      };
      const report = await this.retry(transfer, send, timeoutMs === undefined ? {} : { timeoutMs });
      const accepted = this.acceptStatus(transfer, report);
      transfer.controller.signal.throwIfAborted();
      return accepted;
    };
    const { partSizeBytes } = await call({ method: 'GET', path: '' });
    for (let startByte = 0, part = 0; startByte < file.sizeBytes; part++) {
      const endByteExclusive = Math.min(startByte + partSizeBytes, file.sizeBytes);
      const { fileVersion } = file;
      const range = { sessionId, relativePath, fileVersion, startByte, endByteExclusive };
      const body = new Uint8Array(await this.#provider.openArtifactPart(range));
      await call({ method: 'PUT', path: `/parts/${part}`, body, timeoutMs: partTimeoutMs });
      startByte = endByteExclusive;
    }
    return call({ method: 'POST', path: '/complete', json: {} });
  }
}

function interrupted(message: string): DesktopSessionSdkError {
  return new DesktopSessionSdkError('ABORTED', 'TRANSFER_INTERRUPTED', message);
}
