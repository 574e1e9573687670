import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { createFailClosedDecision, type HookDecision } from '../hook-decision.ts';
import type { HookInvocation } from '../hook-input.ts';
import { runHookHandler } from '../run-hook-handler.ts';

export type HostInvocation = HookInvocation & {
  signal: AbortSignal;
  model?: string;
  permissionMode?: string;
  subChatId?: string;
};

export interface HostHookRegistration {
  id: string;
  event: HookInvocation['event'];
  source: string;
  /** Lower numbers run first. */
  priority: number;
  matcher?: string;
  handlers: ((invocation: HostInvocation) => Promise<HookDecision>)[];
  resetForNewTurn?: (turn: { subChatId: string }) => void;
  timeoutMs?: number;
}

/** Runs the registered handlers of one engine session. */
export class HostHookPlan {
  readonly #registrations: Map<string, HostHookRegistration>;
  readonly #log: CategoryLogger;
  #closeReason: string | undefined;

  constructor(registrations: readonly HostHookRegistration[], log: CategoryLogger) {
    const ordered = registrations.toSorted((a, b) => a.priority - b.priority);
    this.#registrations = new Map(ordered.map((registration) => [registration.id, registration]));
    this.#log = log;
  }

  /** Runs one handler. A failure denies a tool call and is ignored for every other event. Throws after `close`. */
  async dispatchHandler(
    registrationId: string,
    handlerIndex: number,
    invocation: HostInvocation,
  ): Promise<HookDecision> {
    if (this.#closeReason !== undefined)
      throw new Error(`The hook plan is closed: ${this.#closeReason}`);
    const { handlers, timeoutMs } = this.#registrations.get(registrationId) ?? {};
    const handler = handlers?.[handlerIndex];
    if (!handler) throw new Error(`Unknown hook handler: ${registrationId}`);
    const { event, signal } = invocation;
    try {
      return await runHookHandler(
        (bounded) => handler({ ...invocation, signal: bounded }),
        signal,
        timeoutMs,
      );
    } catch (error) {
      signal.throwIfAborted();
      this.#log.warn('Failed to run a hook', { registrationId, error: errorMessage(error) });
      if (event !== 'tool.before') return {};
      return createFailClosedDecision(event, 'A check before this call failed; it did not run.');
    }
  }

  startTurn(turn: { subChatId: string }): void {
    for (const { resetForNewTurn } of this.#registrations.values()) resetForNewTurn?.(turn);
  }

  close({ reason }: { reason: string }): void {
    this.#closeReason ??= reason;
  }
}
