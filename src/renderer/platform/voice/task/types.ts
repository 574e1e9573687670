import type { AudioProfile } from '#platform/audio/types.ts';
import type { TaskTarget } from '#shared/voice/asr-sdk-dev.ts';
import type { SdkError } from '#shared/voice/sdk-error.ts';
import type { SentenceView } from '#shared/voice/task-messages.ts';
import type { TaskAbortSignal } from '#shared/voice/task-abort.ts';
import type { AudioBudget, CaptureClock, Recorder, RecorderContext } from '../capture/types.ts';

export type TaskClock = CaptureClock;

export type TaskAudio =
  | {
      readonly codec: 'opus';
      readonly sampleRate: number;
      readonly channels: number;
      /** The id of an audio profile. */
      readonly profileId: string;
    }
  | { readonly codec: 'pcm_s16le'; readonly sampleRate: number; readonly channels: number };

/** How long each step of a task may take. */
export interface TaskTimeouts {
  readonly taskMs: number;
  readonly channelOpenMs: number;
  readonly recorderStartMs: number;
  readonly stopMs: number;
  readonly commitRequestMs: number;
  readonly completedMs: number;
}

/** What a recorder that encodes by itself reports at its end. */
export interface EncodedReport {
  readonly kind: 'encoded';
  readonly sourceRateHz: number;
  readonly sourceFrames: number;
  readonly validSamples: number;
}

export type TaskRecorder = Recorder<unknown>;
export type RecorderFactory = (context: RecorderContext) => TaskRecorder;

export type ChannelMessage =
  | { readonly kind: 'text'; readonly text: string }
  | { readonly kind: 'binary'; readonly bytes: Uint8Array };

/** Carries the messages of one task to the recognition service and back. */
export interface TaskChannel {
  /** Resolves once messages can be sent. `onMessage` receives the service's messages, in order. */
  open(onMessage: (text: string) => void, signal: TaskAbortSignal): Promise<void>;
  /** Keeps the order of the calls. Resolves once the service has the message. */
  send(message: ChannelMessage, signal: TaskAbortSignal): Promise<void>;
  /** Settles once the channel sends and receives nothing any more. */
  readonly quiesced: Promise<void>;
}

export type ChannelFactory = (context: {
  readonly sessionId: string;
  readonly target: TaskTarget;
}) => TaskChannel;

export type TaskResult =
  | {
      readonly status: 'succeeded';
      readonly text: string;
      /** Says whether the text is as it was heard, or was tidied. */
      readonly textSource: 'asr' | 'tidy';
      readonly tidyStatus: string | null;
      readonly transactionId: string;
    }
  | { readonly status: 'failed'; readonly error: SdkError }
  | { readonly status: 'cancelled' };

export interface TaskDependencies {
  readonly clock: TaskClock;
  /** The profiles of the encodings, by id. */
  readonly opusProfiles: Readonly<Record<string, AudioProfile>>;
  /** Lets a recorder find the task that owns it. */
  readonly captureState?: { owner?: TaskSession };
}

export type TaskEvent =
  | {
      readonly type: 'state';
      readonly sessionId: string;
      readonly state: 'recording' | 'closed';
    }
  | {
      readonly type: 'capture';
      readonly sessionId: string;
      readonly milestone: 'local_started' | 'upload_ready';
      readonly atMs: number;
    }
  /** The recording ends, because somebody has asked for it or it has reached its longest time. */
  | { readonly type: 'finishing'; readonly sessionId: string }
  /** The text so far. */
  | { readonly type: 'text'; readonly sessionId: string; readonly sentences: SentenceView[] }
  /** The loudness from 0 to 1, if the recorder reports it. */
  | {
      readonly type: 'level';
      readonly sessionId: string;
      readonly level: number;
      readonly atMs: number;
    };

export interface TaskOptions {
  readonly audio: TaskAudio;
  /** Where the text will be inserted. */
  readonly target: TaskTarget;
  /** Set for a recording that begins before the task does. */
  readonly preparationStartedAtMs?: number;
  readonly onEvent?: (event: TaskEvent) => void;
  /** Receives telemetry events, which hold neither speech nor text. */
  readonly onTelemetry?: (event: TelemetryEvent) => unknown;
}

/** Set where recordings begin before their tasks. */
export interface TaskStartup {
  readonly preparationTimeoutMs: number;
  readonly sourceBufferBudget: AudioBudget;
}

export interface TaskConfig {
  readonly timeouts: TaskTimeouts;
  readonly maxRecordingMs: number;
  readonly startup?: TaskStartup;
}

export interface TaskSession {
  readonly id: string;
  /** Fulfilled when audio is being sent. Never settles if the task was finished before that. */
  readonly ready: Promise<{ readonly ready: true }>;
  /** Never rejects. */
  readonly final: Promise<TaskResult>;
  /** Fulfilled once every resource is released. */
  readonly closed: Promise<{ readonly status: 'disposed' }>;
  /** Stops the recording and commits what there is. */
  finish(): void;
  /** Ends the task without a text. */
  cancel(): void;
}

/** Starts recognition tasks. One client has one recorder factory. */
export interface SdkClient {
  start(options: TaskOptions): TaskSession;
}

export interface TelemetryEvent {
  readonly schemaVersion: 1;
  readonly sessionId: string;
  readonly eventSeq: number;
  readonly eventId: string;
  readonly elapsedMs: number;
  readonly sdkVersion: string;
  readonly implementation: string;
  readonly droppedBeforeThis: number;
  readonly transactionId?: string;
  readonly event: 'asr.task_started' | 'asr.task_finished' | 'asr.stage_finished' | 'asr.cleanup';
  readonly [field: string]: unknown;
}
