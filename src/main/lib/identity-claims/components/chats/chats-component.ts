import { notifyManagedConversationChanged } from '#main/lib/data/chats/core/conversation-changes.ts';
import { mapWithConcurrency } from '#shared/async/map-with-concurrency.ts';
import type { ClaimRow } from '../claimed-table.ts';
import type { ClaimItem, IdentityClaim, OpenClaimComponent } from '../component.ts';
import { Pacer } from '../paced-check.ts';
import { getProjectMapping } from '../workspaces/project-mapping.ts';
import { ChatSource } from './chat-source.ts';
import { type ClaimedChat, readClaimedChats } from './claimed-chats.ts';
import { HiddenChats, publishChats, removeHiddenChats } from './hidden-chats.ts';
import { rewriteRecordsInPlace } from './in-place.ts';
import { SessionFiles } from './session-files.ts';

const sessionsAtOnce = 8;

/** Takes over the chats with their conversations, queues and files, and what was recorded about them. */
export const openChatsComponent: OpenClaimComponent = async (claim) => {
  const { database, isDirect } = claim;
  // An attempt that was killed may have left some.
  if (!isDirect) await removeHiddenChats(database);
  const pacer = new Pacer(claim.assertCurrent);
  const source = new ChatSource(claim.source.database, database.$client, pacer.assertCurrent);
  const chats = await readClaimedChats(claim, source, pacer);
  if (chats.length === 0) return null;
  const sessions = new SessionFiles(claim);
  const hidden = isDirect ? undefined : new HiddenChats(database, source, pacer);
  const items = chats.map(({ id, digest }) => ({ sourceKey: `chats/${id}`, digest }));
  return {
    items,
    copiedBytes: 0,
    async prepare() {
      await mapWithConcurrency(chats, sessionsAtOnce, (chat) => sessions.copy(chat));
      await sessions.stage();
      for (const chat of chats) {
        await hidden?.write(chat);
        claim.advance();
      }
    },
    async verify() {
      for (const chat of chats) await hidden?.verify(chat);
      return [];
    },
    commit(): ClaimItem[] {
      const rows = chats.map((chat) => withOwnLinks(claim, chat));
      publishChats(database, source.chats, rows);
      if (isDirect) rewriteRecordsInPlace(database, source, chats);
      return items;
    },
    published() {
      for (const { id } of chats) notifyManagedConversationChanged(id, 'updated');
    },
    dispose: async () => hidden && removeHiddenChats(database),
  };
};

/** Links a chat to what the identity has. A chat from which it was forked may belong to another one. */
function withOwnLinks(claim: IdentityClaim, { row }: ClaimedChat): ClaimRow {
  const { workspaces, projects, groupedChats } = getProjectMapping(claim);
  const isSourceOwn = claim.chatIds.has(String(row.source_chat_id));
  return {
    ...row,
    source_chat_id: isSourceOwn ? row.source_chat_id : null,
    project_id: workspaces.get(row.project_id) ?? null,
    local_project_id: projects.get(row.local_project_id ?? groupedChats.get(row.id)) ?? null,
  };
}
