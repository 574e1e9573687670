import { randomUUID } from 'node:crypto';
import { windowManager } from '#main/lib/desktop/window-manager.ts';
import {
  type AgentCapabilityErrorCode,
  type AgentCapabilityError,
  agentCapabilityErrorCodes,
} from '#shared/apps/errors.ts';
import {
  APP_INPUT_BOX_RESPONSE,
  APP_VIEWS_RESPONSE,
  type AppInputBoxRequest,
  type AppViewDisplayRequest,
  type AppViewDisplayResult,
} from '#shared/apps/views.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { isPlainRecord } from '#shared/json.ts';
import type { ViewRequest } from './presentations.ts';
import { capabilityError } from './view-mount-records.ts';

type PageRequest = AppViewDisplayRequest | AppInputBoxRequest;
type Unsent<Request> = Request extends PageRequest
  ? Omit<Request, 'requestId' | 'deadlineAt'>
  : never;

interface PendingRequest {
  readonly request: PageRequest;
  readonly webContentsId: number;
  /** Absent for a request that changes nothing, and so needs no admission. */
  admitted?: boolean;
  /** The view may stay open, so the answer counts although the window has not begun to close it. */
  readonly allowsUncommittedClose: boolean;
  readonly assertCurrent: () => void;
  readonly admit: () => void;
  readonly resolve: (value: unknown) => void;
  readonly reject: (error: unknown) => void;
}

interface Exchange {
  readonly responseKind: string;
  /** Begins the messages of its errors. */
  readonly subject: string;
  readonly failure: string;
  /** Whether an answer needs an earlier admission. */
  readonly checksAdmission: boolean;
}

export const agentViews: Exchange = {
  responseKind: APP_VIEWS_RESPONSE,
  subject: 'View',
  failure: 'Agent View operation failed',
  checksAdmission: true,
};
export const inputBoxes: Exchange = {
  responseKind: APP_INPUT_BOX_RESPONSE,
  subject: 'Input box',
  failure: 'Input box operation failed',
  checksAdmission: false,
};

const displayTimeoutMs = 15_000;
/** The user may be asked about unsaved work first. */
const closeTimeoutMs = 10 * 60_000;

export interface SendOptions extends ViewRequest {
  readonly webContentsId: number;
  readonly assertCurrent: () => void;
  readonly onAdmitted?: () => void;
}

/**
 * Requests to the page of a window, each answered once. A window first admits a request, which is the last moment to
 * refuse it, then does what it asks, and then answers.
 */
export class PageRequests {
  readonly #exchange: Exchange;
  readonly #observeClosed: typeof observeMountedViewWindowClosed;
  readonly #pending = new Map<string, PendingRequest>();
  readonly #sent = new Emitter<PendingRequest>();

  constructor(exchange: Exchange, observeClosed = observeMountedViewWindowClosed) {
    this.#exchange = exchange;
    this.#observeClosed = observeClosed;
  }

  /** Calls back with the requests of a page, also with those that it has not admitted yet. */
  subscribe(webContentsId: number, listener: (request: PageRequest) => void): Dispose {
    const deliver = (pending: PendingRequest): void => {
      if (pending.webContentsId === webContentsId && !pending.admitted) listener(pending.request);
    };
    for (const pending of this.#pending.values()) deliver(pending);
    return this.#sent.on(deliver);
  }

  async send(
    unsent: Unsent<PageRequest>,
    { webContentsId, assertCurrent, onAdmitted, signal, deadlineAt }: SendOptions,
  ): Promise<unknown> {
    const limit = unsent.kind === 'close' ? closeTimeoutMs : displayTimeoutMs;
    const request = Object.freeze({
      ...unsent,
      requestId: randomUUID(),
      deadlineAt: deadlineAt ?? Date.now() + limit,
    });
    const cancelled = (): AgentCapabilityError =>
      capabilityError('INVOCATION_CANCELLED', `${this.#exchange.subject} request was cancelled`);
    if (signal?.aborted) throw cancelled();
    const stops: Dispose[] = [];
    try {
      return await new Promise((resolve, reject) => {
        const pending: PendingRequest = {
          request,
          webContentsId,
          ...(request.kind !== 'presentation' && { admitted: false }),
          allowsUncommittedClose: request.kind === 'close',
          assertCurrent,
          admit: onAdmitted ?? (() => undefined),
          resolve,
          reject,
        };
        const abort = (): void => reject(cancelled());
        signal?.addEventListener('abort', abort, { once: true });
        const expired = `${this.#exchange.subject} request expired`;
        const timer = setTimeout(
          () => reject(capabilityError('DEADLINE_EXCEEDED', expired)),
          Math.max(1, request.deadlineAt - Date.now()),
        );
        stops.push(
          () => signal?.removeEventListener('abort', abort),
          () => clearTimeout(timer),
          this.#observeClosed(webContentsId, () => reject(windowUnavailable(true))),
        );
        this.#pending.set(request.requestId, pending);
        this.#sent.emit(pending);
      });
    } finally {
      this.#pending.delete(request.requestId);
      for (const stop of stops) stop();
    }
  }

  /** Tells a window that it may do what a request asks. Only the right window learns that, and only once. */
  admit(requestId: string, webContentsId: number | undefined): { admitted: true } {
    const { subject } = this.#exchange;
    const pending = this.#pending.get(requestId);
    if (!pending || pending.admitted === undefined) {
      throw capabilityError('INVOCATION_CANCELLED', `${subject} request is no longer active`);
    }
    if (pending.webContentsId !== webContentsId) {
      throw capabilityError('CAPABILITY_REVOKED', `${subject} request belongs to another window`);
    }
    if (pending.admitted) {
      throw capabilityError('INVALID_REQUEST', `${subject} request was already admitted`);
    }
    try {
      pending.assertCurrent();
    } catch (error) {
      this.#take(requestId)?.reject(error);
      throw error;
    }
    pending.admitted = true;
    pending.admit();
    return { admitted: true };
  }

  /** Returns false for an answer of another exchange. Answers that nobody waits for are ignored. */
  accept(
    serverName: string,
    subChatId: string,
    answer: unknown,
    webContentsId: number | undefined,
  ): boolean {
    const { responseKind, checksAdmission } = this.#exchange;
    if (!isPlainRecord(answer) || answer.kind !== responseKind) return false;
    const { requestId } = answer;
    const pending = typeof requestId === 'string' ? this.#pending.get(requestId) : undefined;
    const isOwn =
      pending?.request.serverName === serverName &&
      pending.request.subChatId === subChatId &&
      pending.webContentsId === webContentsId;
    if (!pending || !isOwn) return true;
    this.#take(pending.request.requestId);
    try {
      if (checksAdmission) assertAdmitted(pending, answer);
      if (checksAdmission) pending.assertCurrent();
      if (answer.ok !== true) throw this.#toError(answer.error);
      pending.resolve(answer.value);
    } catch (error) {
      pending.reject(error);
    }
    return true;
  }

  #take(requestId: string): PendingRequest | undefined {
    const pending = this.#pending.get(requestId);
    this.#pending.delete(requestId);
    return pending;
  }

  #toError(error: unknown): AgentCapabilityError {
    const { code, message } = isPlainRecord(error) ? error : {};
    const known = agentCapabilityErrorCodes.find((candidate) => candidate === code);
    return capabilityError(
      known ?? 'INTERNAL_ERROR',
      typeof message === 'string' ? message : this.#exchange.failure,
    );
  }
}

function assertAdmitted(
  { admitted, allowsUncommittedClose }: PendingRequest,
  { ok, value }: Record<string, unknown>,
): void {
  if (admitted !== false) return;
  const { closeOutcome } = (isPlainRecord(value) ? value : {}) as AppViewDisplayResult;
  const staysOpen = ok !== true || closeOutcome === 'cancelled' || closeOutcome === 'stale';
  if (allowsUncommittedClose && staysOpen) return;
  throw capabilityError('INVALID_REQUEST', 'View request was not admitted');
}

export const viewRequests = new PageRequests(agentViews);
export const inputBoxRequests = new PageRequests(inputBoxes);

/** Returns the page of a live workbench window, by default that of the main one. */
export function resolveMountedViewWindowId(webContentsId?: number): number {
  const window =
    webContentsId === undefined
      ? windowManager.getMainWindow()
      : windowManager.findByWebContentsId(webContentsId);
  if (!window || window.isClosed) throw windowUnavailable(webContentsId !== undefined);
  return window.page.id;
}

/** Calls back once when the window closes. */
export function observeMountedViewWindowClosed(
  webContentsId: number,
  onClosed: () => void,
): Dispose {
  const window = windowManager.findByWebContentsId(webContentsId);
  if (!window || window.isClosed) throw windowUnavailable(true);
  const stop = window.onClosed(() => {
    stop();
    onClosed();
  });
  return stop;
}

function windowUnavailable(isNamed: boolean): AgentCapabilityError {
  const code: AgentCapabilityErrorCode = isNamed ? 'CAPABILITY_REVOKED' : 'NO_ACTIVE_APP_CONTEXT';
  return capabilityError(code, 'Workbench window is unavailable');
}
