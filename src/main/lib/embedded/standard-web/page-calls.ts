import { randomUUID } from 'node:crypto';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { CodedError } from '#shared/errors.ts';

interface Pending {
  windowId: number;
  finish: (answer: unknown) => void;
  fail: (error: Error) => void;
}

/** Questions to the page of a window, each of which gets one answer. */
export class PageCalls<Call extends { callId: string }> {
  readonly #sent = new Emitter<{ windowId: number; call: Call }>();
  readonly #pending = new Map<string, Pending>();
  readonly #listening = new Map<number, number>();

  /** Returns whether a page of the window takes questions. */
  isAnswered(windowId: number): boolean {
    return (this.#listening.get(windowId) ?? 0) > 0;
  }

  /** Calls the listener with the questions to a window. */
  listen(windowId: number, listener: (call: Call) => void): Dispose {
    const count = (change: number): void => {
      this.#listening.set(windowId, (this.#listening.get(windowId) ?? 0) + change);
    };
    count(1);
    const stop = this.#sent.on(({ windowId: id, call }) => {
      if (id === windowId) listener(call);
    });
    return () => {
      stop();
      count(-1);
      if (!this.isAnswered(windowId)) this.#fail(windowId, 'The window has closed the page');
    };
  }

  /** Resolves with the page's answer. */
  async ask(
    windowId: number,
    question: Omit<Call, 'callId'>,
    signal: AbortSignal,
  ): Promise<unknown> {
    signal.throwIfAborted();
    if (!this.isAnswered(windowId)) throw failed('The page is not shown in any window');
    const callId = randomUUID();
    const abort = (): void => {
      this.#pending.get(callId)?.fail(failed('The page has not answered in time'));
    };
    signal.addEventListener('abort', abort, { once: true });
    try {
      return await new Promise((finish, fail) => {
        this.#pending.set(callId, { windowId, finish, fail });
        this.#sent.emit({ windowId, call: { ...question, callId } as Call });
      });
    } finally {
      this.#pending.delete(callId);
      signal.removeEventListener('abort', abort);
    }
  }

  /** Ignores answers that nobody waits for, and those of other windows. */
  answer(windowId: number, callId: string, answer: unknown, error?: string): void {
    const pending = this.#pending.get(callId);
    if (pending?.windowId !== windowId) return;
    if (error === undefined) pending.finish(answer);
    else pending.fail(failed(error));
  }

  #fail(windowId: number, message: string): void {
    for (const pending of this.#pending.values()) {
      if (pending.windowId === windowId) pending.fail(failed(message));
    }
  }
}

function failed(message: string): CodedError {
  return new CodedError('STANDARD_WEB_TOOL_FAILED', { message });
}
