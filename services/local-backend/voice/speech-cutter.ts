/** Speech without the silence around it. The positions count samples from the start of the stream. */
export interface SpeechPiece {
  samples: Int16Array;
  start: number;
}

const stepSamples = 160;
const stepsPerSecond = 100;

/** The noise is the quietest moment of the last seconds, because even fast speakers pause between words. */
const noiseWindowSteps = 3 * stepsPerSecond;
const smoothedSteps = 5;
/** Speech that begins at once must not count as noise. */
const loudestNoise = 300;
const quietestSpeech = 40;
const speechOverNoise = 2.5;
/** Shorter sounds are clicks. */
const leastSpeechSteps = 6;

const leadSteps = 0.5 * stepsPerSecond;
const tailSteps = 0.3 * stepsPerSecond;
/** Short pieces give the server little context, so they end only after a longer pause. */
const shortPieceSteps = 4 * stepsPerSecond;
const pauseSteps = 0.7 * stepsPerSecond;
const longPauseSteps = 1.5 * stepsPerSecond;
/** Many models hear 30 seconds at a time. */
const longestPieceSteps = 28 * stepsPerSecond;
const searchedSteps = 8 * stepsPerSecond;

/** Cuts a stream of 16 kHz samples at pauses, and leaves silence out. */
export class SpeechCutter {
  #rest = new Int16Array(0);
  /** The steps since the last cut, with their loudness. */
  #steps: { samples: Int16Array; level: number }[] = [];
  #start = 0;
  #levels: number[] = [];
  #speechSteps = 0;
  #quietSteps = 0;

  /** The speech before this position has been returned, or there was none. */
  get position(): number {
    return this.#start;
  }

  push(samples: Int16Array): SpeechPiece[] {
    const all = new Int16Array(this.#rest.length + samples.length);
    all.set(this.#rest);
    all.set(samples, this.#rest.length);
    const pieces: SpeechPiece[] = [];
    let offset = 0;
    for (; offset + stepSamples <= all.length; offset += stepSamples) {
      const piece = this.#add(all.slice(offset, offset + stepSamples));
      if (piece) pieces.push(piece);
    }
    this.#rest = all.slice(offset);
    return pieces;
  }

  /** Returns the speech since the last cut. */
  finish(): SpeechPiece | undefined {
    if (this.#rest.length > 0) this.#steps.push({ samples: this.#rest, level: 0 });
    this.#rest = new Int16Array(0);
    const piece = this.#cut(this.#steps.length - Math.max(0, this.#quietSteps - tailSteps));
    this.#drop(this.#steps.length);
    return piece;
  }

  #add(samples: Int16Array): SpeechPiece | undefined {
    const level = loudnessOf(samples);
    this.#steps.push({ samples, level });
    this.#levels.push(level);
    if (this.#levels.length > noiseWindowSteps) this.#levels.shift();
    const isSpeech = level > Math.max(quietestSpeech, this.#noise() * speechOverNoise);
    this.#quietSteps = isSpeech ? 0 : this.#quietSteps + 1;
    if (isSpeech) this.#speechSteps += 1;
    const { length } = this.#steps;
    if (this.#speechSteps < leastSpeechSteps) {
      // A click is forgotten once nothing has followed it.
      if (this.#quietSteps >= leadSteps) this.#speechSteps = 0;
      if (this.#speechSteps === 0 && length > leadSteps) this.#drop(length - leadSteps);
      return undefined;
    }
    const pause = length - this.#quietSteps < shortPieceSteps ? longPauseSteps : pauseSteps;
    if (this.#quietSteps >= pause) return this.#cut(length - this.#quietSteps + tailSteps);
    return length >= longestPieceSteps ? this.#cut(this.#findQuietest()) : undefined;
  }

  #cut(count: number): SpeechPiece | undefined {
    const start = this.#start;
    const hasSpeech = this.#speechSteps >= leastSpeechSteps;
    const steps = this.#drop(count);
    if (!hasSpeech) return undefined;
    const samples = new Int16Array(steps.reduce((sum, step) => sum + step.samples.length, 0));
    let offset = 0;
    for (const step of steps) {
      samples.set(step.samples, offset);
      offset += step.samples.length;
    }
    return { samples, start };
  }

  #drop(count: number): { samples: Int16Array; level: number }[] {
    const dropped = this.#steps.splice(0, count);
    for (const { samples } of dropped) this.#start += samples.length;
    // What is left after a cut within speech belongs to it.
    this.#speechSteps = this.#quietSteps < this.#steps.length ? leastSpeechSteps : 0;
    return dropped;
  }

  /** Returns the quietest place near the end, so that a long speech is not cut within a word. */
  #findQuietest(): number {
    const first = this.#steps.length - searchedSteps;
    let quietest = { at: this.#steps.length, level: Infinity };
    for (let at = first; at + smoothedSteps <= this.#steps.length; at += 1) {
      const level = mean(this.#steps.slice(at, at + smoothedSteps).map((step) => step.level));
      if (level < quietest.level) quietest = { at: at + Math.ceil(smoothedSteps / 2), level };
    }
    return quietest.at;
  }

  #noise(): number {
    let noise = loudestNoise;
    for (let at = 0; at + smoothedSteps <= this.#levels.length; at += smoothedSteps)
      noise = Math.min(noise, mean(this.#levels.slice(at, at + smoothedSteps)));
    return noise;
  }
}

function loudnessOf(samples: Int16Array): number {
  let sum = 0;
  for (const sample of samples) sum += sample * sample;
  return Math.sqrt(sum / samples.length);
}

function mean(values: readonly number[]): number {
  return values.reduce((sum, value) => sum + value, 0) / values.length;
}
