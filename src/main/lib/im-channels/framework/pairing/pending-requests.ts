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
  message: z.custom<InboundMessage>(isObject).optional(),
  configRevision: z.number(),
});

type Payload = z.infer<typeof payloadSchema>;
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

  /** Stores the latest request of a sender or group. Returns whether it is their first. */
  save(request: PendingPairingRequest, message?: InboundMessage): boolean {
    const { getRobotId, getConfigRevision } = this.#deps;
    const { channelId, bindingKey } = request;
    const robotId = getRobotId(channelId);
    const configRevision = getConfigRevision(channelId);
    return identityTransaction(({ identityKey }) => {
      const known = this.#find(channelId, bindingKey);
      const encryptedPayload = this.#encode(identityKey, { request, message, configRevision });
      if (!known) {
        const row = { identityKey, channelId, robotId, bindingKey, revision: 1, encryptedPayload };
        getDatabase().insert(pendingPairings).values(row).run();
        return true;
      }
      const revision = known.revision + 1;
      const next = { revision, encryptedPayload, updatedAt: new Date() };
      getDatabase().update(pendingPairings).set(next).where(isRow(known)).run();
      return this.#decode(known)?.configRevision !== configRevision;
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

  /** Removes a request without a pairing. Returns the waiting message, if this call removed it. */
  consumeIdentityPendingRequest(
    channelId: string,
    bindingKey: string,
    expected?: SeenRequest,
  ): InboundMessage | null {
    const row = this.#find(channelId, bindingKey);
    if (!row) return null;
    if (expected && !isSeen(row, expected)) throw new CodedError('IDENTITY_CHANNEL_PENDING_STALE');
    const { message } = this.#readCurrent(row);
    return remove(row) ? (message ?? null) : null;
  }

  /** Pairs who has asked and returns the waiting message. A repeated approval returns null. */
  approveIdentityPendingRequest(
    channelId: string,
    bindingKey: string,
    expected: SeenRequest,
  ): InboundMessage | null {
    const { pairings } = this.#deps;
    return identityTransaction(() => {
      const row = this.#find(channelId, bindingKey);
      const { requestId, requestRevision } = expected;
      if (!row && pairings.isApproved(requestId, requestRevision)) return null;
      if (!row || !isSeen(row, expected)) throw new CodedError('IDENTITY_CHANNEL_PENDING_STALE');
      const { request, message } = this.#readCurrent(row);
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
      return message ?? null;
    });
  }

  /** Drops a request, also one that can no longer be read. */
  remove(channelId: string, bindingKey: string): void {
    const row = this.#find(channelId, bindingKey);
    if (row) remove(row);
  }

  #readCurrent(row: PendingRow): Payload {
    const payload = this.#decode(row);
    if (!payload) throw new CodedError('IDENTITY_CHANNEL_PENDING_PAYLOAD_INVALID');
    if (payload.configRevision !== this.#deps.getConfigRevision(row.channelId)) {
      throw new CodedError('IDENTITY_CHANNEL_CONFIG_STALE');
    }
    if (payload.message && payload.message.channelId !== row.channelId) {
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
