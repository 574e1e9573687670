import { and, eq, sql } from 'drizzle-orm';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { notifyConversationChanged } from '../chats/conversation-changes.ts';
import { chats } from '../chats/schema.ts';
import { getDatabase, prepared } from '../db/database.ts';
import { allMetadataWrite, runMetadataWrite } from '../db/metadata-write.ts';
import { chatIdentityCondition } from '../ownership.ts';
import { notifySidebarChanged } from '../sidebar/sidebar-changes.ts';
import { LocalProjectError } from './local-project-error.ts';

/** The project of a task that may be moved, or null. */
export function inspectMovableTaskProjectMembership(chatId: string): string | null {
  const chat = getDatabase()
    .select()
    .from(chats)
    .where(and(eq(chats.id, chatId), chatIdentityCondition()))
    .get();
  if (chat?.sessionNamespace !== AppProfile.sessionNamespace) {
    throw new LocalProjectError('CHAT_NOT_FOUND');
  }
  if (chat.chatType !== 'task' || chat.archivedAt || chat.deletedAt) {
    throw new LocalProjectError('CHAT_NOT_MOVABLE');
  }
  return chat.localProjectId;
}

/** Coming into a project makes a task newer than it was; leaving one does not. */
export function updateChatProjectMembership(chatId: string, localProjectId: string | null): void {
  const updatedAt = sql`max(${chats.updatedAt} + 1, unixepoch())`;
  const changes = { localProjectId, ...(localProjectId && { updatedAt }) };
  runMetadataWrite('chats', getDatabase().update(chats).set(changes).where(eq(chats.id, chatId)));
  notifyConversationChanged({ chatId, type: 'updated' });
  notifySidebarChanged('projects');
}

/** Also those in the archive and in the trash. */
export function detachAllChatProjectMemberships(localProjectId: string): void {
  const isMember = and(eq(chats.localProjectId, localProjectId), chatIdentityCondition());
  const update = getDatabase().update(chats).set({ localProjectId: null }).where(isMember);
  for (const { id: chatId } of allMetadataWrite('chats', update.returning())) {
    notifyConversationChanged({ chatId, type: 'updated' });
  }
}

export function listActiveTaskIds(localProjectId: string): string[] {
  return prepared<{ id: string }>(
    `SELECT id FROM chats
     WHERE local_project_id = $localProjectId AND archived_at IS NULL AND deleted_at IS NULL`,
  )
    .all({ localProjectId })
    .map(({ id }) => id);
}
