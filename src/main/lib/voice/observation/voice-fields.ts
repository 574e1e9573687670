import { isRecord } from '#shared/json.ts';
import { dictationErrorCodes } from '#shared/voice/dictation.ts';
import { microphoneErrorNames, microphoneStages } from '#shared/voice/observations.ts';
import { sdkErrorCodes } from '#shared/voice/sdk-error.ts';

export type VoiceFields = Readonly<Record<string, string | number | boolean>>;

const choices: Readonly<Record<string, readonly string[]>> = {
  operation: ['start', 'finish', 'polish'],
  status: ['ok', 'completed', 'timeout', 'closed', 'succeeded', 'failed', 'cancelled'],
  reason: ['permission_denied', 'not_found', 'media_failure', 'device_lost', 'busy', 'no_server'],
  owner: ['media', 'client', 'recorder', 'channel', 'service'],
  stage: [
    'preparation',
    'streaming',
    'finalize',
    'completed_wait',
    'pre_send',
    'recorder_start',
    'recorder_stop',
    'commit_ack',
  ],
  prepareStage: microphoneStages,
  prepareStatus: ['started', 'ok', 'failed', 'cancelled'],
  exceptionName: microphoneErrorNames,
  contextState: ['suspended', 'running', 'interrupted', 'closed'],
  nativeFailureReason: [
    'clock_sample',
    'clock_request',
    'clock_interval',
    'queue_limit',
    'header_limit',
  ],
  code: [...sdkErrorCodes, ...dictationErrorCodes, 'MICROPHONE_DISCONNECTED'],
};

const numbers = [
  'sampleRateHz',
  'configuredSampleRateHz',
  'contextSampleRateHz',
  'channels',
  'responseBytes',
  'count',
  'bytes',
  'durationMs',
  'firstMs',
  'lastMs',
  'maxDurationMs',
  'characters',
  'sdkEventSeq',
  'sdkElapsedMs',
  'sdkDropped',
  'acceptedAudioBytes',
  'acceptedAudioMs',
  'sendCompletedBytes',
  'pendingPeakBytes',
  'readyMs',
  'firstTextMs',
  'finishMs',
  'finalMs',
  'commitStartMs',
  'commitAckMs',
  'asrCompleteMs',
  'meterSamples',
  'silenceSamples',
  'maxVolume',
  'statusCode',
  'firstFailureStatus',
  'resources',
];

const booleans = ['textPresent', 'readyReached', 'needTextTidy', 'contextProvided'];

const patterns: Readonly<Record<string, RegExp>> = {
  sdkSessionId: /^asr-\d{1,16}$/,
  transactionId: /^(?:[\da-f]{32}|[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12})$/i,
  sdkVersion: /^\d{1,3}\.\d{1,3}\.\d{1,10}(?:-[\d.a-z]{1,24})?$/,
};

const checks: Readonly<Record<string, (value: unknown) => boolean>> = {
  ...mapValues(choices, (allowed) => (value) => allowed.includes(value as string)),
  ...Object.fromEntries(numbers.map((name) => [name, isCount])),
  ...Object.fromEntries(booleans.map((name) => [name, (value) => typeof value === 'boolean'])),
  ...mapValues(patterns, (pattern) => (value) => typeof value === 'string' && pattern.test(value)),
};

/** Returns the fields that may be recorded. Free text, which could quote what the user has said, never passes. */
export function projectVoiceFields(input: unknown): VoiceFields {
  if (!isRecord(input)) return {};
  const known = Object.entries(checks).filter(
    ([name, isAllowed]) => Object.hasOwn(input, name) && isAllowed(input[name]),
  );
  return Object.fromEntries(known.map(([name]) => [name, input[name]])) as VoiceFields;
}

function isCount(value: unknown): boolean {
  return typeof value === 'number' && value >= 0 && value <= 1e12;
}

function mapValues<Value, Result>(
  record: Readonly<Record<string, Value>>,
  convert: (value: Value) => Result,
): Record<string, Result> {
  return Object.fromEntries(Object.entries(record).map(([name, value]) => [name, convert(value)]));
}
