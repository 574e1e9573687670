import { randomUUID } from 'node:crypto';
import type { JsonRpcMessage } from '#shared/embedded-apps/json-rpc.ts';
import type { SessionEventIdentity, SessionEventPublication } from '../session-sdk/api.ts';
import { getSessionEventStream } from '../session-sdk/event-streams.ts';
import { DesktopSessionSdkError } from '../session-sdk/errors.ts';

/** A message for the log of a session. */
export interface LogEntry {
  jsonRpcMessage: JsonRpcMessage;
  /** The turn's id in the log. */
  turnId?: string | undefined;
  /** Names what the message was made from. By default, it is unique. */
  sourceEventId?: string;
  occurredAt?: string;
  pullOnly?: boolean;
}

export type PublishSessionEvent = (publication: SessionEventPublication) => SessionEventIdentity;

/** Writes to one log of a session. It fails once the log has been replaced, so that nothing old gets into the new one. */
export class SessionLogWriter {
  readonly eventStreamId: string;
  readonly #runtimeId: string;
  readonly #sessionId: string;
  readonly #publish: PublishSessionEvent;
  #isFenced = false;

  constructor(
    log: { runtimeId: string; sessionId: string; eventStreamId: string },
    publish: PublishSessionEvent,
  ) {
    this.eventStreamId = log.eventStreamId;
    this.#runtimeId = log.runtimeId;
    this.#sessionId = log.sessionId;
    this.#publish = publish;
  }

  append({ jsonRpcMessage, turnId, sourceEventId, occurredAt, pullOnly }: LogEntry): void {
    const stream = getSessionEventStream(this.#runtimeId, this.#sessionId);
    if (this.#isFenced || stream?.eventStreamId !== this.eventStreamId) {
      throw new DesktopSessionSdkError(
        'ABORTED',
        'EVENT_STREAM_REPLACED',
        'the event log of the session has been replaced',
      );
    }
    const eventId = randomUUID();
    this.#publish({
      runtimeId: this.#runtimeId,
      sessionId: this.#sessionId,
      eventStreamId: this.eventStreamId,
      seq: stream.highWatermarkSeq + 1,
      eventId,
      sourceEventId: sourceEventId ?? eventId,
      jsonRpcMessage,
      occurredAt: occurredAt ?? new Date().toISOString(),
      ...(turnId !== undefined && { turnId }),
      ...(pullOnly && { pullOnly }),
    });
  }

  get isFenced(): boolean {
    return this.#isFenced;
  }

  /** Makes every further call fail. */
  fence(): void {
    this.#isFenced = true;
  }
}
