import { randomUUID } from 'node:crypto';
import { WebSocket } from 'ws';
import type { CategoryLogger } from '#shared/logger.ts';
import type {
  ConversationReference,
  IncomingFrame,
  InlineUpload,
  ReferencedUpload,
  TeamsMessage,
} from './frames.ts';
import { PendingCommands } from './pending-commands.ts';

export const MAX_INLINE_WS_PAYLOAD_BYTES = 256 * 1024;
export const ACK_TIMEOUT_MS = 15_000;
const slowestBytesPerSecond = 16 * 1024;
const contentCommands = new Set(['send', 'update', 'file_upload', 'stream_final']);

type Frame = { type: string } & Record<string, unknown>;
type Acknowledgement = Extract<IncomingFrame, { type: 'ack' | 'file_ack' | 'approve_pairing_ack' }>;

/** Returns how long the acknowledgement of a command may take on a slow connection. */
export function computeAckTimeoutMs(bytes: number): number {
  return ACK_TIMEOUT_MS + Math.ceil(bytes / slowestBytesPerSecond) * 1000;
}

/** Sends commands over the gateway's connection and waits for their acknowledgements. */
export class GatewayCommands {
  protected ws: WebSocket | undefined;
  protected readonly log: CategoryLogger;
  readonly #pendingAcks = new PendingCommands<string | undefined>();
  readonly #pendingFileAcks = new PendingCommands<string | undefined>();
  readonly #pendingApprovals = new PendingCommands<string | undefined>();

  constructor(log: CategoryLogger) {
    this.log = log;
  }

  isOpen(): boolean {
    return this.ws?.readyState === WebSocket.OPEN;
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
    const approved = this.#pendingApprovals.wait(traceId, ACK_TIMEOUT_MS, message);
    try {
      this.sendFrame({ type: 'approve_pairing', traceId, requestId });
    } catch (error) {
      this.#pendingApprovals.reject(traceId, error as Error);
    }
    await approved;
  }

  protected settleCommand(frame: Acknowledgement): void {
    const { traceId, ok, error } = frame;
    const pending = {
      ack: this.#pendingAcks,
      file_ack: this.#pendingFileAcks,
      approve_pairing_ack: this.#pendingApprovals,
    }[frame.type];
    if (ok) pending.resolve(traceId, 'activityId' in frame ? frame.activityId : undefined);
    else pending.reject(traceId, new Error(error ?? 'Teams gateway refused the command'));
  }

  protected failCommands(message: string): void {
    this.#pendingAcks.rejectAll(message);
    this.#pendingFileAcks.rejectAll(message);
    this.#pendingApprovals.rejectAll('WS disconnected');
  }

  #command(type: string, content: Record<string, unknown>): Promise<string | undefined> {
    const command = { type, traceId: randomUUID(), ...content };
    return this.#sendCommand(command, this.#pendingAcks, 'ack');
  }

  #fileCommand(content: Frame): Promise<string | undefined> {
    const command = { ...content, traceId: randomUUID() };
    return this.#sendCommand(command, this.#pendingFileAcks, 'file ack');
  }

  #sendCommand(
    command: Frame & { traceId: string },
    pending: PendingCommands<string | undefined>,
    name: string,
  ): Promise<string | undefined> {
    const { traceId } = command;
    const describe = (facts: string): string =>
      `Teams WS ${name} timeout (${facts}) for traceId=${traceId}`;
    const acknowledged = pending.wait(traceId, ACK_TIMEOUT_MS, describe(`${ACK_TIMEOUT_MS}ms`));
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
    if (!this.ws || !this.isOpen()) throw new Error('Teams WS not connected');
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
    this.ws.send(text);
    return bytes;
  }
}
