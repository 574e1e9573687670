import { AudioCodecError } from './codec-error.ts';
import { allocate } from './codec-memory.ts';
import type {
  EncoderStats,
  OggUploadUnit,
  OpusModule,
  RawEncoderStats,
  RawUploadUnit,
  UploadUnit,
} from './types.ts';

/** 20 ms at 16 kHz. */
const FRAME_SAMPLES = 320;
const RAW_PACKET_BYTES = 40;
const MAX_UNIT_BYTES = 65_536;
const MAX_SERIAL = 0xffff_ffff;
const OVER_BUDGET = -5;
const PACKETS_WAITING = -6;

interface Messages {
  readonly badPush: string;
  readonly badUnit: string;
  readonly failed: string;
  readonly released: string;
  readonly finished: string;
}

/**
 * Encodes 16 kHz mono samples. The caller pushes at most `frameCapacitySamples` samples at a time and takes units until
 * there are none, then calls `finish` and takes the last ones. A failure releases the encoder.
 */
abstract class OpusEncoder<Unit extends UploadUnit> {
  protected readonly module: OpusModule;
  protected readonly handle: number;
  /** Names the exports of the stream's kind: "_codec_push", "_raw_push". */
  readonly #kind: 'codec' | 'raw';
  readonly #messages: Messages;
  readonly #input: number;
  #acceptedSamples = 0;
  #isFinished = false;
  #isReleased = false;

  constructor(module: OpusModule, kind: 'codec' | 'raw', handle: number, messages: Messages) {
    this.module = module;
    this.handle = handle;
    this.#kind = kind;
    this.#messages = messages;
    try {
      this.#input = allocate(module, FRAME_SAMPLES * 2);
    } catch (error) {
      module[`_${kind}_destroy`](handle);
      throw error;
    }
  }

  /** Returns how many samples the current frame still takes. */
  get frameCapacitySamples(): number {
    this.#assertOpen();
    return FRAME_SAMPLES - (this.#acceptedSamples % FRAME_SAMPLES);
  }

  get lookaheadSamples(): number {
    this.assertUsable();
    return this.module[`_${this.#kind}_lookahead`](this.handle);
  }

  getStats(): EncoderStats {
    this.assertUsable();
    return {
      acceptedSamples: this.#acceptedSamples,
      pendingSamples: this.module[`_${this.#kind}_pending_samples`](this.handle),
      pendingBytes: this.module[`_${this.#kind}_pending_bytes`](this.handle),
      peakSamples: this.module[`_${this.#kind}_peak_samples`](this.handle),
      peakBytes: this.module[`_${this.#kind}_peak_bytes`](this.handle),
      memoryBytes: this.module.HEAPU8.byteLength,
    };
  }

  push(samples: Int16Array): void {
    this.#assertOpen();
    if (!(samples instanceof Int16Array) || samples.length < 1 || samples.length > FRAME_SAMPLES)
      this.#fail('AUDIO_INPUT', this.#messages.badPush);
    this.module.HEAP16.set(samples, this.#input / 2);
    this.#check(this.module[`_${this.#kind}_push`](this.handle, this.#input, samples.length));
    this.#acceptedSamples += samples.length;
  }

  /** Flushes the encoder. Later calls do nothing. */
  finish(): void {
    this.assertUsable();
    if (this.#isFinished) return;
    const result = this.module[`_${this.#kind}_finish`](this.handle);
    if (this.#kind === 'raw' && result === PACKETS_WAITING)
      throw new AudioCodecError('AUDIO_STATE', 'finish 前须取走全部已输出包，随后可重试');
    this.#check(result);
    this.#isFinished = true;
  }

  /** Returns the next finished unit, if there is one. The caller owns its bytes. */
  take(): Unit | undefined {
    this.assertUsable();
    const size = this.module[`_${this.#kind}_output_size`](this.handle);
    if (size === 0) return undefined;
    if (size < 0 || size > MAX_UNIT_BYTES) this.#fail('AUDIO_CODEC', this.#messages.badUnit);
    const start = this.module[`_${this.#kind}_output_data`](this.handle);
    const unit = this.readUnit(this.module.HEAPU8.slice(start, start + size));
    if (!unit) this.#fail('AUDIO_CODEC', this.#messages.badUnit);
    this.module[`_${this.#kind}_take`](this.handle);
    return Object.freeze(unit);
  }

  dispose(): void {
    if (this.#isReleased) return;
    this.#isReleased = true;
    this.module[`_${this.#kind}_destroy`](this.handle);
    this.module._free(this.#input);
  }

  /** Returns undefined if the module's output breaks its contract. */
  protected abstract readUnit(bytes: Uint8Array<ArrayBuffer>): Unit | undefined;

  protected assertUsable(): void {
    if (this.#isReleased) throw new AudioCodecError('AUDIO_STATE', this.#messages.released);
  }

  #assertOpen(): void {
    this.assertUsable();
    if (this.#isFinished) throw new AudioCodecError('AUDIO_STATE', this.#messages.finished);
  }

  #check(result: number): void {
    if (result >= 0) return;
    const code = result === OVER_BUDGET ? 'AUDIO_BACKPRESSURE' : 'AUDIO_CODEC';
    this.#fail(code, this.#messages.failed);
  }

  #fail(code: 'AUDIO_INPUT' | 'AUDIO_CODEC' | 'AUDIO_BACKPRESSURE', message: string): never {
    this.dispose();
    throw new AudioCodecError(code, message);
  }
}

/** Makes an Ogg Opus stream. Its first unit also holds the header pages; each unit ends with one audio page. */
export class OggOpusEncoder extends OpusEncoder<OggUploadUnit> {
  constructor(module: OpusModule, serial: number) {
    if (!Number.isInteger(serial) || serial < 0 || serial > MAX_SERIAL)
      throw new AudioCodecError('AUDIO_INPUT', 'Ogg serial不合法');
    const handle = module._codec_create(serial);
    if (handle === 0) throw new AudioCodecError('AUDIO_CODEC', 'Opus流初始化失败');
    super(module, 'codec', handle, {
      badPush: '编码输入须为1..320个PCM16样本',
      badUnit: '编码上传单元不合法',
      failed: 'Opus编码或缓存约束失败',
      released: '音频流已经释放',
      finished: '音频流已经结束',
    });
  }

  abort(): void {
    this.dispose();
  }

  protected readUnit(bytes: Uint8Array<ArrayBuffer>): OggUploadUnit | undefined {
    const sampleCount = this.module._codec_output_samples(this.handle);
    return sampleCount >= 1 ? { bytes, sampleCount } : undefined;
  }
}

/** Makes packets of 40 bytes, each with the number of its samples that are valid. */
export class RawOpusEncoder extends OpusEncoder<RawUploadUnit> {
  constructor(module: OpusModule) {
    if (!module._raw_create) throw new AudioCodecError('AUDIO_LOAD', 'WASM 不支持裸 Opus ABI');
    const handle = module._raw_create();
    if (handle === 0) throw new AudioCodecError('AUDIO_CODEC', '裸 Opus 初始化失败');
    super(module, 'raw', handle, {
      badPush: '编码输入须为 1..320 个 PCM16 样本',
      badUnit: '裸 Opus 输出不合法',
      failed: '裸 Opus 编码或容量约束失败',
      released: '裸 Opus 流已释放',
      finished: '裸 Opus 流已结束',
    });
  }

  override getStats(): RawEncoderStats {
    const stats = super.getStats();
    const packets = this.module._raw_frames(this.handle);
    return { ...stats, packets, decodedSamples: packets * FRAME_SAMPLES };
  }

  protected readUnit(bytes: Uint8Array<ArrayBuffer>): RawUploadUnit | undefined {
    const validSamples = this.module._raw_output_valid_samples(this.handle);
    const isValid =
      bytes.length === RAW_PACKET_BYTES && validSamples >= 1 && validSamples <= FRAME_SAMPLES;
    return isValid ? { bytes, decodedSamples: FRAME_SAMPLES, validSamples } : undefined;
  }
}
