import { redactSecrets } from '#main/lib/logging/log-redaction.ts';
import { classifyNetworkError, mapToAttemptPhase } from '#main/lib/network/network-error.ts';
import { shortId } from '#shared/bound-logger.ts';
import { errorMessage } from '#shared/errors.ts';
import { NETWORK_EVENTS } from '#shared/tracking-events/network.ts';

export type StreamPhase = 'started' | 'completed' | 'interrupted' | 'failed';

/** The progress of one turn's message stream. */
export interface StreamState {
  id: string;
  startedAt: number;
  messageCount: number;
  lastMessageType?: string;
}

interface StreamFailure {
  category: string;
  phase: string;
  code?: string;
  raw_error_name?: string;
  raw_error_code?: string;
  raw_error_message: string;
}

interface StreamContext {
  sessionId: string;
  subChatId: string;
  runId: string;
  clientRequestId?: string;
}

export interface StreamLifecycleRecord
  extends Required<StreamContext>, Omit<StreamState, 'startedAt'> {
  event: typeof NETWORK_EVENTS.STREAM_LIFECYCLE;
  phase: StreamPhase;
  subChatLogId: string;
  durationMs: number;
  failure?: StreamFailure;
}

export type StreamLifecycleRecorder = (record: StreamLifecycleRecord) => void;

/** Reports one phase of a message stream to the recorder. */
export function emitStreamEvent(
  record: StreamLifecycleRecorder,
  context: StreamContext,
  { startedAt, ...stream }: StreamState,
  phase: StreamPhase,
  failure?: StreamFailure,
): void {
  record({
    ...context,
    ...stream,
    event: NETWORK_EVENTS.STREAM_LIFECYCLE,
    phase,
    subChatLogId: shortId(context.subChatId),
    clientRequestId: context.clientRequestId ?? context.runId,
    durationMs: Date.now() - startedAt,
    ...(failure && { failure }),
  });
}

/** Describes a stream error as a network failure where it is one, and as an SDK failure otherwise. */
export function failureFromStreamError(error: unknown): StreamFailure {
  const classified = classifyNetworkError(error);
  const message = { raw_error_message: redactSecrets(errorMessage(error)) };
  if (classified.type === 'unknown') {
    return { category: 'sdk.stream.error', phase: 'sdk_stream_error', ...message };
  }
  return {
    category: `network.${classified.type}`,
    phase: mapToAttemptPhase(classified),
    code: classified.code,
    raw_error_name: error instanceof Error ? error.name : undefined,
    raw_error_code: classified.code,
    ...message,
  };
}
