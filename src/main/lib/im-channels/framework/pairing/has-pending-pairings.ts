import { eq } from 'drizzle-orm';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { pendingPairings } from '../../schema.ts';

/** Returns whether anybody may be waiting. Pages ask this first, because it loads no code of the channels. */
export function hasPendingPairings(): boolean {
  const { identityKey } = requireChatIdentityScope();
  const query = getDatabase().select({ id: pendingPairings.id }).from(pendingPairings);
  return query.where(eq(pendingPairings.identityKey, identityKey)).get() !== undefined;
}
