import type { AppAlertAnswer, AppAlertMessage } from '#shared/apps/alerts.ts';
import { Emitter } from '#shared/async/emitter.ts';

/** An alert as its view has asked for it. */
export interface AppAlertRequest extends Pick<
  AppAlertMessage,
  'requestId' | 'routeId' | 'bindingId' | 'deadlineAt' | 'input'
> {
  /** Names the application, so that none can pass for one of our own dialogs. */
  readonly appName: string;
}

type AlertEnd = 'timeout' | 'view-hidden' | 'host-modal' | 'owner-release';
/** "api" stands for the application, and for the end of a toast's time. */
export type ToastCloseSource = 'api' | 'user' | 'owner-release';

export interface ShownToast {
  readonly routeId: string;
  readonly app: { readonly id: string };
  readonly input: { readonly type?: string };
}

export interface ToastEvent {
  readonly name: 'action' | 'result';
  readonly app_id: string;
  readonly kind: 'toast';
  readonly type: string;
  readonly close_source: ToastCloseSource;
  readonly result?: 'closed';
}

interface Ports {
  /** Returns whether the user sees the view. */
  isInteractive: (routeId: string, bindingId: string) => boolean;
  /** Takes a toast off the screen. */
  dismissToast: (toastId: string) => void;
  onToastTerminal: (toast: ShownToast, toastId: string, source: ToastCloseSource) => void;
  onEvent: (event: ToastEvent) => void;
}

interface PendingAlert {
  readonly request: AppAlertRequest;
  readonly settle: (answer: AppAlertAnswer) => void;
  isShown: boolean;
}

const failures: Readonly<Record<AlertEnd, Extract<AppAlertAnswer, { ok: false }>>> = {
  timeout: { ok: false, code: 'DEADLINE_EXCEEDED', message: 'Feedback request expired' },
  'view-hidden': {
    ok: false,
    code: 'INVOCATION_CANCELLED',
    message: 'Feedback View is no longer interactive',
  },
  'host-modal': {
    ok: false,
    code: 'INVOCATION_CANCELLED',
    message: 'A host modal interrupted feedback',
  },
  'owner-release': {
    ok: false,
    code: 'INVOCATION_CANCELLED',
    message: 'Feedback presenter was released',
  },
};

const checkIntervalMs = 500;

/** Shows the alerts of views one after another, and knows their open toasts. */
export class AppFeedbackPresenter {
  readonly #ports: Ports;
  readonly #changed = new Emitter();
  /** The pending alerts in the order of their arrival. */
  readonly #alerts = new Map<string, PendingAlert>();
  readonly #toasts = new Map<string, ShownToast>();
  #current: AppAlertRequest | undefined;
  #isForeground = true;
  #isBlocked = false;
  #isReconciling = false;
  #isDisposed = false;
  /** Runs while an alert is pending, because nothing reports that a view has been covered. */
  #visibilityTimer: ReturnType<typeof setInterval> | undefined;

  constructor(ports: Ports) {
    this.#ports = ports;
  }

  readonly subscribe = this.#changed.on;
  /** Returns the alert to show. */
  readonly getCurrent = (): AppAlertRequest | undefined => this.#current;

  addAlert(request: AppAlertRequest, settle: (answer: AppAlertAnswer) => void): void {
    if (this.#isDisposed) return settle(failures['owner-release']);
    this.#alerts.set(request.requestId, { request, settle, isShown: false });
    this.#visibilityTimer ??= setInterval(() => this.reconcile(), checkIntervalMs);
    this.reconcile();
  }

  /** Tells whether the window can be seen, and whether one of our own dialogs covers it. */
  setPresentationState(isBlocked: boolean, isForeground: boolean): void {
    this.#isBlocked = isBlocked;
    this.#isForeground = isForeground;
    this.reconcile();
  }

  markAlertShown(requestId: string): void {
    const alert = this.#alerts.get(requestId);
    if (alert) alert.isShown = true;
  }

  closeAlert(requestId: string, confirmed: boolean): void {
    this.#finish(requestId, { ok: true, confirmed });
    this.reconcile();
  }

  /** Ends what can no longer be shown, and shows the next alert. */
  reconcile(): void {
    if (this.#isReconciling || this.#isDisposed) return;
    this.#isReconciling = true;
    try {
      for (const { request, isShown } of Array.from(this.#alerts.values())) {
        const { requestId, routeId, bindingId, deadlineAt } = request;
        if (Date.now() >= deadlineAt) this.#finish(requestId, failures.timeout);
        else if (!this.#isForeground || !this.#ports.isInteractive(routeId, bindingId)) {
          this.#finish(requestId, failures['view-hidden']);
        } else if (isShown && this.#isBlocked) this.#finish(requestId, failures['host-modal']);
      }
      if (this.#current || this.#isBlocked || !this.#isForeground) return;
      const [next] = this.#alerts.values();
      if (!next) return;
      this.#current = next.request;
      this.#changed.emit();
    } finally {
      this.#isReconciling = false;
    }
  }

  #finish(requestId: string, answer: AppAlertAnswer): void {
    const alert = this.#alerts.get(requestId);
    if (!alert) return;
    this.#alerts.delete(requestId);
    if (this.#alerts.size === 0) {
      clearInterval(this.#visibilityTimer);
      this.#visibilityTimer = undefined;
    }
    if (this.#current === alert.request) {
      this.#current = undefined;
      this.#changed.emit();
    }
    alert.settle(answer);
  }

  /** Notes a toast that is on the screen, or what has changed in it. */
  setToast(toastId: string, toast: ShownToast): void {
    this.#toasts.set(toastId, toast);
  }

  hasToast(toastId: string): boolean {
    return this.#toasts.has(toastId);
  }

  endToast(toastId: string, source: ToastCloseSource = 'api'): void {
    const toast = this.#toasts.get(toastId);
    if (!toast) return;
    this.#toasts.delete(toastId);
    const { dismissToast, onToastTerminal, onEvent } = this.#ports;
    dismissToast(toastId);
    onToastTerminal(toast, toastId, source);
    const { app, input } = toast;
    const event = {
      app_id: app.id,
      kind: 'toast',
      type: input.type ?? 'info',
      close_source: source,
    } as const;
    if (source === 'user') onEvent({ name: 'action', ...event });
    if (source !== 'api') onEvent({ name: 'result', ...event, result: 'closed' });
  }

  /** Ends what a view has shown, because the view has gone. */
  releaseView(routeId: string): void {
    for (const { request } of Array.from(this.#alerts.values())) {
      if (request.routeId === routeId) this.#finish(request.requestId, failures['owner-release']);
    }
    for (const [toastId, toast] of Array.from(this.#toasts)) {
      if (toast.routeId === routeId) this.endToast(toastId, 'owner-release');
    }
    this.reconcile();
  }

  dispose(): void {
    this.#isDisposed = true;
    for (const requestId of Array.from(this.#alerts.keys())) {
      this.#finish(requestId, failures['owner-release']);
    }
    for (const toastId of Array.from(this.#toasts.keys())) this.endToast(toastId, 'owner-release');
  }
}
