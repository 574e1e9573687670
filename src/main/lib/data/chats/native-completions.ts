import { and, eq, sql } from 'drizzle-orm';
import { getChatIdentityScope } from '#main/auth/identity/scope.ts';
import { getDatabase, withDatabase } from '../db/database.ts';
import { runMetadataWrite } from '../db/metadata-write.ts';
import { appSettings } from '../settings/schema.ts';
import { readStoredSetting } from '../settings/settings.ts';
import { nativeChatCondition } from './core/chat-conditions.ts';
import { chats } from './schema.ts';
import { getCurrentSessionNamespace } from './core/session-namespace.ts';

// Stores when each identity last completed a task, per namespace. Promotions use it to wait for a first success.

const completionKey = (sessionNamespace: string, owner: string) =>
  `internal:native-task-success:${JSON.stringify([sessionNamespace, owner])}`;

/** Advances the owner's latest completion time. `sharedOwner` names the account when there is no identity scope. */
export function recordNativeTaskCompletion(
  chatId: string,
  completedAt: number,
  sharedOwner?: string,
): void {
  const scope = getChatIdentityScope();
  const owner = scope?.identityKey ?? sharedOwner;
  if (owner === undefined) return;
  const task = getDatabase()
    .select({ sessionNamespace: chats.sessionNamespace })
    .from(chats)
    .where(
      and(
        eq(chats.id, chatId),
        eq(chats.chatType, 'task'),
        nativeChatCondition(chats.ext),
        scope && eq(chats.identityKey, scope.identityKey),
      ),
    )
    .get();
  if (!task) return;
  const row = { value: String(completedAt), updatedAt: new Date() };
  const insert = getDatabase()
    .insert(appSettings)
    .values({ key: completionKey(task.sessionNamespace, owner), ...row })
    .onConflictDoUpdate({
      target: appSettings.key,
      set: row,
      // The stored time never moves back, even if completions are reported out of order.
      setWhere: sql`CAST(${appSettings.value} AS INTEGER) < ${completedAt}`,
    });
  runMetadataWrite(getDatabase(), 'appSettings', insert);
}

/**
 * Returns whether the owner has completed a task in the current namespace after `time`. Without an identity
 * scope, the owner is the signed-in account that `captureSharedOwner` returns.
 */
export function hasNativeTaskCompletionAfter(
  time: number,
  database = getDatabase(),
  captureSharedOwner?: () => string,
): boolean {
  let owner: string | undefined;
  try {
    owner = getChatIdentityScope()?.identityKey ?? captureSharedOwner?.();
  } catch {
    // Nobody is signed in.
    return false;
  }
  if (owner === undefined) return false;
  const key = completionKey(getCurrentSessionNamespace(), owner);
  return Number(withDatabase(database, () => readStoredSetting(key)) ?? 0) > time;
}
