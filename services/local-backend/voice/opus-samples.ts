import { OpusDecoder } from 'opus-decoder';
import { PRE_SKIP, readOggPage } from '#platform/audio/ogg-pages.ts';
import { RAW_OPUS_PROFILE } from '#platform/audio/raw-profile.ts';

const headerPages = 2;
/** Opus counts in 48 kHz samples. */
const clockRatio = 3;
const lookahead = PRE_SKIP / clockRatio;

/** Turns the upload units of one recording into 16 kHz samples. */
export class OpusSamples {
  readonly #decoder = new OpusDecoder({ channels: 1, sampleRate: 16_000, preSkip: 0 });
  readonly #isRaw: boolean;
  /** Counts the samples that the decoder has returned, with the lookahead at their start. */
  #decoded = 0;

  constructor(profileId: string | undefined) {
    this.#isRaw = profileId === RAW_OPUS_PROFILE;
  }

  /** Throws if the unit is damaged. */
  async decode(unit: Uint8Array): Promise<Int16Array> {
    await this.#decoder.ready;
    const { packets, end } = this.#isRaw ? { packets: [unit], end: Infinity } : readUnit(unit);
    const { channelData, errors } = this.#decoder.decodeFrames(packets);
    const [samples] = channelData;
    if (!samples || errors.length > 0) throw new Error('The audio is damaged');
    const from = Math.max(0, lookahead - this.#decoded);
    // The last page says how much of its last packet is speech.
    const valid = samples.subarray(from, Math.max(from, end - this.#decoded));
    this.#decoded += samples.length;
    return Int16Array.from(valid, (value) => Math.max(-1, Math.min(1, value)) * 0x7fff);
  }

  free(): void {
    void this.#decoder.ready.then(() => this.#decoder.free());
  }
}

function readUnit(unit: Uint8Array): { packets: Uint8Array[]; end: number } {
  const packets: Uint8Array[] = [];
  let end = 0;
  for (let rest = unit; rest.length > 0;) {
    const page = readOggPage(rest);
    if (page.sequence >= headerPages) packets.push(...page.packets);
    end = page.granule / clockRatio;
    rest = rest.subarray(page.length);
  }
  return { packets, end };
}
