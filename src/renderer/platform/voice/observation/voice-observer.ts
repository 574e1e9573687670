import {
  maxBatchNodes,
  type PageNodeKind,
  type VoiceBatch,
  type VoiceEntry,
} from '#shared/voice/observations.ts';
import type { TelemetryEvent } from '../task/types.ts';

type Fields = Record<string, unknown>;

interface Reporter {
  start: { mutate: (input: { attemptId: string; entry: VoiceEntry }) => Promise<string | null> };
  report: { mutate: (input: { lease: string; batch: VoiceBatch }) => Promise<boolean> };
}

const reportIntervalMs = 1000;
const maxWaiting = maxBatchNodes;

const taskKinds = {
  'asr.task_started': 'task_started',
  'asr.stage_finished': 'stage_finished',
  'asr.task_finished': 'task_finished',
  'asr.cleanup': 'cleanup',
} as const satisfies Record<TelemetryEvent['event'], PageNodeKind>;

/** Reports how one dictation goes, about once a second. It never throws, and nothing waits for it. */
export class VoiceObserver {
  readonly #reporter: Reporter;
  readonly #lease: Promise<string | null>;
  #waiting: VoiceBatch['nodes'] = [];
  #seq = 0;
  #dropped = 0;
  #meter = { meterSamples: 0, silenceSamples: 0, maxVolume: 0 };
  #isMeterNew = false;
  #timer: ReturnType<typeof setTimeout> | undefined;
  #isFinished = false;

  constructor(reporter: Reporter, attemptId: string, entry: VoiceEntry) {
    this.#reporter = reporter;
    this.#lease = reporter.start.mutate({ attemptId, entry }).catch(() => null);
  }

  observe(kind: PageNodeKind, fields: Fields = {}): void {
    if (this.#isFinished) return;
    if (kind === 'meter') this.#addToMeter(fields);
    else this.#add(kind, fields);
    this.#timer ??= setTimeout(() => void this.#report(), reportIntervalMs);
  }

  /** Observes a recognition task. */
  observeTask({ event, sessionId, eventSeq, elapsedMs, ...rest }: TelemetryEvent): void {
    const { droppedBeforeThis: sdkDropped, cleanup, ...fields } = rest;
    const ids = { sdkSessionId: sessionId, sdkEventSeq: eventSeq, sdkElapsedMs: elapsedMs };
    this.observe(taskKinds[event], { ...fields, ...(cleanup as object), ...ids, sdkDropped });
  }

  /** Ends the attempt. Later observations are ignored. */
  finish(fields: Fields): void {
    if (this.#isFinished) return;
    this.observe('attempt_finished', fields);
    this.#isFinished = true;
    void this.#report();
  }

  #add(kind: PageNodeKind, fields: Fields): void {
    this.#seq += 1;
    if (this.#waiting.length >= maxWaiting) {
      this.#waiting.shift();
      this.#dropped += 1;
    }
    this.#waiting.push({ seq: this.#seq, kind, fields });
  }

  /** The meter reports twenty times a second, so only its sums are sent. */
  #addToMeter({ meterSamples = 1, silenceSamples = 0, maxVolume = 0 }: Fields): void {
    const sums = this.#meter;
    this.#meter = {
      meterSamples: sums.meterSamples + Number(meterSamples),
      silenceSamples: sums.silenceSamples + Number(silenceSamples),
      maxVolume: Math.max(sums.maxVolume, Number(maxVolume)),
    };
    this.#isMeterNew = true;
  }

  async #report(): Promise<void> {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    if (this.#isMeterNew) this.#add('meter', this.#meter);
    this.#isMeterNew = false;
    const batch = { dropped: this.#dropped, nodes: this.#waiting };
    this.#waiting = [];
    const lease = await this.#lease;
    if (lease) await this.#reporter.report.mutate({ lease, batch }).catch(() => false);
  }
}
