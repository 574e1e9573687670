import type { InteractionResolution } from './interaction-settlement.ts';
import { readQuestions, readRecommendedAnswers } from './questions.ts';

export type AutoSelectEvent = { toolUseId: string } & (
  | { type: 'ask-user-question-auto-select-started'; autoSelectDeadlineAt: number }
  | { type: 'ask-user-question-auto-select-stopped' }
);

const timeoutMs = 60_000;

/** The countdown after which one question is answered with the options that the agent recommends. */
export class QuestionAutoSelect {
  /** When the question is answered, in milliseconds; undefined while no countdown runs. */
  deadlineAt: number | undefined;
  readonly #key: string;
  readonly #settle: (resolution: InteractionResolution) => void;
  #answeredInput: Record<string, unknown> | undefined;
  #emit: ((event: AutoSelectEvent) => void) | undefined;
  #timer: NodeJS.Timeout | undefined;
  #isDisabled = false;

  constructor(key: string, settle: (resolution: InteractionResolution) => void) {
    this.#key = key;
    this.#settle = settle;
  }

  configure(input: Record<string, unknown>, emit?: (event: AutoSelectEvent) => void): void {
    const answers = readRecommendedAnswers(readQuestions(this.#key, input));
    this.#answeredInput = answers && { ...input, answers };
    this.#emit = emit;
  }

  /** Starts the countdown, unless it is running, is disabled or has no answers to give. */
  start(announce: boolean): void {
    const updatedInput = this.#answeredInput;
    if (!updatedInput || this.#isDisabled || this.deadlineAt !== undefined) return;
    this.deadlineAt = Date.now() + timeoutMs;
    this.#timer = setTimeout(() => {
      this.#settle({
        approved: true,
        resolutionSource: 'system',
        auditSource: 'timeout',
        updatedInput,
      });
    }, timeoutMs);
    if (!announce) return;
    this.#emit?.({
      type: 'ask-user-question-auto-select-started',
      toolUseId: this.#key,
      autoSelectDeadlineAt: this.deadlineAt,
    });
  }

  /** Turns the automatic answer off for good. Returns whether a countdown was running. */
  disable(): boolean {
    this.#isDisabled = true;
    return this.stop();
  }

  /** Ends the countdown, which can start again. Returns whether it was running. */
  stop(): boolean {
    if (this.deadlineAt === undefined) return false;
    this.dispose();
    this.#emit?.({ type: 'ask-user-question-auto-select-stopped', toolUseId: this.#key });
    return true;
  }

  dispose(): void {
    clearTimeout(this.#timer);
    this.deadlineAt = undefined;
  }
}
