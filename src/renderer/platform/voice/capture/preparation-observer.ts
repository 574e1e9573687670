import { microphoneErrorNames } from '#shared/voice/observations.ts';
import type { MicrophoneErrorName, MicrophoneStage, PreparationEvent } from './types.ts';

type Status = PreparationEvent['status'];

const maxEvents = 64;
const contextStates = ['suspended', 'running', 'closed', 'interrupted'];
const highestSampleRate = 384_000;

/** Reports how the microphone is prepared, in fixed names and numbers only. Never changes the course of it. */
export class PreparationObserver {
  readonly #getCallback: () => ((event: PreparationEvent) => unknown) | undefined;
  readonly #getContext: () => AudioContext | undefined;
  readonly #createdAt = readClock();
  readonly #startedAt = new Map<MicrophoneStage, number>();
  #elapsedMs = 0;
  #count = 0;
  #isClosed = false;

  constructor(
    getCallback: () => ((event: PreparationEvent) => unknown) | undefined,
    getContext: () => AudioContext | undefined,
  ) {
    this.#getCallback = getCallback;
    this.#getContext = getContext;
  }

  sync<Value>(stage: MicrophoneStage, run: () => Value): Value {
    this.#emit(stage, 'started');
    try {
      const value = run();
      this.#emit(stage, 'ok');
      return value;
    } catch (error) {
      this.fail(stage, error);
      throw error;
    }
  }

  /** Runs the step at once, so that it still belongs to the user's gesture. */
  async promise<Value>(stage: MicrophoneStage, run: () => Promise<Value>): Promise<Value> {
    this.#emit(stage, 'started');
    try {
      const value = await run();
      this.#emit(stage, 'ok');
      return value;
    } catch (error) {
      this.fail(stage, error);
      throw error;
    }
  }

  /** Reports the first failure. Whatever follows from it stays unreported. */
  fail(stage: MicrophoneStage, cause?: unknown, code = 'SDK_RECORDER_ERROR'): void {
    this.#emit(stage, 'failed', { errorName: readErrorName(cause), code });
    this.#isClosed = true;
  }

  progress(stage: MicrophoneStage, status: Status): void {
    if (status === 'failed') this.fail(stage);
    else this.#emit(stage, status);
  }

  complete(): void {
    this.#isClosed = true;
  }

  cancel(): void {
    this.#emit('prepare_cancelled', 'cancelled');
    this.#isClosed = true;
  }

  #emit(
    stage: MicrophoneStage,
    status: Status,
    failure?: { errorName: MicrophoneErrorName; code: string },
  ): void {
    if (this.#isClosed || this.#count >= maxEvents) return;
    const elapsedMs = this.#measure();
    if (status === 'started') this.#startedAt.set(stage, elapsedMs);
    const durationMs = Math.max(0, elapsedMs - (this.#startedAt.get(stage) ?? 0));
    const event: PreparationEvent = Object.freeze({
      schemaVersion: 1,
      seq: this.#count,
      elapsedMs,
      stage,
      status,
      ...(status === 'started' ? {} : { durationMs }),
      ...failure,
      ...this.#readContext(),
    });
    this.#count += 1;
    void (async () => this.#getCallback()?.(event))().catch(() => {});
  }

  #measure(): number {
    const elapsed = readClock() - this.#createdAt;
    this.#elapsedMs = Math.max(this.#elapsedMs, Number.isFinite(elapsed) ? elapsed : 0);
    return this.#elapsedMs;
  }

  #readContext(): Pick<PreparationEvent, 'contextState' | 'contextSampleRateHz'> {
    try {
      const context = this.#getContext();
      if (!context) return {};
      const { state, sampleRate } = context;
      const hasRate =
        Number.isFinite(sampleRate) && sampleRate > 0 && sampleRate <= highestSampleRate;
      return {
        ...(contextStates.includes(state) ? { contextState: state } : {}),
        ...(hasRate ? { contextSampleRateHz: sampleRate } : {}),
      };
    } catch {
      return {};
    }
  }
}

function readClock(): number {
  const now = performance.now();
  return Number.isFinite(now) ? now : Date.now();
}

function readErrorName(error: unknown): MicrophoneErrorName {
  try {
    const { name } = error as Error;
    return microphoneErrorNames.find((known) => known === name) ?? 'Unknown';
  } catch {
    return 'Unknown';
  }
}
