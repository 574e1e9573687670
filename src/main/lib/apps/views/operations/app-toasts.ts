import { randomUUID } from 'node:crypto';
import * as z from 'zod';
import type { ViewMessage } from '#shared/apps/alerts.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import {
  type AppToastChange,
  appToastChangeSchema,
  type AppToastInput,
  appToastInputSchema,
  type AppToastOperation,
} from '#shared/apps/toasts.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import { defineViewOperation, type ViewCaller, type ViewOperation } from './view-operations.ts';

const answerTimeoutMs = 10_000;
const defaultDurationMs = 4000;
const maxToastsOfView = 10;

/** The place in a window that shows the toasts and alerts of one view. */
export interface FeedbackWindow {
  /** Throws `CAPABILITY_REVOKED` if the place has gone. */
  send: (message: ViewMessage) => void;
  observeGone: (listener: () => void) => Dispose;
}

/** Connects views with the windows that show them. A window listens as long as it shows the view. */
export class FeedbackWindows {
  readonly #windows = new Map<string, FeedbackWindow>();

  watch(
    webContentsId: number,
    routeId: string,
    signal: AbortSignal,
  ): AsyncGenerator<ViewMessage, void> {
    const key = JSON.stringify([webContentsId, routeId]);
    const messages = new Emitter<ViewMessage>();
    const gone = new Emitter();
    const window: FeedbackWindow = {
      send(message) {
        if (messages.hasListeners && !signal.aborted) return messages.emit(message);
        throw new AgentCapabilityError('CAPABILITY_REVOKED', 'Feedback window closed');
      },
      observeGone: gone.on,
    };
    this.#windows.set(key, window);
    const close = (): void => {
      if (this.#windows.get(key) === window) this.#windows.delete(key);
      gone.emit();
    };
    if (signal.aborted) close();
    else signal.addEventListener('abort', close, { once: true });
    return eventStream(messages.on, signal);
  }

  /** Returns the window that shows the view. Throws `CAPABILITY_REVOKED` if there is none. */
  requireFeedbackWindow({
    webContentsId,
    routeId,
  }: Pick<ViewCaller['origin'], 'webContentsId' | 'routeId'>): FeedbackWindow {
    const window = this.#windows.get(JSON.stringify([webContentsId, routeId]));
    if (window) return window;
    throw new AgentCapabilityError('CAPABILITY_REVOKED', 'Feedback window closed');
  }
}

interface ToastOwner {
  readonly key: string;
  /** Names the owner in messages. */
  readonly token: string;
  readonly caller: ViewCaller;
  readonly window: FeedbackWindow;
  readonly toasts: Set<string>;
  dispose: Dispose;
}

interface ToastUpdate {
  readonly input: AppToastChange;
  succeeded: boolean;
  /** Set once the window has answered. */
  completedAt?: number;
}

interface ToastRecord {
  readonly owner: ToastOwner;
  input: AppToastInput;
  readonly updates: Set<ToastUpdate>;
  expiresAt: number;
  timer?: NodeJS.Timeout;
}

interface PendingRequest {
  readonly owner: ToastOwner;
  readonly settle: (error?: Error) => void;
}

const revoked = (message: string) => new AgentCapabilityError('CAPABILITY_REVOKED', message);

/** Shows short notices that views raise, and removes them when they expire or their view goes. */
export class AppToastService {
  readonly #owners = new Map<string, ToastOwner>();
  readonly #toasts = new Map<string, ToastRecord>();
  readonly #pending = new Map<string, PendingRequest>();

  requireOwner(caller: ViewCaller, window: FeedbackWindow): ToastOwner {
    const { scope, identityGeneration, routingSessionId, origin } = caller;
    const { webContentsId, routeId, bindingId } = origin;
    const { appId, installationId } = scope;
    const place = [webContentsId, routingSessionId, routeId, bindingId];
    const key = JSON.stringify([identityGeneration, appId, installationId, ...place]);
    const known = this.#owners.get(key);
    if (known?.window === window) {
      known.caller.assertCurrent();
      return known;
    }
    if (known) this.#release(known);
    const owner: ToastOwner = {
      key,
      token: randomUUID(),
      caller,
      window,
      toasts: new Set(),
      dispose() {},
    };
    this.#owners.set(key, owner);
    owner.dispose = window.observeGone(() => this.#release(owner));
    return owner;
  }

  async show(owner: ToastOwner, input: AppToastInput): Promise<{ toastId: string }> {
    if (owner.toasts.size >= maxToastsOfView) {
      throw new AgentCapabilityError('INVALID_REQUEST', 'The View shows too many toasts');
    }
    const toastId = randomUUID();
    const record: ToastRecord = { owner, input, updates: new Set(), expiresAt: Infinity };
    this.#toasts.set(toastId, record);
    owner.toasts.add(toastId);
    try {
      await this.#request(owner, 'ui.toast.show', toastId, input);
    } catch (error) {
      this.closeToast(toastId, true);
      throw error;
    }
    this.#schedule(toastId, record, Date.now());
    return { toastId };
  }

  async update(owner: ToastOwner, toastId: string, input: AppToastChange): Promise<void> {
    const record = this.#requireToast(owner, toastId);
    const update: ToastUpdate = { input, succeeded: false };
    record.updates.add(update);
    try {
      await this.#request(owner, 'ui.toast.update', toastId, input);
      update.succeeded = true;
    } finally {
      update.completedAt = Date.now();
      this.finishToastUpdates(toastId, record);
    }
  }

  /** Applies the updates that the window has answered, in the order in which they were made. */
  finishToastUpdates(toastId: string, record: ToastRecord): void {
    if (this.#toasts.get(toastId) !== record) return;
    for (const update of record.updates) {
      const { input, succeeded, completedAt } = update;
      if (completedAt === undefined) break;
      record.updates.delete(update);
      if (!succeeded) continue;
      const { description, durationMs, ...others } = input;
      record.input = { ...record.input, ...others, durationMs };
      if (description !== undefined) record.input.description = description ?? undefined;
      this.#schedule(toastId, record, completedAt);
    }
  }

  #schedule(toastId: string, record: ToastRecord, shownAt: number): void {
    const { type, durationMs = defaultDurationMs } = record.input;
    clearTimeout(record.timer);
    record.expiresAt = type === 'loading' ? Infinity : shownAt + durationMs;
    if (record.expiresAt === Infinity || this.#toasts.get(toastId) !== record) return;
    const restMs = Math.max(0, record.expiresAt - Date.now());
    record.timer = setTimeout(() => this.closeToast(toastId, true), restMs).unref();
  }

  dismiss(owner: ToastOwner, toastId: string): void {
    this.#requireToast(owner, toastId);
    this.closeToast(toastId, true);
  }

  /** Forgets a toast and, if asked, removes it from the window. */
  closeToast(toastId: string, notify: boolean): void {
    const record = this.#toasts.get(toastId);
    if (!record) return;
    this.#toasts.delete(toastId);
    record.owner.toasts.delete(toastId);
    clearTimeout(record.timer);
    if (!notify) return;
    try {
      this.#send(record.owner, 'ui.toast.dismiss', toastId, {});
    } catch {
      // The window has gone, and the toast with it.
    }
  }

  /** Takes a window's answer to a message. */
  answer(webContentsId: number, requestId: string, ok: boolean): void {
    const request = this.#pending.get(requestId);
    if (request?.owner.caller.origin.webContentsId !== webContentsId) return;
    request.settle(ok ? undefined : revoked('The window could not show the toast'));
  }

  /** Notes that the user has closed a toast. */
  closedByUser(webContentsId: number, toastId: string): void {
    const record = this.#toasts.get(toastId);
    if (record?.owner.caller.origin.webContentsId !== webContentsId) return;
    this.closeToast(toastId, false);
  }

  /** Removes the toasts of a view that has closed. */
  releaseView(webContentsId: number, routeId: string): void {
    for (const owner of Array.from(this.#owners.values())) {
      const { origin } = owner.caller;
      if (origin.webContentsId === webContentsId && origin.routeId === routeId) {
        this.#release(owner);
      }
    }
  }

  #release(owner: ToastOwner): void {
    if (this.#owners.get(owner.key) !== owner) return;
    this.#owners.delete(owner.key);
    owner.dispose();
    for (const request of Array.from(this.#pending.values())) {
      if (request.owner === owner) request.settle(revoked('Feedback window closed'));
    }
    for (const toastId of Array.from(owner.toasts)) this.closeToast(toastId, true);
  }

  #requireToast(owner: ToastOwner, toastId: string): ToastRecord {
    const record = this.#toasts.get(toastId);
    if (record?.owner === owner) return record;
    throw new AgentCapabilityError('INVALID_REQUEST', 'The View has no such toast');
  }

  #request(
    owner: ToastOwner,
    operation: AppToastOperation,
    toastId: string,
    input: AppToastChange,
  ): Promise<void> {
    return new Promise((resolve, reject) => {
      const requestId = this.#send(owner, operation, toastId, input);
      const settle = (error?: Error): void => {
        clearTimeout(timer);
        this.#pending.delete(requestId);
        if (error) reject(error);
        else resolve();
      };
      const late = new AgentCapabilityError('DEADLINE_EXCEEDED', 'The window did not answer');
      const timer = setTimeout(() => settle(late), answerTimeoutMs).unref();
      this.#pending.set(requestId, { owner, settle });
    });
  }

  #send(
    { token, caller, window }: ToastOwner,
    operation: AppToastOperation,
    toastId: string,
    input: AppToastChange,
  ): string {
    const requestId = randomUUID();
    const { routeId, bindingId } = caller.origin;
    const { appId } = caller.scope;
    const deadlineAt = Date.now() + answerTimeoutMs;
    const place = { ownerToken: token, routeId, bindingId, appId };
    window.send({ requestId, ...place, operation, toastId, input, deadlineAt });
    return requestId;
  }
}

/** Returns the operations with which views show toasts. */
export function createToastOperations(
  toasts: AppToastService,
  windows: FeedbackWindows,
): ViewOperation[] {
  const requireOwner = (caller: ViewCaller): ToastOwner =>
    toasts.requireOwner(caller, windows.requireFeedbackWindow(caller.origin));
  const toastId = z.string().max(64);
  return [
    defineViewOperation('ui.toast.show', appToastInputSchema, (caller, input) =>
      toasts.show(requireOwner(caller), input),
    ),
    defineViewOperation(
      'ui.toast.update',
      appToastChangeSchema.extend({ toastId }),
      (caller, { toastId: id, ...input }) => toasts.update(requireOwner(caller), id, input),
    ),
    defineViewOperation('ui.toast.dismiss', z.strictObject({ toastId }), (caller, input) =>
      toasts.dismiss(requireOwner(caller), input.toastId),
    ),
  ];
}
