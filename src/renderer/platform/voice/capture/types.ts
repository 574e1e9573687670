import type { AudioWorkerReport, RawAccounting } from '#platform/audio/types.ts';
import type { microphoneErrorNames, microphoneStages } from '#shared/voice/observations.ts';
import type { SdkErrorCode } from '#shared/voice/sdk-error.ts';
import type { CaptureFault } from './capture-fault.ts';
import type { PreparationObserver } from './preparation-observer.ts';

// --- Dictation over the main process: plain samples ---

export interface PcmCaptureOptions {
  /** The chosen input device. Without it, or once it is gone, the system's default device is used. */
  readonly deviceId?: string;
  /** Receives 16 kHz mono samples, 20 ms at a time. Only the last block can be shorter. */
  onSamples(samples: Int16Array<ArrayBuffer>): void;
  /** Receives the loudness of each block: its root mean square, from 0 to 1. */
  onLevel?(level: number): void;
  /**
   * Called once if the capture ends by itself, after the last samples. The code is "MICROPHONE_DISCONNECTED" if the
   * device was unplugged.
   */
  onFailure(error: CaptureFault): void;
}

export interface PcmCapture {
  /** The microphone's stream, for a visualiser. */
  readonly stream: MediaStream;
  /** Resolves once the last sample was passed to `onSamples` and the microphone is released. */
  stop(): Promise<void>;
  /** Releases the microphone at once and drops what was not yet passed on. */
  cancel(): void;
}

// --- Recognition tasks in the page: encoded audio ---

/** Time for everything that belongs to one recognition task. */
export interface CaptureClock {
  nowMs(): number;
  /** Calls back at the given time of this clock. Returns a function that cancels it. */
  schedule(atMs: number, callback: () => void): () => void;
  /** Calls back in a later step of the same thread. */
  defer(callback: () => void): void;
}

export interface AudioBudget {
  readonly maxAudioMs: number;
  readonly maxBytes: number;
  readonly maxUnits: number;
}

/** Capture that begins before its recognition task does. */
export interface ParallelCapture {
  /** The very clock of the recognition task. */
  readonly clock: CaptureClock;
  readonly maxRecordingMs: number;
  /** Shared between the producer of samples and the page, half each. */
  readonly sourceBufferBudget: AudioBudget;
}

export interface RecorderFormat {
  readonly codec: 'opus';
  readonly sampleRate: 16_000;
  readonly channels: 1;
  /** The id of an audio profile. */
  readonly profileId: string;
}

/** The recognition task, as its recorder sees it. */
export interface RecorderSink {
  /** Returns false if the task refuses the unit. The recorder then aborts itself. */
  offerAudio(bytes: Uint8Array<ArrayBuffer>, accounting?: RawAccounting): boolean;
  fail(error: unknown): void;
  captureStarted(atMs: number): void;
  reportLevel(level: number, atMs: number): void;
  sourceLimitReached(atMs: number): void;
}

/** The abort signal of a recognition task. */
export interface RecorderSignal {
  readonly aborted: boolean;
  /** Returns a function that withdraws the callback. */
  onAbort(callback: () => void): () => void;
}

export interface CaptureReport extends AudioWorkerReport {
  readonly preprocessedSamples: number;
}

/** What a recognition task needs of its recorder. */
export interface Recorder<Report = CaptureReport> {
  start(sink: RecorderSink, signal: RecorderSignal): Promise<RecorderFormat>;
  /** Resolves without a report if the recorder was not flushed or was aborted. */
  stop(options: { readonly flush: boolean }): Promise<Report | undefined>;
  /** Resolves once every resource is released. */
  readonly quiesced: Promise<void>;
}

/** What a recognition task says when it asks for its recorder. */
export interface RecorderContext {
  readonly sessionId: string;
  readonly audio?: {
    readonly codec: string;
    readonly sampleRate: number;
    readonly channels: number;
    readonly profileId?: string;
  };
  readonly capture?: ParallelCapture & { readonly preparationStartedAtMs: number };
}

// --- Samples that do not come from the microphone ---

export interface PcmFormat {
  /** 8000, 16000, 44100 or 48000. */
  readonly rate: number;
  readonly channels: number;
}

export interface CaptureBlock {
  /** Counts from 0 without gaps. */
  readonly sequence: number;
  /** At most 20 ms. */
  readonly frames: number;
  /** One array of `frames` samples for each channel. */
  readonly channels: readonly Float32Array<ArrayBuffer>[];
}

/** The end of a capture. */
export interface CaptureBarrier {
  /** -1 if there was no block. */
  readonly lastSequence: number;
  readonly sourceRateHz: number;
  readonly sourceFrames: number;
}

export interface SourceNotifications {
  captureStarted(atMs: number): void;
  reportLevel(level: number, atMs: number): void;
  sourceLimitReached(atMs: number): void;
  fail(error: unknown): void;
}

/** Produces samples for a recorder in place of the microphone. Keeps up to three seconds of unread blocks. */
export interface PcmSource {
  open(): Promise<PcmFormat>;
  /** Needed only where the capture begins before its recognition task. */
  openParallel?(
    settings: ParallelCapture & { readonly notifications: SourceNotifications },
  ): Promise<PcmFormat>;
  /** Returns at most 5 blocks, and the barrier once the source has stopped. */
  read(): Promise<{ readonly blocks: readonly CaptureBlock[]; readonly barrier?: CaptureBarrier }>;
  stop(): Promise<void>;
  /** The source is quiet once this settles without an error. */
  dispose(): unknown;
}

// --- Inside the recorder ---

/** Where a recorder gets its blocks from: the microphone, or a source of samples. */
export interface CaptureFeed {
  readonly context?: AudioContext;
  /** Resolves with the format as soon as it is known. */
  prepare(): Promise<PcmFormat>;
  /** Starts the capture for this session. */
  open(sessionId: string): Promise<void>;
  /** Ends the capture. The last blocks and the barrier follow. */
  close(): void;
  /** Asks for more blocks if the feed does not send them by itself. */
  pull(): void;
  /** Takes back blocks that were encoded. */
  takeBack(blocks: readonly CaptureBlock[]): void;
  /** Resolves with true once everything is released, and with false if that failed. */
  dispose(): Promise<boolean>;
}

/** The recorder, as its feed sees it. */
export interface FeedOwner extends SourceNotifications {
  readonly operationId: string;
  readonly options: MicrophoneOptions;
  readonly observer: PreparationObserver;
  readonly usable: boolean;
  /** Whether a task has started the recorder. */
  readonly hasStarted: boolean;
  readonly isStopping: boolean;
  /** Whether the task was aborted. */
  readonly isAborted: boolean;
  /** Whether more blocks can be taken at this moment. */
  readonly isIdle: boolean;
  admit(): void;
  offer(block: CaptureBlock): void;
  end(barrier: CaptureBarrier): void;
  /** Encodes what was offered. */
  pump(): void;
  /** Keeps the codes that are named, and reports every other failure as "SDK_RECORDER_ERROR". */
  fail(error: unknown, keptCodes?: readonly SdkErrorCode[]): void;
}

// --- Preparing the microphone ---

/** What the recorder needs of the browser. */
export interface BrowserPlatform {
  context(rate?: number): AudioContext;
  media(): Promise<MediaStream>;
  worker(url: URL): Worker;
  node(context: AudioContext, capture?: WorkletCapture, isEndless?: boolean): AudioWorkletNode;
}

/** The limits within which the worklet captures. */
export interface WorkletCapture {
  readonly maxRecordingMs: number;
  readonly sourceBufferBudget: AudioBudget;
}

export interface MicrophoneOptions {
  readonly workerUrl: URL;
  readonly workletUrl: URL;
  readonly onDiagnostic?: (event: PreparationEvent) => unknown;
  /** Captures from the preparation on rather than from `start`. */
  readonly bufferBeforeStart?: boolean;
  readonly contextSampleRate?: number;
  readonly prepareTimeoutMs?: number;
  readonly workerTimeoutMs?: number;
  readonly forceMonoInput?: boolean;
  readonly pcmSource?: PcmSource;
  readonly capture?: ParallelCapture;
}

export type MicrophoneStage = (typeof microphoneStages)[number];
export type MicrophoneErrorName = (typeof microphoneErrorNames)[number];

/** One step of the preparation. Holds no device names, addresses or messages. */
export interface PreparationEvent {
  readonly schemaVersion: 1;
  readonly seq: number;
  readonly elapsedMs: number;
  readonly stage: MicrophoneStage;
  readonly status: 'started' | 'ok' | 'failed' | 'cancelled';
  readonly durationMs?: number;
  readonly errorName?: MicrophoneErrorName;
  readonly code?: string;
  readonly contextState?: string;
  readonly contextSampleRateHz?: number;
}
