/** Where a dictation was started from. */
export const voiceEntries = ['chat_input', 'debug', 'automation', 'unknown'] as const;
export type VoiceEntry = (typeof voiceEntries)[number];

/** What pages observe of a dictation. */
export const pageNodeKinds = [
  'media_prepare',
  'media_prepare_failed',
  'media_ready',
  'media_failed',
  /** The loudness, summed up since the dictation began. */
  'meter',
  'task_started',
  'stage_finished',
  'task_finished',
  'cleanup',
  'attempt_finished',
] as const;
export type PageNodeKind = (typeof pageNodeKinds)[number];

/** What pages report, in the order of `seq`. The main process keeps only the fields that it knows. */
export interface VoiceBatch {
  /** How many nodes the page had to drop since the dictation began. */
  dropped: number;
  nodes: { seq: number; kind: PageNodeKind; fields: Record<string, unknown> }[];
}

/** More nodes in one batch are refused. */
export const maxBatchNodes = 64;

export const microphoneStages = [
  'source_open',
  'source_read',
  'context_create',
  'context_resume',
  'media_request',
  'worklet_load',
  'sample_rate_check',
  'node_create',
  'source_connect',
  'format_wait',
  'worker_start',
  'worker_entry',
  'worker_modules',
  'worker_codecs',
  'prepare_deadline',
  'prepare_cancelled',
  'track_ended',
  'context_state',
  'processor_error',
] as const;

export const microphoneErrorNames = [
  'Error',
  'TypeError',
  'RangeError',
  'NotAllowedError',
  'NotFoundError',
  'NotReadableError',
  'NotSupportedError',
  'AbortError',
  'InvalidStateError',
  'SecurityError',
  'OperationError',
  'AudioCodecError',
  'Unknown',
] as const;
