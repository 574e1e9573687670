import { randomUUID } from 'node:crypto';
import type { ConfirmationDecision } from '#main/lib/capabilities/action-confirmation.ts';
import type { CallerContext } from '#main/lib/capabilities/capability.ts';
import { Emitter } from '#shared/async/emitter.ts';

export type PendingPayload<Question> = Question & { requestId: string; expiresAt: number };

interface Entry<Question> {
  payload: PendingPayload<Question>;
  timer: NodeJS.Timeout;
  resolve: (decision: ConfirmationDecision) => void;
  /** Closes the question wherever it is shown. */
  notifyResolved: () => void;
  /** Whether a remote client has shown the question, and may therefore answer it. */
  remoteObserved: boolean;
}

interface Deps<Question> {
  timeoutSeconds: number;
  show: (payload: PendingPayload<Question>) => void;
  hide: (requestId: string) => void;
  /** Tells a user who does not look at the window that the conversation waits. */
  notify: (subChatId: string) => void;
}

export const confirmationReasons = {
  approved: 'approved',
  cancelled: 'cancelled',
  timedOut: 'timed_out',
  cooldown: 'cooldown',
} as const;

/** Holds the questions that the user has not answered yet. Each is settled exactly once. */
export class PendingConfirmations<Question extends CallerContext> {
  readonly #deps: Deps<Question>;
  readonly #entries = new Map<string, Entry<Question>>();
  readonly #settled = new Emitter<{ payload: PendingPayload<Question>; status: string }>();

  /** Fires with each answer, expiry and withdrawal. */
  readonly onSettled = this.#settled.on;

  constructor(deps: Deps<Question>) {
    this.#deps = deps;
  }

  /** Asks the user. Without an answer it resolves as "timed_out", and after an abort as "cancelled". */
  request(question: Question, signal?: AbortSignal): Promise<ConfirmationDecision> {
    const { timeoutSeconds, show, hide, notify } = this.#deps;
    const timeoutMs = timeoutSeconds * 1000;
    const requestId = randomUUID();
    const payload = { ...question, requestId, expiresAt: Date.now() + timeoutMs };
    const withdraw = (): void => this.#settle(requestId, refuse('cancelled'));
    return new Promise<ConfirmationDecision>((resolve) => {
      if (signal?.aborted) {
        resolve(refuse('cancelled'));
        return;
      }
      const expire = (): void => this.#settle(requestId, refuse('timedOut'));
      this.#entries.set(requestId, {
        payload,
        timer: setTimeout(expire, timeoutMs),
        resolve,
        notifyResolved: () => hide(requestId),
        remoteObserved: false,
      });
      signal?.addEventListener('abort', withdraw, { once: true });
      show(payload);
      notify(question.subChatId);
    }).finally(() => signal?.removeEventListener('abort', withdraw));
  }

  /** Shows the open questions to a page that does not know them yet. */
  showAgain(): void {
    for (const { payload } of this.#entries.values()) this.#deps.show(payload);
  }

  /** Applies the answer from the main window. Returns false if the question is no longer open. */
  answer(requestId: string, approved: boolean): boolean {
    const reason = approved ? confirmationReasons.approved : confirmationReasons.cancelled;
    return this.#settleInTime(requestId, { approved, reason });
  }

  /** Returns the open questions, and lets remote clients answer them from now on. */
  observeRemotely(): PendingPayload<Question>[] {
    return Array.from(this.#entries.values(), (entry) => {
      entry.remoteObserved = true;
      return entry.payload;
    });
  }

  /** Applies a remote client's answer. Returns whether it took effect. */
  resolveRemotePendingConfirmation(requestId: string, decision: ConfirmationDecision): boolean {
    if (!this.#entries.get(requestId)?.remoteObserved) return false;
    return this.#settleInTime(requestId, decision);
  }

  hasPending(subChatId: string): boolean {
    return Array.from(this.#entries.values()).some(
      ({ payload }) => payload.subChatId === subChatId,
    );
  }

  /** Withdraws every question, because its agent no longer runs. */
  cancelAll(): void {
    for (const requestId of this.#entries.keys()) this.#settle(requestId, refuse('cancelled'));
  }

  #settleInTime(requestId: string, decision: ConfirmationDecision): boolean {
    const entry = this.#entries.get(requestId);
    if (!entry) return false;
    const isLate = Date.now() >= entry.payload.expiresAt;
    this.#settle(requestId, isLate ? refuse('timedOut') : decision);
    return !isLate;
  }

  #settle(requestId: string, decision: ConfirmationDecision): void {
    const entry = this.#entries.get(requestId);
    if (!entry) return;
    this.#entries.delete(requestId);
    clearTimeout(entry.timer);
    entry.notifyResolved();
    this.#settled.emit({ payload: entry.payload, status: decision.reason });
    entry.resolve(decision);
  }
}

function refuse(reason: keyof typeof confirmationReasons): ConfirmationDecision {
  return { approved: false, reason: confirmationReasons[reason] };
}
