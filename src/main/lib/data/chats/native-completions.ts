import { and, eq, sql } from 'drizzle-orm';
import { getChatIdentityScope } from '#main/auth/identity/scope.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { getDatabase } from '../db/database.ts';
import { runMetadataWrite } from '../db/metadata-write.ts';
import { appSettings } from '../settings/schema.ts';
import { readStoredSetting } from '../settings/settings.ts';
import { chats } from './schema.ts';

// When each person's last task was done, in each app mode. Offers that wait for a first success ask for it.

const completionKey = (sessionNamespace: string, identityKey: string) =>
  `internal:native-task-success:${JSON.stringify([sessionNamespace, identityKey])}`;

export function recordNativeTaskCompletion(chatId: string, completedAt: number): void {
  const owner = getChatIdentityScope()?.identityKey;
  if (owner === undefined) return;
  const task = getDatabase()
    .select({ sessionNamespace: chats.sessionNamespace })
    .from(chats)
    .where(and(eq(chats.id, chatId), eq(chats.chatType, 'task'), eq(chats.identityKey, owner)))
    .get();
  if (!task) return;
  const row = { value: String(completedAt), updatedAt: new Date() };
  const insert = getDatabase()
    .insert(appSettings)
    .values({ key: completionKey(task.sessionNamespace, owner), ...row })
    .onConflictDoUpdate({
      target: appSettings.key,
      set: row,
      // Another device may have told of a later one.
      setWhere: sql`CAST(${appSettings.value} AS INTEGER) < ${completedAt}`,
    });
  runMetadataWrite('appSettings', insert);
}

/** Whether the person has finished a task in the active app mode since. */
export function hasNativeTaskCompletionAfter(time: number): boolean {
  const owner = getChatIdentityScope()?.identityKey;
  if (owner === undefined) return false;
  return Number(readStoredSetting(completionKey(AppProfile.sessionNamespace, owner)) ?? 0) > time;
}
