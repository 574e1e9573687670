import { and, desc, eq, inArray, type SQL } from 'drizzle-orm';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { identityTransaction } from '#main/lib/data/ownership.ts';
import { channelPairings } from '../../schema.ts';
import type { PairingRecord } from '../plugins/channel-plugin.ts';

export type PairingRow = typeof channelPairings.$inferSelect;

export type NewPairing = Omit<PairingRecord, 'id'> &
  Partial<Pick<PairingRow, 'requestId' | 'requestRevision'>>;

/** Stores the senders and groups of the current identity that may write to the agent. */
export class PairingRepository {
  list(channelId?: string): PairingRow[] {
    return getDatabase()
      .select()
      .from(channelPairings)
      .where(and(isOwn(), channelId ? eq(channelPairings.channelId, channelId) : undefined))
      .orderBy(desc(channelPairings.createdAt), desc(channelPairings.id))
      .all();
  }

  find(id: string): PairingRow | undefined {
    const byId = and(isOwn(), eq(channelPairings.id, id));
    return getDatabase().select().from(channelPairings).where(byId).get();
  }

  /** Adds the pairing, or brings an existing one up to date. */
  add(pairing: NewPairing): void {
    const { channelId, robotId, bindingKey, ...details } = pairing;
    const { identityKey, robotId: robot, channelId: channel, bindingKey: key } = channelPairings;
    identityTransaction((scope) => {
      const owner = { identityKey: scope.identityKey, channelId, robotId, bindingKey };
      getDatabase()
        .insert(channelPairings)
        .values({ ...owner, ...details })
        .onConflictDoUpdate({
          target: [identityKey, channel, robot, key],
          set: { ...details, updatedAt: new Date() },
        })
        .run();
    });
  }

  /** Returns whether any of the keys is paired with the bot. */
  isPaired(channelId: string, robotId: string, bindingKeys: readonly string[]): boolean {
    const isPairing = and(
      isOwn(),
      eq(channelPairings.channelId, channelId),
      eq(channelPairings.robotId, robotId),
      inArray(channelPairings.bindingKey, [...bindingKeys]),
    );
    const query = getDatabase().select({ id: channelPairings.id }).from(channelPairings);
    return query.where(isPairing).get() !== undefined;
  }

  /** Returns whether the approval of this request created a pairing. */
  isApproved(requestId: string, requestRevision: number): boolean {
    const isRequest = and(
      isOwn(),
      eq(channelPairings.requestId, requestId),
      eq(channelPairings.requestRevision, requestRevision),
    );
    const query = getDatabase().select({ id: channelPairings.id }).from(channelPairings);
    return query.where(isRequest).get() !== undefined;
  }

  remove(id: string): boolean {
    const isPairing = and(isOwn(), eq(channelPairings.id, id));
    return getDatabase().delete(channelPairings).where(isPairing).run().changes > 0;
  }
}

function isOwn(): SQL {
  return eq(channelPairings.identityKey, requireChatIdentityScope().identityKey);
}
