import { randomUUID } from 'node:crypto';
import {
  type AppAlertAnswer,
  type AppAlertInput,
  appAlertInputSchema,
} from '#shared/apps/alerts.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import { interruptUser } from './app-dialogs.ts';
import type { FeedbackWindow, FeedbackWindows } from './app-toasts.ts';
import { defineViewOperation, type ViewCaller, type ViewOperation } from './view-operations.ts';

/** Nobody waits longer for a user who is away. */
const answerTimeoutMs = 5 * 60_000;
/** The window reports by itself that the time is over. */
const graceMs = 5000;
const maxAlertsOfView = 3;

interface PendingAlert {
  readonly caller: ViewCaller;
  readonly settle: (answer: AppAlertAnswer) => void;
}

/** Has the window of a view ask the user something. */
export class AppAlertService {
  readonly #pending = new Map<string, PendingAlert>();

  /** Returns whether the user has agreed. */
  async show(caller: ViewCaller, window: FeedbackWindow, input: AppAlertInput): Promise<boolean> {
    const { signal, scope, origin } = caller;
    signal.throwIfAborted();
    const open = Array.from(this.#pending.values()).filter(
      (alert) => alert.caller.origin.routeId === origin.routeId,
    );
    if (open.length >= maxAlertsOfView) {
      throw new AgentCapabilityError('INVALID_REQUEST', 'The View shows too many alerts');
    }
    const requestId = randomUUID();
    const deadlineAt = Date.now() + answerTimeoutMs;
    let settle = (_answer: AppAlertAnswer): void => {};
    const answered = new Promise<AppAlertAnswer>((resolve) => (settle = resolve));
    const cancel = (message: string) => (): void =>
      settle({ ok: false, code: 'INVOCATION_CANCELLED', message });
    const timer = setTimeout(cancel('The window did not answer'), answerTimeoutMs + graceMs);
    const stopObserving = window.observeGone(cancel('Feedback window closed'));
    const handleAbort = cancel('The View no longer waits for the answer');
    signal.addEventListener('abort', handleAbort, { once: true });
    this.#pending.set(requestId, { caller, settle });
    try {
      const { routeId, bindingId } = origin;
      const place = { routeId, bindingId, appId: scope.appId };
      window.send({ requestId, ...place, operation: 'ui.alert.show', input, deadlineAt });
      const answer = await answered;
      if (answer.ok) return answer.confirmed;
      throw new AgentCapabilityError(answer.code, answer.message);
    } finally {
      clearTimeout(timer);
      stopObserving();
      signal.removeEventListener('abort', handleAbort);
      this.#pending.delete(requestId);
    }
  }

  /** Takes a window's answer to an alert. */
  answer(webContentsId: number, requestId: string, answer: AppAlertAnswer): void {
    const alert = this.#pending.get(requestId);
    if (alert?.caller.origin.webContentsId === webContentsId) alert.settle(answer);
  }
}

/** Returns the operation with which views ask the user something. */
export function createAlertOperation(
  alerts: AppAlertService,
  windows: FeedbackWindows,
): ViewOperation {
  return defineViewOperation('ui.alert.show', appAlertInputSchema, async (caller, input) => {
    const window = windows.requireFeedbackWindow(caller.origin);
    const ask = () => alerts.show(caller, window, input);
    return { confirmed: await interruptUser(caller.scope.appId, ask) };
  });
}
