import { AudioCodecError } from './codec-error.ts';
import { countPacketSamples } from './codec-memory.ts';
import type { AudioInspector, AudioProfile, OpusModule, RawAccounting } from './types.ts';

export const RAW_OPUS_PROFILE = 'raw-opus-16k-20ms-v1';

const FRAME_SAMPLES = 320;
const LOOKAHEAD_SAMPLES = 104;
/** Three minutes. */
const MAX_SAMPLES = 2_880_000;

export function createRawOpusProfile(module: OpusModule): AudioProfile {
  return Object.freeze({ createInspector: () => new RawOpusInspector(module) });
}

/** Throws unless the packet is one 20 ms frame of 40 bytes. */
export function inspectRawOpusPacket(
  module: OpusModule,
  bytes: Uint8Array,
): { readonly decodedSamples: 320 } {
  if (bytes.length !== 40) throw new AudioCodecError('AUDIO_INPUT', '裸 Opus 包长度不合法');
  if (countPacketSamples(module, bytes) !== FRAME_SAMPLES)
    throw new AudioCodecError('AUDIO_INPUT', '裸 Opus 包结构不合法');
  return { decodedSamples: FRAME_SAMPLES };
}

/** Raw packets carry no trimming data, so this checks what the recorder says about their valid samples. */
class RawOpusInspector implements AudioInspector {
  readonly #module: OpusModule;
  #packets = 0;
  #validSamples = 0;
  /** A packet with fewer valid samples than it could have is the last one. */
  #isSealed = false;
  #isComplete = false;
  #hasFailed = false;

  constructor(module: OpusModule) {
    this.#module = module;
  }

  inspect(bytes: Uint8Array, accounting?: RawAccounting): { readonly sampleCount: number } {
    try {
      return this.#inspect(bytes, accounting);
    } catch (error) {
      this.#hasFailed = true;
      throw new AudioCodecError('AUDIO_INPUT', '裸 Opus 包或本地样本计量不合法', error);
    }
  }

  assertComplete(expectedValidSamples: number): void {
    const packets = Math.ceil((expectedValidSamples + LOOKAHEAD_SAMPLES) / FRAME_SAMPLES);
    this.#isComplete =
      !this.#hasFailed &&
      expectedValidSamples >= 1 &&
      this.#validSamples === expectedValidSamples &&
      this.#packets === packets;
    if (this.#isComplete) return;
    this.#hasFailed = true;
    throw new AudioCodecError('AUDIO_INPUT', '裸 Opus 流缺包或有效样本不完整');
  }

  #inspect(bytes: Uint8Array, accounting?: RawAccounting): { readonly sampleCount: number } {
    const maximum = this.#packets === 0 ? FRAME_SAMPLES - LOOKAHEAD_SAMPLES : FRAME_SAMPLES;
    const sampleCount = accounting?.validSamples ?? 0;
    const isCounted =
      accounting?.decodedSamples === FRAME_SAMPLES &&
      Number.isInteger(sampleCount) &&
      sampleCount >= 1 &&
      sampleCount <= maximum &&
      this.#validSamples + sampleCount <= MAX_SAMPLES;
    if (this.#hasFailed || this.#isComplete || this.#isSealed)
      throw new Error('The stream has ended');
    if (!isCounted) throw new Error('Wrong sample count');
    inspectRawOpusPacket(this.#module, bytes);
    this.#packets++;
    this.#validSamples += sampleCount;
    this.#isSealed = sampleCount < maximum;
    return Object.freeze({ sampleCount });
  }
}
