import { and, eq, type SQL } from 'drizzle-orm';
import * as z from 'zod';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { identityTransaction } from '#main/lib/data/ownership.ts';
import {
  decodeIdentityConnectorValue,
  encodeIdentityConnectorValue,
  type IdentityEncryptionProvider,
} from '#main/lib/mcp/connectors/connector-encryption.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import type { PendingPairingRequest } from '#shared/im-channels/pairing.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { pendingPairings } from '../../schema.ts';
import type { BindingKey } from '../plugins/channel-plugin.ts';
import type { InboundMessage } from '../plugins/inbound-message.ts';
import type { PairingRepository } from './pairing-repository.ts';

interface Deps {
  pairings: Pick<PairingRepository, 'add' | 'isApproved'>;
  /** Returns the id of the bot that is configured now. */
  getRobotId: (channelId: string) => string;
  getConfigRevision: (channelId: string) => number;
  encryption: IdentityEncryptionProvider;
  log: CategoryLogger;
}

/** A request as it is stored. Earlier settings of the channel make it invalid. */
const payloadSchema = z.object({
  request: z.custom<PendingPairingRequest>(isObject),
  messages: z.array(z.custom<InboundMessage>(isObject)).default([]),
  /** Older versions kept only the latest message. */
  message: z.custom<InboundMessage>(isObject).optional(),
  /** Whether the sender knows that no more messages are kept. */
  isFull: z.boolean().optional(),
  configRevision: z.number(),
});

/** More than anybody writes who waits for an answer, and few enough to be answered one after the other. */
export const maxKeptMessages = 20;

type Payload = z.infer<typeof payloadSchema>;

/** What became of a message: "dropped" if there are too many already, which its sender is told once. */
export type SaveResult = 'new' | 'added' | 'full' | 'dropped';
type PendingRow = typeof pendingPairings.$inferSelect;

/** The state of a request that the user saw when deciding. */
export interface SeenRequest {
  requestId: string;
  requestRevision: number;
}

export type IdentityPendingRequest = PendingPairingRequest & SeenRequest;

/** Keeps who waits for permission to write, together with the message that is answered once it is given. */
export class PendingPairingRequests {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Stores a request of a sender or group, and its message after the earlier ones. */
  save(request: PendingPairingRequest, message?: InboundMessage): SaveResult {
    const { getRobotId, getConfigRevision } = this.#deps;
    const { channelId, bindingKey } = request;
    const robotId = getRobotId(channelId);
    const configRevision = getConfigRevision(channelId);
    return identityTransaction(({ identityKey }) => {
      const row = this.#find(channelId, bindingKey);
      const stored = row && this.#decode(row);
      const known = stored?.configRevision === configRevision ? stored : undefined;
      const earlier = known ? messagesOf(known) : [];
      const isFull = message !== undefined && earlier.length >= maxKeptMessages;
      if (isFull && known?.isFull) return 'dropped';
      const messages = message && !isFull ? [...earlier, message] : earlier;
      const payload = { request, messages, isFull, configRevision };
      const encryptedPayload = this.#encode(identityKey, payload);
      if (row) {
        const next = { revision: row.revision + 1, encryptedPayload, updatedAt: new Date() };
        getDatabase().update(pendingPairings).set(next).where(isRow(row)).run();
      } else {
        const first = { identityKey, channelId, robotId, bindingKey, revision: 1 };
        getDatabase()
          .insert(pendingPairings)
          .values({ ...first, encryptedPayload })
          .run();
      }
      if (isFull) return 'full';
      return known ? 'added' : 'new';
    });
  }

  /** Lists the requests to the bot that is configured now, newest first. */
  listIdentityPendingRequests(channelId?: string): IdentityPendingRequest[] {
    const { getRobotId, getConfigRevision } = this.#deps;
    return this.#listRows(channelId).flatMap((row) => {
      const payload = this.#decode(row);
      if (!payload || row.robotId !== getRobotId(row.channelId)) return [];
      if (payload.configRevision !== getConfigRevision(row.channelId)) return [];
      const { bindingKey, id: requestId, revision: requestRevision } = row;
      return [{ ...payload.request, bindingKey, requestId, requestRevision }];
    });
  }

  /** Removes a request without a pairing. Returns the waiting messages, if this call removed it. */
  consumeIdentityPendingRequest(
    channelId: string,
    bindingKey: string,
    expected?: SeenRequest,
  ): InboundMessage[] {
    const row = this.#find(channelId, bindingKey);
    if (!row) return [];
    if (expected && !isSeen(row, expected)) throw new CodedError('IDENTITY_CHANNEL_PENDING_STALE');
    const payload = this.#readCurrent(row);
    return remove(row) ? messagesOf(payload) : [];
  }

  /** Pairs who has asked and returns the waiting messages. A repeated approval returns none. */
  approveIdentityPendingRequest(
    channelId: string,
    bindingKey: string,
    expected: SeenRequest,
  ): InboundMessage[] {
    const { pairings } = this.#deps;
    return identityTransaction(() => {
      const row = this.#find(channelId, bindingKey);
      const { requestId, requestRevision } = expected;
      if (!row && pairings.isApproved(requestId, requestRevision)) return [];
      if (!row || !isSeen(row, expected)) throw new CodedError('IDENTITY_CHANNEL_PENDING_STALE');
      const payload = this.#readCurrent(row);
      const { request } = payload;
      const { conversationType, conversationName, senderStaffId } = request;
      if (!remove(row)) throw new CodedError('IDENTITY_CHANNEL_PENDING_STALE');
      pairings.add({
        channelId,
        robotId: row.robotId,
        bindingKey,
        conversationType,
        subjectName: conversationName,
        senderStaffId,
        requestId,
        requestRevision,
      });
      return messagesOf(payload);
    });
  }

  /** Drops a request, also one that can no longer be read. Returns the messages that waited. */
  remove(channelId: string, bindingKey: string): InboundMessage[] {
    const row = this.#find(channelId, bindingKey);
    const payload = row && this.#decode(row);
    return row && remove(row) && payload ? messagesOf(payload) : [];
  }

  #readCurrent(row: PendingRow): Payload {
    const payload = this.#decode(row);
    if (!payload) throw new CodedError('IDENTITY_CHANNEL_PENDING_PAYLOAD_INVALID');
    if (payload.configRevision !== this.#deps.getConfigRevision(row.channelId)) {
      throw new CodedError('IDENTITY_CHANNEL_CONFIG_STALE');
    }
    if (messagesOf(payload).some(({ channelId }) => channelId !== row.channelId)) {
      throw new CodedError('IDENTITY_CHANNEL_PENDING_PAYLOAD_INVALID');
    }
    return payload;
  }

  #find(channelId: string, bindingKey: string): PendingRow | undefined {
    const robotId = this.#deps.getRobotId(channelId);
    return this.#listRows(channelId).find(
      (row) => row.bindingKey === bindingKey && row.robotId === robotId,
    );
  }

  #listRows(channelId?: string): PendingRow[] {
    const isOfChannel = channelId ? eq(pendingPairings.channelId, channelId) : undefined;
    const rows = getDatabase().select().from(pendingPairings).where(and(isOwn(), isOfChannel));
    return rows.all().toSorted((a, b) => Number(b.updatedAt) - Number(a.updatedAt));
  }

  #encode(identityKey: string, payload: Payload): Buffer {
    const owner = { identityKey, key: payloadKey(payload.request) };
    return encodeIdentityConnectorValue(this.#deps.encryption, owner, payload);
  }

  #decode({ identityKey, encryptedPayload, ...row }: PendingRow): Payload | undefined {
    const { encryption, log } = this.#deps;
    try {
      const owner = { identityKey, key: payloadKey(row) };
      const value = decodeIdentityConnectorValue(encryption, owner, encryptedPayload);
      return payloadSchema.parse(value);
    } catch (error) {
      const fields = { channelId: row.channelId, error: errorMessage(error) };
      log.warn('Failed to read a pending pairing request', fields);
      return undefined;
    }
  }
}

function messagesOf({ messages, message }: Payload): InboundMessage[] {
  return message ? [...messages, message] : messages;
}

function isObject(value: unknown): boolean {
  return typeof value === 'object' && value !== null;
}

function payloadKey({
  channelId,
  bindingKey,
}: Pick<BindingKey, 'bindingKey'> & { channelId: string }) {
  return `channel-pairing:${JSON.stringify([channelId, bindingKey])}`;
}

function isSeen({ id, revision }: PendingRow, expected: SeenRequest): boolean {
  return id === expected.requestId && revision === expected.requestRevision;
}

/** Returns false if the row has changed in the meantime. */
function remove(row: PendingRow): boolean {
  return getDatabase().delete(pendingPairings).where(isRow(row)).run().changes > 0;
}

function isRow({ id, revision }: PendingRow): SQL | undefined {
  return and(isOwn(), eq(pendingPairings.id, id), eq(pendingPairings.revision, revision));
}

function isOwn(): SQL {
  return eq(pendingPairings.identityKey, requireChatIdentityScope().identityKey);
}
