import type { AsrTelemetryQueue } from './telemetry-queue.ts';
import type { TelemetryEvent } from './types.ts';

type Stage = 'preparation' | 'streaming' | 'finalize' | 'completed_wait';

interface Options {
  sessionId: string;
  startedAtMs: number;
  queue: AsrTelemetryQueue;
  /** Returns the service's name for the task, once it has one. */
  getTransactionId: () => string | undefined;
  /** Returns how the recording began, if it runs beside the preparation. */
  getCapture: () => object | undefined;
}

const sdkVersion = '0.1.26111401';

/** Reports the stages of one recognition task, and how long each has taken. */
export class TaskReports {
  readonly #options: Options;
  #stage: Stage = 'preparation';
  #stageStartedAtMs: number;
  #lastEvent = -1;

  constructor(options: Options) {
    this.#options = options;
    this.#stageStartedAtMs = options.startedAtMs;
  }

  get stage(): Stage {
    return this.#stage;
  }

  enterStage(stage: Stage, nowMs: number): void {
    this.finishStage('ok', nowMs);
    this.#stage = stage;
    this.#stageStartedAtMs = nowMs;
  }

  finishStage(status: string, nowMs: number): void {
    const durationMs = Math.max(0, nowMs - this.#stageStartedAtMs);
    this.report('asr.stage_finished', nowMs, { stage: this.#stage, status, durationMs });
  }

  report(event: TelemetryEvent['event'], nowMs: number, fields: object = {}): void {
    const { sessionId, startedAtMs, queue, getTransactionId, getCapture } = this.#options;
    const eventSeq = (this.#lastEvent += 1);
    const transactionId = getTransactionId();
    const isOfTask = event === 'asr.task_started' || event === 'asr.task_finished';
    const capture = isOfTask ? getCapture() : undefined;
    queue.push({
      schemaVersion: 1,
      sessionId,
      eventSeq,
      eventId: `${sessionId}:${eventSeq}`,
      elapsedMs: Math.max(0, nowMs - startedAtMs),
      sdkVersion,
      implementation: 'page',
      droppedBeforeThis: 0,
      ...(transactionId !== undefined && { transactionId }),
      event,
      ...fields,
      ...(capture && { capture }),
    });
  }
}
