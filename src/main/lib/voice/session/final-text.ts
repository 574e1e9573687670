import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { errorCode } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { VOICE_INPUT_EVENTS } from '#shared/tracking-events/voice-input.ts';

export type FinalizeOutcome = 'completed' | 'timeout' | 'closed';

interface FinalizeWaiter {
  resolve?: (outcome: FinalizeOutcome) => void;
  hardTimer?: NodeJS.Timeout;
  settleTimer?: NodeJS.Timeout;
  hasFinal: boolean;
}

type Polish = (text: string, signal: AbortSignal) => Promise<string>;

export interface PolishConfig {
  /** Names the input that receives the text. */
  source: string;
  /** Resolves with undefined if nothing can polish. Until then, the text stays as it is. */
  prepared: Promise<Polish | undefined>;
}

interface Options {
  sessionId: string;
  identityScope: LocalIdentityScope;
  polishConfig: PolishConfig;
  limits: {
    ASR_FINALIZE_HARD_TIMEOUT_MS: number;
    ASR_FINALIZE_SETTLE_MS: number;
    ASR_POLISH_RESULT_TIMEOUT_MS: number;
  };
  track: (event: { event_type: string } & Record<string, unknown>) => void;
  log: CategoryLogger;
}

/** Waits for the end of a dictation's text, and has it polished. */
export class FinalText {
  /** The polished text, if there is one. */
  polishedText: string | undefined;
  readonly #options: Options;
  readonly #polishing = new AbortController();
  #polish: Polish | undefined;
  #isPolished = false;
  #waiter: FinalizeWaiter | undefined;

  constructor(options: Options) {
    this.#options = options;
    const { polishConfig, log, sessionId } = options;
    polishConfig.prepared.then(
      (polish) => {
        this.#polish = polish;
      },
      (error: unknown) =>
        log.warn('Failed to prepare the polishing', { sessionId, code: errorCode(error) }),
    );
  }

  /** Every caller gets the same outcome. */
  wait(): Promise<FinalizeOutcome> {
    const waiter = this.#waiter;
    if (!waiter) {
      return new Promise((resolve) => {
        this.#waiter = { resolve, hasFinal: false };
        this.#startHardTimer();
      });
    }
    const { resolve: earlier } = waiter;
    if (!earlier) return Promise.resolve('closed');
    return new Promise((resolve) => {
      waiter.resolve = (outcome) => {
        earlier(outcome);
        resolve(outcome);
      };
    });
  }

  /** The service has recognised another passage. */
  notePassage(isFinal: boolean): void {
    if (!isFinal) return this.#startHardTimer();
    const waiter = this.#noteFinal();
    if (!waiter) return undefined;
    if (this.#isPolishPending) return this.#waitForPolishedText(waiter, 'final_result');
    const { ASR_FINALIZE_SETTLE_MS } = this.#options.limits;
    waiter.settleTimer = setTimeout(() => this.#resolve('completed'), ASR_FINALIZE_SETTLE_MS);
    return undefined;
  }

  /** The service has said that it is done with the speech, of which this is the text. */
  noteDone(text: string): void {
    this.#startPolishing(text);
    const waiter = this.#noteFinal();
    if (!waiter) return;
    if (this.#isPolishPending) this.#waitForPolishedText(waiter, 'speech_done');
    else this.#resolve('completed');
  }

  /** Nobody waits for the text any more. */
  close(): void {
    this.#polishing.abort();
    this.#resolve('closed');
  }

  get #isPolishPending(): boolean {
    return this.#polish !== undefined && !this.#isPolished;
  }

  #noteFinal(): FinalizeWaiter | undefined {
    const waiter = this.#waiter;
    if (!waiter) return undefined;
    waiter.hasFinal = true;
    clearTimeout(waiter.hardTimer);
    clearTimeout(waiter.settleTimer);
    return waiter;
  }

  #startPolishing(text: string): void {
    const { signal } = this.#polishing;
    const { identityScope, sessionId, log } = this.#options;
    const polish = this.#polish;
    if (!polish || !text) {
      this.#isPolished = true;
      return;
    }
    const complete = (polished?: string): void => {
      if (signal.aborted) return;
      this.#isPolished = true;
      this.polishedText = polished;
      this.#resolve('completed');
    };
    runWithChatIdentityScope(identityScope, () => polish(text, signal)).then(
      complete,
      (error: unknown) => {
        log.warn('Failed to polish dictated text', { sessionId, code: errorCode(error) });
        complete();
      },
    );
  }

  #waitForPolishedText(waiter: FinalizeWaiter, waitPoint: string): void {
    const { limits, track, polishConfig } = this.#options;
    const timeoutMs = limits.ASR_POLISH_RESULT_TIMEOUT_MS;
    waiter.settleTimer = setTimeout(() => {
      track({
        event_type: VOICE_INPUT_EVENTS.POLISH_TIMEOUT,
        source: polishConfig.source || 'unknown',
        timeout_ms: timeoutMs,
        wait_point: waitPoint,
      });
      this.#resolve('timeout');
    }, timeoutMs);
  }

  /** Counts from the last passage. */
  #startHardTimer(): void {
    const waiter = this.#waiter;
    if (!waiter || waiter.hasFinal) return;
    clearTimeout(waiter.hardTimer);
    waiter.hardTimer = setTimeout(
      () => this.#resolve('timeout'),
      this.#options.limits.ASR_FINALIZE_HARD_TIMEOUT_MS,
    );
  }

  #resolve(outcome: FinalizeOutcome): void {
    const waiter = this.#waiter;
    if (!waiter) return;
    clearTimeout(waiter.hardTimer);
    clearTimeout(waiter.settleTimer);
    const { resolve } = waiter;
    waiter.resolve = undefined;
    resolve?.(outcome);
  }
}
