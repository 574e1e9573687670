import { AudioCodecError } from './codec-error.ts';
import { allocate, countPacketSamples } from './codec-memory.ts';
import {
  assertOpusHead,
  assertOpusTags,
  FIRST_FLAG,
  invalidOgg,
  LAST_FLAG,
  type OggPage,
  PRE_SKIP,
  readOggPage,
} from './ogg-pages.ts';
import type { AudioInspector, AudioProfile, OpusModule, RawAccounting } from './types.ts';

/** Our own encoder's stream: frames of 20 ms, and five packets of 40 bytes a page. */
export const OGG_OPUS_PROFILE = 'ogg-opus-16k-20ms-v1';
export const LOCAL_OGG_OPUS_PROFILE = 'local-ogg-opus-16k-v1';
/** The stream of the KXAudio kit: frames of 60 ms, and one packet of any size a page. */
export const KXAUDIO_OGG_OPUS_PROFILE = 'kxaudio-ogg-opus-16k-60ms-v1';

const MAX_UNIT_BYTES = 65_536;
const HEADER_PAGES = 2;

/** Returns how many 16 kHz samples the packet decodes to. */
type PacketCheck = (packet: Uint8Array) => number;

/** Makes the profile of both `OGG_OPUS_PROFILE` and `LOCAL_OGG_OPUS_PROFILE`. */
export function createLocalOggOpusProfile(module: OpusModule): AudioProfile {
  const countSamples: PacketCheck = (packet) => {
    try {
      return countPacketSamples(module, packet);
    } catch (error) {
      throw invalidOgg(error);
    }
  };
  return Object.freeze({ createInspector: () => new OggOpusInspector(countSamples) });
}

/** Modules that failed inside a packet check. They must not be called again, not even to free memory. */
const moduleFaults = new WeakMap<OpusModule, AudioCodecError>();

export function createKxaudioOggOpusProfile(module: OpusModule): AudioProfile {
  const count = module._codec_packet_samples60;
  if (!count) throw new AudioCodecError('AUDIO_LOAD', 'WASM 制品缺少 KXAudioKit 60 ms 包检查');
  const assertSound = (): void => {
    const fault = moduleFaults.get(module);
    if (fault) throw fault;
  };
  const countSamples: PacketCheck = (packet) => {
    assertSound();
    try {
      const pointer = allocate(module, packet.length);
      module.HEAPU8.set(packet, pointer);
      const samples = count(pointer, packet.length);
      module._free(pointer);
      return samples;
    } catch (error) {
      if (error instanceof AudioCodecError) throw error;
      const message = 'KXAudioKit 60 ms 包检查执行失败';
      const fault = new AudioCodecError('AUDIO_CODEC', message, error);
      moduleFaults.set(module, fault);
      throw fault;
    }
  };
  assertSound();
  return Object.freeze({
    createInspector() {
      assertSound();
      return new KxaudioOggOpusInspector(countSamples);
    },
  });
}

/** Checks the pages of one stream in their order. Granules count 48 kHz samples including the pre-skip. */
abstract class OggInspector implements AudioInspector {
  protected pages = 0;
  protected hasFailed = false;
  #serial: number | undefined;
  #validSamples = 0;
  #hasEnded = false;

  inspect(bytes: Uint8Array, accounting?: RawAccounting): { readonly sampleCount: number } {
    try {
      const isOpen = !this.hasFailed && !this.#hasEnded;
      if (!isOpen || bytes.length < 1 || bytes.length > MAX_UNIT_BYTES) throw invalidOgg();
      const before = this.#validSamples;
      this.inspectUnit(bytes, accounting);
      return Object.freeze({ sampleCount: this.#validSamples - before });
    } catch (error) {
      this.hasFailed = true;
      throw error;
    }
  }

  assertComplete(expectedValidSamples: number): void {
    const isComplete = !this.hasFailed && this.#hasEnded && expectedValidSamples >= 1;
    if (!isComplete || this.#validSamples !== expectedValidSamples) throw invalidOgg();
  }

  protected abstract inspectUnit(bytes: Uint8Array, accounting?: RawAccounting): void;

  /** Reads the stream's next page. */
  protected readPage(bytes: Uint8Array): OggPage {
    const page = readOggPage(bytes);
    this.#serial ??= page.serial;
    if (page.sequence !== this.pages || page.serial !== this.#serial) throw invalidOgg();
    this.pages++;
    return page;
  }

  protected checkHeaderPage(page: OggPage, allowZeroPadding: boolean): void {
    const isFirst = page.sequence === 0;
    const flags = isFirst ? FIRST_FLAG : 0;
    if (page.flags !== flags || page.granule !== 0 || page.packets.length !== 1) throw invalidOgg();
    if (isFirst) assertOpusHead(page.packets[0]!);
    else assertOpusTags(page.packets[0]!, allowZeroPadding);
  }

  /** Adds an audio page after which the stream's packets hold `encoded` samples. Only the last one may be trimmed. */
  protected addAudioPage({ flags, granule }: OggPage, encoded: number, frame: number): void {
    const isLast = flags === LAST_FLAG;
    const isInPlace = isLast
      ? granule > encoded - frame && granule <= encoded
      : flags === 0 && granule === encoded;
    const validSamples = (granule - PRE_SKIP) / 3;
    if (!isInPlace || !Number.isInteger(validSamples) || validSamples <= this.#validSamples)
      throw invalidOgg();
    this.#validSamples = validSamples;
    this.#hasEnded = isLast;
  }
}

class OggOpusInspector extends OggInspector {
  readonly #countSamples: PacketCheck;
  #encoded = 0;

  constructor(countSamples: PacketCheck) {
    super();
    this.#countSamples = countSamples;
  }

  /** The first unit holds both header pages and an audio page, each later one a single audio page. */
  protected inspectUnit(bytes: Uint8Array): void {
    const expectedPages = this.pages === 0 ? HEADER_PAGES + 1 : 1;
    let offset = 0;
    for (let i = 0; i < expectedPages; i++) {
      const page = this.readPage(bytes.subarray(offset));
      offset += page.length;
      if (page.sequence < HEADER_PAGES) this.checkHeaderPage(page, false);
      else this.#checkAudioPage(page);
    }
    if (offset !== bytes.length) throw invalidOgg();
  }

  #checkAudioPage(page: OggPage): void {
    const { flags, packets } = page;
    const isFull = packets.length === 5;
    if (!isFull && (flags !== LAST_FLAG || packets.length > 5)) throw invalidOgg();
    if (!packets.every((packet) => packet.length === 40 && this.#countSamples(packet) === 320))
      throw invalidOgg();
    this.#encoded += packets.length * 960;
    this.addAudioPage(page, this.#encoded, 960);
  }
}

class KxaudioOggOpusInspector extends OggInspector {
  readonly #countSamples: PacketCheck;

  constructor(countSamples: PacketCheck) {
    super();
    this.#countSamples = countSamples;
  }

  override assertComplete(expectedValidSamples: number): void {
    try {
      super.assertComplete(expectedValidSamples);
    } catch (error) {
      this.hasFailed = true;
      throw error;
    }
  }

  /** Each unit is one page with one packet. */
  protected inspectUnit(bytes: Uint8Array, accounting?: RawAccounting): void {
    const page = this.readPage(bytes);
    const [packet] = page.packets;
    if (accounting || page.length !== bytes.length || page.packets.length !== 1) throw invalidOgg();
    if (page.sequence < HEADER_PAGES) {
      this.checkHeaderPage(page, true);
      return;
    }
    if (packet!.length < 3 || packet!.length > 3832) throw invalidOgg();
    this.addAudioPage(page, 2880 * (page.sequence - 1), 2880);
    if (this.#countSamples(packet!) !== 960) throw invalidOgg();
  }
}
