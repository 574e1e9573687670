import type { UploadUnit } from '#platform/audio/types.ts';
import { CaptureFault } from './capture-fault.ts';
import type { CaptureQueue } from './capture-queue.ts';
import type { AudioBudget, RecorderSink } from './types.ts';

type Observation = (sink: RecorderSink) => void;

const outputRate = 16_000;
const maxReplyBytes = 65_536;
const observationBytes = 64;

/** Passes encoded audio to the recognition task. Keeps it, within a budget, while there is no task yet. */
export class TaskDelivery {
  sink: RecorderSink | undefined;
  readonly #budget: AudioBudget | undefined;
  #observations: Observation[] = [];
  #units: UploadUnit[] = [];
  #offeredSamples = 0;

  /** Without a budget, nothing is expected before there is a task. */
  constructor(budget?: AudioBudget) {
    this.#budget = budget;
  }

  /** Delivers everything that was kept. Returns false if the task refuses some of it. */
  attach(sink: RecorderSink): boolean {
    this.sink = sink;
    for (const observe of this.#observations.splice(0)) observe(sink);
    return this.#units.splice(0).every((unit) => this.#offer(sink, unit));
  }

  observe(observation: Observation): void {
    if (this.sink) observation(this.sink);
    else this.#observations.push(observation);
  }

  /** Returns false if the task refuses a unit. */
  deliver(units: readonly UploadUnit[]): boolean {
    const areValid =
      Array.isArray(units) && units.every(({ bytes }: UploadUnit) => bytes instanceof Uint8Array);
    const size = areValid ? units.reduce((sum, { bytes }) => sum + bytes.byteLength, 0) : Infinity;
    if (size > maxReplyBytes) throw new CaptureFault();
    const { sink } = this;
    if (sink) return units.every((unit) => this.#offer(sink, unit));
    this.#units.push(...units);
    return true;
  }

  /** Throws if the page holds more audio than the budget allows. What the worker encodes counts until it is offered. */
  checkBudget(queue: CaptureQueue, rate: number): void {
    const budget = this.#budget;
    if (!budget) return;
    const { copiedAudioMs, bytes, units } = queue.retained;
    const captured = (queue.sourceFrames * 1000) / rate;
    const offered = (this.#offeredSamples * 1000) / outputRate;
    const unitBytes = this.#units.reduce((sum, unit) => sum + unit.bytes.buffer.byteLength, 0);
    const observations = this.#observations.length;
    const isOverBudget =
      Math.max(0, captured - offered) + copiedAudioMs > budget.maxAudioMs ||
      bytes + unitBytes + observations * observationBytes > budget.maxBytes ||
      units + this.#units.length + observations > budget.maxUnits;
    if (isOverBudget) throw new CaptureFault('SDK_BACKPRESSURE');
  }

  clear(): void {
    this.#observations = [];
    this.#units = [];
  }

  #offer(sink: RecorderSink, unit: UploadUnit): boolean {
    if (!('validSamples' in unit)) {
      this.#offeredSamples += unit.sampleCount;
      return sink.offerAudio(unit.bytes);
    }
    const { bytes, validSamples, decodedSamples } = unit;
    this.#offeredSamples += validSamples;
    return sink.offerAudio(bytes, { validSamples, decodedSamples });
  }
}
