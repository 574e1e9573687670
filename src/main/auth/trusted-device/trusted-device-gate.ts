import { AuthError } from '#main/auth/auth-error.ts';
import type { CollectionOptions } from '#main/lib/device/hardware-probe.ts';
import type { TrustedDeviceInfo } from '#main/lib/device/trusted-device-info.ts';
import { delay } from '#shared/async/abort.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import {
  captureTrustedDeviceRequestContext,
  type TrustedDeviceContextDeps,
  type TrustedDeviceRequestContext,
} from './request-context.ts';
import { readTrustedDeviceRequestId, writeTrustedDeviceRequest } from './request-record.ts';
import {
  type AccessReport,
  parseRequestObject,
  type TrustedDeviceApi,
  type TrustedDeviceRequestView,
} from './trusted-device-api.ts';
import type { TrustedDeviceTelemetry } from './trusted-device-telemetry.ts';

interface TrustedDeviceGateDeps extends TrustedDeviceContextDeps {
  api: TrustedDeviceApi;
  telemetry: TrustedDeviceTelemetry;
  collectDeviceInfo: (options?: CollectionOptions) => Promise<TrustedDeviceInfo>;
  /** Tells the windows to read the status again. */
  broadcast: (notice: { timestamp: number }) => void;
  log: CategoryLogger;
}

type TrustedDeviceStatus =
  | { state: 'allowed' }
  | { state: 'can_request' | 'blocked'; reason: string }
  | { state: 'pending' | 'approved' | 'rejected'; request: TrustedDeviceRequestView };

/** An approval takes a moment to reach all of the organisation's servers. */
const approvalCheckDelaysMs = [0, 2000, 10_000, 30_000];

/** Knows whether the organisation trusts this device, and follows the user's request for approval. */
export class TrustedDeviceGate {
  readonly #deps: TrustedDeviceGateDeps;
  #status: { generation: number; value: TrustedDeviceStatus } | undefined;
  #terminalRequestId: string | undefined;
  #verifiedGeneration: number | undefined;
  #approvalRetry: { requestId: string; controller: AbortController } | undefined;
  /** The latest submission of a request. Its result may be pushed before its answer arrives. */
  #submission: Promise<unknown> = Promise.resolve();

  constructor(deps: TrustedDeviceGateDeps) {
    this.#deps = deps;
  }

  /** Null until the server has decided for the current sign-in. */
  get status(): TrustedDeviceStatus | null {
    return this.#status?.generation === this.#generation ? this.#status.value : null;
  }

  /** True once the server has allowed the device for the current sign-in. */
  get isVerified(): boolean {
    return this.#verifiedGeneration === this.#generation;
  }

  dispose(): void {
    this.#approvalRetry?.controller.abort();
  }

  /** Reports the device to the organisation. Returns false if that failed, which leaves the status as it was. */
  async checkAccess(): Promise<boolean> {
    const { manager, api, collectDeviceInfo, log } = this.#deps;
    const context = captureTrustedDeviceRequestContext(this.#deps);
    // Only organisations check devices, so a personal account never sends serial numbers.
    if (!context?.isCurrent() || !manager.getUser()?.isBiz) return true;
    try {
      await this.consumeAccessReport(await api.report(context, await collectDeviceInfo()), context);
      return true;
    } catch (error) {
      log.warn('Failed to check whether the device is trusted', { error: errorMessage(error) });
      return false;
    }
  }

  /** Asks the administrators to approve this device. */
  submitRequest(): Promise<void> {
    const submission = this.#submit();
    this.#submission = submission.catch(() => {});
    return submission;
  }

  async #submit(): Promise<void> {
    const { api, telemetry, collectDeviceInfo } = this.#deps;
    const context = captureTrustedDeviceRequestContext(this.#deps);
    if (!context) throw new AuthError('UNAUTHORIZED', 'identity is unavailable');
    // Administrators recognise the device by its hardware, so an earlier failure to read it is not reused.
    const device = await collectDeviceInfo({ forceFreshHardwareSnapshot: true });
    try {
      const view = await api.submit(context, device);
      this.applyRequestView(view);
      void telemetry.trackSubmitSuccess(device, view.status);
    } catch (error) {
      const code = error instanceof AuthError ? (error.serverErrorCode ?? error.status) : undefined;
      void telemetry.trackSubmitFailure(device, String(code ?? errorCode(error) ?? ''));
      throw error;
    }
  }

  async consumeAccessReport(
    { result, canRequest, reason }: AccessReport,
    context: TrustedDeviceRequestContext,
  ): Promise<{ action: 'none' | 'await_request' }> {
    if (!context.isCurrent()) return { action: 'none' };
    if (result === 'allowed') {
      this.#markTrustedDeviceVerifiedRuntime();
      this.#terminalRequestId = undefined;
      this.#setStatus({ state: 'allowed' });
    }
    if (result !== 'denied') return { action: 'none' };
    if (canRequest && readTrustedDeviceRequestId(this.#accountId)) {
      const { ok } = await this.#queryRequest();
      if (!context.isCurrent()) return { action: 'none' };
      if (ok) return { action: 'await_request' };
    }
    void this.#deps.telemetry.trackTrustedDeviceDenied(context, reason);
    this.#setStatus({ state: canRequest ? 'can_request' : 'blocked', reason });
    return { action: 'await_request' };
  }

  applyRequestView(request: TrustedDeviceRequestView): void {
    const { log } = this.#deps;
    const { id, status } = request;
    if (status === 'pending' && id === this.#terminalRequestId) {
      return log.debug('Trusted device request view ignored (late pending)', { id });
    }
    writeTrustedDeviceRequest(this.#accountId, { id, status }, log);
    const isTerminal = status === 'approved' || status === 'rejected';
    if (isTerminal) this.#terminalRequestId = id;
    this.#setStatus({ state: isTerminal ? status : 'pending', request });
    if (status === 'approved') this.#scheduleApprovalRetry(id);
  }

  /** Returns false if the pushed result has to be delivered again. */
  async handleTrustedDeviceRequestResult(param: string | undefined): Promise<boolean> {
    const { log } = this.#deps;
    if (!param) return true;
    const result = parseJson(param);
    if (result === undefined)
      log.warn('Trusted device request_result param not parseable, ignored');
    if (!isRecord(result)) return true;
    await this.#submission;
    const { request_id: id, status } = result;
    if (!id || id !== readTrustedDeviceRequestId(this.#accountId)) {
      log.debug('Trusted device request_result ignored (id mismatch)');
      return true;
    }
    if (status === 'rejected') return this.#confirmReview();
    const view = status === 'approved' && parseRequestObject({ id, status });
    if (view) this.applyRequestView(view);
    else log.warn('Trusted device request_result got unknown status, not treated as approved');
    return true;
  }

  /** Reads the reviewed request, if this device made one. Returns false if that has to be tried again. */
  async handleTrustedDeviceRequestReviewed(): Promise<boolean> {
    await this.#submission;
    return !readTrustedDeviceRequestId(this.#accountId) || this.#confirmReview();
  }

  async #confirmReview(): Promise<boolean> {
    const { ok, code } = await this.#queryRequest();
    return ok || code === 'no_request';
  }

  async #queryRequest(): Promise<{ ok: boolean; code?: string }> {
    const { api, collectDeviceInfo, log } = this.#deps;
    const context = captureTrustedDeviceRequestContext(this.#deps);
    if (!context) return { ok: false, code: 'no_request' };
    try {
      const view = await api.read(context, (await collectDeviceInfo()).client_device_id);
      if (!view) return { ok: false, code: 'no_request' };
      this.applyRequestView(view);
      return { ok: true };
    } catch (error) {
      log.warn('Failed to read the trusted device request', { error: errorMessage(error) });
      return { ok: false, code: errorCode(error) };
    }
  }

  /** A check that is still denied reads the approved request again, so each request gets one series. */
  #scheduleApprovalRetry(requestId: string): void {
    if (this.#approvalRetry?.requestId === requestId) return;
    this.#approvalRetry?.controller.abort();
    const controller = new AbortController();
    this.#approvalRetry = { requestId, controller };
    const checkUntilDecided = async (): Promise<void> => {
      for (const delayMs of approvalCheckDelaysMs) {
        await delay(delayMs, controller.signal);
        if (this.status?.state !== 'approved') return;
        await this.checkAccess();
      }
    };
    // Only the abort of a delay rejects.
    checkUntilDecided().catch(() => {});
  }

  #markTrustedDeviceVerifiedRuntime(): void {
    this.#verifiedGeneration = this.#generation;
  }

  #setStatus(value: TrustedDeviceStatus): void {
    this.#status = { generation: this.#generation, value };
    if (value.state !== 'allowed') this.#verifiedGeneration = undefined;
    this.#broadcastTrustedDeviceStatusChanged();
  }

  #broadcastTrustedDeviceStatusChanged(): void {
    try {
      this.#deps.broadcast({ timestamp: Date.now() });
    } catch (error) {
      const failure = { error: errorMessage(error) };
      this.#deps.log.warn('Trusted device status changed broadcast failed (non-fatal)', failure);
    }
  }

  get #generation(): number {
    return this.#deps.manager.getAuthSessionGeneration();
  }

  get #accountId(): string | undefined {
    return this.#deps.manager.getUser()?.id;
  }
}
