/** The audio codec layer's data: what its modules, streams, inspectors and workers exchange. */

export type AudioCodecErrorCode =
  | 'AUDIO_LOAD'
  | 'AUDIO_CODEC'
  | 'AUDIO_INPUT'
  | 'AUDIO_STATE'
  | 'AUDIO_BACKPRESSURE';

/** A codec module works only on buffers inside its own memory, which never grows. */
export interface CodecMemory {
  readonly HEAPU8: Uint8Array<ArrayBuffer>;
  readonly HEAP16: Int16Array<ArrayBuffer>;
  readonly HEAPF32: Float32Array<ArrayBuffer>;
  /** Returns a pointer, or 0 if the size does not fit. */
  _malloc(size: number): number;
  _free(pointer: number): void;
}

/** Handles and pointers are integers, and 0 means failure. Negative results are failures too. */
export interface OpusModule extends CodecMemory {
  _codec_create(serial: number): number;
  _codec_destroy(handle: number): void;
  _codec_lookahead(handle: number): number;
  _codec_push(handle: number, pointer: number, count: number): number;
  _codec_finish(handle: number): number;
  _codec_output_size(handle: number): number;
  _codec_output_data(handle: number): number;
  _codec_output_samples(handle: number): number;
  _codec_take(handle: number): number;
  _codec_pending_samples(handle: number): number;
  _codec_pending_bytes(handle: number): number;
  _codec_peak_samples(handle: number): number;
  _codec_peak_bytes(handle: number): number;
  /** Returns how many 16 kHz samples one Opus packet decodes to. */
  _codec_packet_samples(pointer: number, length: number): number;
  /** Older modules lack the check of 60 ms packets, and raw streams. */
  readonly _codec_packet_samples60?: (pointer: number, length: number) => number;
  readonly _raw_create?: () => number;
  _raw_destroy(handle: number): void;
  _raw_lookahead(handle: number): number;
  _raw_push(handle: number, pointer: number, count: number): number;
  _raw_finish(handle: number): number;
  _raw_output_size(handle: number): number;
  _raw_output_data(handle: number): number;
  _raw_output_valid_samples(handle: number): number;
  _raw_take(handle: number): number;
  _raw_frames(handle: number): number;
  _raw_pending_samples(handle: number): number;
  _raw_pending_bytes(handle: number): number;
  _raw_peak_samples(handle: number): number;
  _raw_peak_bytes(handle: number): number;
}

export interface ResampleModule extends CodecMemory {
  _res_create(sourceRateHz: number): number;
  _res_destroy(handle: number): void;
  /** Returns the number of samples written. */
  _res_process(
    handle: number,
    input: number,
    frames: number,
    output: number,
    capacity: number,
  ): number;
  /** Returns how many input frames the last call of `_res_process` consumed. */
  _res_consumed(handle: number): number;
  _res_input_latency(handle: number): number;
}

export interface AudioCodecs {
  readonly opus: OpusModule;
  readonly resample: ResampleModule;
  /** The memories of both modules, that of Opus first. */
  readonly memories: readonly [WebAssembly.Memory, WebAssembly.Memory];
}

/** An HTTP or HTTPS address, or the bytes themselves. */
export type CodecSource = URL | string | Uint8Array;

export interface NormalizerReport {
  readonly sourceRateHz: number;
  readonly sourceFrames: number;
  readonly normalizedSamples: number;
}

export interface OggUploadUnit {
  readonly bytes: Uint8Array<ArrayBuffer>;
  /** The number of valid 16 kHz samples that the unit adds. */
  readonly sampleCount: number;
}

export interface RawUploadUnit {
  readonly bytes: Uint8Array<ArrayBuffer>;
  readonly decodedSamples: number;
  readonly validSamples: number;
}

export type UploadUnit = OggUploadUnit | RawUploadUnit;

export interface EncoderStats {
  readonly acceptedSamples: number;
  readonly pendingSamples: number;
  readonly pendingBytes: number;
  readonly peakSamples: number;
  readonly peakBytes: number;
  readonly memoryBytes: number;
}

export interface RawEncoderStats extends EncoderStats {
  readonly packets: number;
  readonly decodedSamples: number;
}

/** Comes with units of raw Opus, which cannot say how many of their samples are valid. */
export interface RawAccounting {
  readonly validSamples: number;
  readonly decodedSamples: number;
}

/** Checks the upload units of one task. Each failure is final. */
export interface AudioInspector {
  /** Returns how many valid 16 kHz samples the unit adds. Throws if it is not exactly the profile's encoding. */
  inspect(bytes: Uint8Array, accounting?: RawAccounting): { readonly sampleCount: number };
  /** Throws unless the stream has ended with exactly this number of valid samples. */
  assertComplete(expectedValidSamples: number): void;
}

/** One exact encoding. Hosts register profiles under their ids. */
export interface AudioProfile {
  createInspector(): AudioInspector;
}

export type AudioFormat = 'ogg' | 'raw';

export type AudioWorkerCommand =
  | {
      readonly type: 'start';
      /** 8000, 16000, 44100 or 48000. */
      readonly rate: number;
      readonly channels: number;
      /** The serial number of the Ogg stream. */
      readonly serial: number;
      readonly format?: AudioFormat;
    }
  | { readonly type: 'push'; readonly channels: readonly Float32Array[] }
  | { readonly type: 'finish' }
  | { readonly type: 'dispose' };

export interface AudioWorkerReport extends NormalizerReport {
  readonly encodedInputSamples: number;
}

export interface AudioWorkerReply {
  readonly id: number;
  readonly ok: true;
  readonly units: readonly UploadUnit[];
  /** Absent after "dispose". */
  readonly report?: AudioWorkerReport;
}

export interface AudioWorkerFailure {
  readonly id: number;
  readonly ok: false;
  readonly error: AudioCodecErrorCode;
}

/** Reports how far the start of a worker has got. */
export interface AudioWorkerDiagnostic {
  readonly type: 'diagnostic';
  readonly schemaVersion: 1;
  readonly id: number;
  readonly stage: 'worker_entry' | 'worker_modules' | 'worker_codecs';
  readonly status: 'started' | 'ok' | 'failed';
}

/** What `AudioWorkerClient` needs of a worker. A page's `Worker` is one. */
export interface AudioWorkerPort {
  postMessage(message: unknown): void;
  terminate(): unknown;
  addEventListener(type: 'message' | 'error', listener: (event: { data?: unknown }) => void): void;
  removeEventListener(
    type: 'message' | 'error',
    listener: (event: { data?: unknown }) => void,
  ): void;
}

/** Where a page finds the files of the audio layer. */
export interface AsrAssetUrls {
  readonly opus: URL;
  readonly resample: URL;
  /** The script of the module worker. */
  readonly worker: URL;
  /** The script of the capture worklet, "asr-capture-v1". */
  readonly worklet: URL;
}
