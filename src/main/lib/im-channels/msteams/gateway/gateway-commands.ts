import { randomUUID } from 'node:crypto';
import type { ReconnectingSocket } from '#main/lib/network/reconnecting-socket.ts';
import { delay } from '#shared/async/abort.ts';
import { OperationAckTracker } from '#shared/async/operation-ack-tracker.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type {
  ConversationReference,
  IncomingFrame,
  InlineUpload,
  ReferencedUpload,
  TeamsMessage,
} from './frames.ts';

export const MAX_INLINE_WS_PAYLOAD_BYTES = 256 * 1024;
export const ACK_TIMEOUT_MS = 15_000;
const slowestBytesPerSecond = 16 * 1024;
const maxRateLimitRetries = 4;
/** A longer wait is left to the caller. */
const maxRateLimitWaitMs = 30_000;
const contentCommands = new Set(['send', 'update', 'file_upload', 'stream_final']);

type Frame = { type: string } & Record<string, unknown>;
type Acknowledgement = Extract<IncomingFrame, { type: 'ack' | 'file_ack' | 'approve_pairing_ack' }>;

/** Teams has refused a command because of its rate limit. */
class RateLimitError extends Error {
  readonly retryAfterMs: number;

  constructor(message: string, retryAfterMs: number) {
    super(message);
    this.retryAfterMs = retryAfterMs;
  }
}

/** Returns how long the acknowledgement of a command may take on a slow connection. */
export function computeAckTimeoutMs(bytes: number): number {
  return ACK_TIMEOUT_MS + Math.ceil(bytes / slowestBytesPerSecond) * 1000;
}

/** Sends commands over the gateway's connection and waits for their acknowledgements. */
export abstract class GatewayCommands {
  protected abstract readonly socket: ReconnectingSocket;
  protected readonly log: CategoryLogger;
  /** Aborts when the client stops. */
  protected readonly stopping = new AbortController();
  readonly #pendingAcks = new OperationAckTracker<string | undefined>();
  readonly #pendingFileAcks = new OperationAckTracker<string | undefined>();
  readonly #pendingApprovals = new OperationAckTracker<string | undefined>();

  constructor(log: CategoryLogger) {
    this.log = log;
  }

  isOpen(): boolean {
    return this.socket.isOpen;
  }

  /**
   * Sends a message and returns the id of its activity. The gateway sends a message with the same key only once, in
   * case the acknowledgement of the first attempt was lost.
   */
  send(
    reference: ConversationReference,
    message: TeamsMessage,
    messageKey?: string,
  ): Promise<string | undefined> {
    return this.#command('send', { reference, message, messageKey });
  }

  update(
    reference: ConversationReference,
    activityId: string,
    message: TeamsMessage,
  ): Promise<string | undefined> {
    return this.#command('update', { reference, activityId, message });
  }

  /** Replaces a growing message by its last form. */
  finishStream(
    reference: ConversationReference,
    activityId: string,
    message: TeamsMessage,
  ): Promise<string | undefined> {
    return this.#command('stream_final', { reference, activityId, message });
  }

  uploadFile(reference: ConversationReference, upload: InlineUpload): Promise<string | undefined> {
    return this.#fileCommand({ type: 'file_upload', reference, ...upload });
  }

  uploadFileRef(
    reference: ConversationReference,
    upload: ReferencedUpload,
  ): Promise<string | undefined> {
    return this.#fileCommand({ type: 'file_upload_ref', reference, ...upload });
  }

  /** Tells the gateway that a person or a team may write to this computer. */
  async approvePairing(requestId: string): Promise<void> {
    const traceId = randomUUID();
    const message = `Teams WS approve_pairing ack timeout for traceId=${traceId}`;
    const approved = this.#pendingApprovals.add(traceId, ACK_TIMEOUT_MS, message);
    try {
      this.sendFrame({ type: 'approve_pairing', traceId, requestId });
    } catch (error) {
      this.#pendingApprovals.reject(traceId, error as Error);
    }
    await approved;
  }

  protected settleCommand(frame: Acknowledgement): void {
    const { traceId, ok, error, retryAfterMs } = frame;
    const pending = {
      ack: this.#pendingAcks,
      file_ack: this.#pendingFileAcks,
      approve_pairing_ack: this.#pendingApprovals,
    }[frame.type];
    const message = error ?? 'Teams gateway refused the command';
    if (ok) pending.resolve(traceId, 'activityId' in frame ? frame.activityId : undefined);
    else if (retryAfterMs === undefined) pending.reject(traceId, new Error(message));
    else pending.reject(traceId, new RateLimitError(message, retryAfterMs));
  }

  protected failCommands(message: string): void {
    this.#pendingAcks.clear(new Error(message));
    this.#pendingFileAcks.clear(new Error(message));
    this.#pendingApprovals.clear(new Error('WS disconnected'));
  }

  #command(type: string, content: Record<string, unknown>): Promise<string | undefined> {
    return this.#sendPatiently({ type, ...content }, this.#pendingAcks, 'ack');
  }

  #fileCommand(content: Frame): Promise<string | undefined> {
    return this.#sendPatiently(content, this.#pendingFileAcks, 'file ack');
  }

  /** Waits as long as Teams asks when it limits the rate, and then sends the command again. */
  async #sendPatiently(
    command: Frame,
    pending: OperationAckTracker<string | undefined>,
    name: string,
  ): Promise<string | undefined> {
    for (let retry = 1; ; retry++) {
      try {
        return await this.#sendCommand(command, pending, name);
      } catch (error) {
        if (!(error instanceof RateLimitError) || retry > maxRateLimitRetries) throw error;
        const { retryAfterMs } = error;
        if (retryAfterMs > maxRateLimitWaitMs) throw error;
        this.log.warn('Teams limits the rate', { type: command.type, retryAfterMs, retry });
        await delay(retryAfterMs, this.stopping.signal);
      }
    }
  }

  #sendCommand(
    content: Frame,
    pending: OperationAckTracker<string | undefined>,
    name: string,
  ): Promise<string | undefined> {
    const traceId = randomUUID();
    const command = { ...content, traceId };
    const describe = (facts: string): string =>
      `Teams WS ${name} timeout (${facts}) for traceId=${traceId}`;
    const acknowledged = pending.add(traceId, ACK_TIMEOUT_MS, describe(`${ACK_TIMEOUT_MS}ms`));
    try {
      const bytes = this.sendFrame(command);
      const timeoutMs = computeAckTimeoutMs(bytes);
      pending.extend(traceId, timeoutMs, describe(`${timeoutMs}ms, payload=${bytes}B`));
    } catch (error) {
      pending.reject(traceId, error as Error);
    }
    return acknowledged;
  }

  /** Returns the frame's size in bytes. */
  protected sendFrame(frame: Frame): number {
    if (!this.isOpen()) throw new Error('Teams WS not connected');
    const text = JSON.stringify(frame);
    const bytes = Buffer.byteLength(text);
    const limit = MAX_INLINE_WS_PAYLOAD_BYTES;
    if (contentCommands.has(frame.type) && bytes > limit) {
      const { type } = frame;
      const message = 'Teams WS outbound payload exceeds safe limit, refusing to send';
      this.log.warn(message, { type, bytes, limit });
      throw new Error(
        `Teams WS payload too large (bytes=${bytes}, limit=${limit}); use FileConsent / Graph upload path`,
      );
    }
    this.socket.send(text);
    return bytes;
  }
}
