import { delay } from '#shared/async/abort.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import type { ProjectionContext } from '../mobile-remote/frames/projection-context.ts';
import { appendHistory, findHistoryEnd } from '../mobile-remote/session-history.ts';
import {
  findRcMapping,
  markRcImportCommitted,
  markRcImportFailed,
  startRcImport,
} from './session-mapping.ts';

/** How the service has refused a batch of events. */
export class RcImportError extends CodedError {
  /** - `resplit`: the batch is too large. `limits` may say what is not. */
  readonly kind: 'resplit' | 'transient';
  readonly limits: { batchMaxEvents?: number };

  constructor(kind: 'resplit' | 'transient', limits: { batchMaxEvents?: number } = {}) {
    super('REMOTE_CONTROL_IMPORT_REFUSED', { details: { reason: kind } });
    this.kind = kind;
    this.limits = limits;
  }
}

export interface ImportClient {
  /** Throws an `RcImportError` if the events can be sent again, in another way or later. */
  uploadBatch: (remoteSessionId: string, events: readonly object[]) => Promise<number>;
}

interface UploadOptions {
  maxAttempts?: number;
  baseDelayMs?: number;
  maxDelayMs?: number;
  sleep?: (milliseconds: number) => Promise<void>;
}

/** Uploads the events in order, in batches that the service accepts. Returns its last answer. */
export async function uploadEventsInBatches(
  client: ImportClient,
  remoteSessionId: string,
  events: readonly object[],
  { batchMaxEvents }: { batchMaxEvents: number },
  { maxAttempts = 5, baseDelayMs = 500, maxDelayMs = 5000, sleep = delay }: UploadOptions = {},
): Promise<number> {
  let size = Math.max(1, batchMaxEvents);
  let answer = 0;
  let retries = 0;
  for (let offset = 0; offset < events.length;) {
    const batch = events.slice(offset, offset + size);
    try {
      answer = await client.uploadBatch(remoteSessionId, batch);
      offset += batch.length;
      retries = 0;
    } catch (error) {
      if (!(error instanceof RcImportError)) throw error;
      if (error.kind === 'resplit') {
        if (size === 1) throw error;
        const { batchMaxEvents: wanted = Math.floor(size / 2) } = error.limits;
        size = Math.max(1, Math.min(wanted, size - 1));
        retries = 0;
        continue;
      }
      if (retries >= maxAttempts - 1) throw error;
      const jitterMs = Math.floor(Math.random() * 200);
      await sleep(Math.min(maxDelayMs, baseDelayMs * 2 ** retries) + jitterMs);
      retries += 1;
    }
  }
  return answer;
}

export interface CatchUpRequest {
  remoteSessionId: string;
  sdkSessionId: string;
  cwd: string;
}

export interface CatchUpResult {
  importedEvents: number;
  /** The number of messages that the remote session lacked. */
  deltaCount: number;
  fromSeq: number;
  toSeq: number;
}

interface Deps {
  client: ImportClient;
  createContext: (session: {
    chatId: string;
    subChatId: string;
    remoteSessionId: string;
  }) => ProjectionContext;
  /** Returns the first message of the running turn, which is not copied before the turn has ended. */
  getRunningMessageId: (subChatId: string) => string | undefined;
}

const batchMaxEvents = 100;

/** Copies the messages of conversations to their remote sessions. */
export class HistoryImport {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Uploads the messages that the remote session lacks, unless another import is doing so. */
  readonly catchUp = async ({ remoteSessionId }: CatchUpRequest): Promise<CatchUpResult> => {
    const mapping = findRcMapping(remoteSessionId);
    const fromSeq = mapping?.lastSyncedSeq ?? -1;
    const nothing = { importedEvents: 0, deltaCount: 0, fromSeq, toSeq: fromSeq };
    if (!mapping) return nothing;
    const { subChatId, chatId } = mapping;
    const end = findHistoryEnd(subChatId, this.#deps.getRunningMessageId(subChatId));
    if (end.sequence <= fromSeq) return nothing;
    const importId = startRcImport(remoteSessionId);
    if (importId === undefined) return nothing;
    try {
      const events: object[] = [];
      const context = this.#deps.createContext({ chatId, subChatId, remoteSessionId });
      await appendHistory(context, end, {
        afterSequence: fromSeq,
        isUnfinished: false,
        signal: new AbortController().signal,
        append: ({ jsonRpcMessage, turnId, sourceEventId, occurredAt }) =>
          events.push({
            type: 'session_update',
            uuid: sourceEventId ?? `history:${end.messageId}:${events.length}`,
            turn_id: turnId,
            occurred_at: occurredAt,
            message: jsonRpcMessage,
          }),
      });
      const { client } = this.#deps;
      await uploadEventsInBatches(client, remoteSessionId, events, { batchMaxEvents });
      markRcImportCommitted(remoteSessionId, {
        lastSyncedSeq: end.sequence,
        lastPublishedMsgId: end.messageId,
        brokerEventSeq: 0,
      });
      const deltaCount = end.sequence - fromSeq;
      return { importedEvents: events.length, deltaCount, fromSeq, toSeq: end.sequence };
    } catch (error) {
      markRcImportFailed(remoteSessionId, { importId, error: errorMessage(error) });
      throw error;
    }
  };

  /** Notes that the remote session has all messages, because it has followed the last turn. */
  readonly advanceWatermark = ({ remoteSessionId }: CatchUpRequest): void => {
    const mapping = findRcMapping(remoteSessionId);
    // While earlier messages are missing, the next import has to begin with them.
    if (!mapping || mapping.importStatus === 'running' || mapping.importStatus === 'failed') return;
    const { sequence, messageId } = findHistoryEnd(mapping.subChatId);
    markRcImportCommitted(remoteSessionId, {
      lastSyncedSeq: sequence,
      lastPublishedMsgId: messageId,
      brokerEventSeq: 0,
    });
  };
}
