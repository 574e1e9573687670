import { eq } from 'drizzle-orm';
import { beforeEach, describe, expect, it } from 'vitest';
import { chats } from '#main/lib/data/chats/schema.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity, testIdentityScope } from '#test/identity.ts';
import {
  archiveWecomUserChat,
  listWecomContactSummaries,
  migrateLegacyWecomChats,
} from './legacy-chats.ts';

describe('the chats from before the channels', () => {
  const { identityKey } = testIdentityScope();
  const ann = { source: 'wecom', wecomAccountId: 'acc', wecomUserId: 'ann', identityKey };

  beforeEach(() => {
    const ext = JSON.stringify({ taskStatus: 'done' });
    const rows = [
      { id: 'a', ...ann, updatedAt: new Date(1_000_000), ext },
      { id: 'b', ...ann, updatedAt: new Date(2_000_000) },
      { id: 'c', ...ann, archivedAt: new Date(), wecomUserId: 'bob' },
      { id: 'd', identityKey },
    ];
    openTestDatabase().insert(chats).values(rows).run();
  });

  it('are listed and archived by user', () =>
    runWithTestIdentity(() => {
      const { wecomAccountId, wecomUserId } = ann;
      const contact = { wecomAccountId, wecomUserId };
      expect(listWecomContactSummaries()).toEqual([
        { ...contact, chatCount: 2, lastMessageAt: new Date(2_000_000) },
      ]);
      const archive = () => archiveWecomUserChat({ wecomAccountId, fromUser: wecomUserId });
      expect([archive(), archive(), archive()]).toEqual([true, true, false]);
    }));

  it('become chats of the channel once, and keep what other areas store with them', () =>
    runWithTestIdentity(() => {
      expect([migrateLegacyWecomChats(), migrateLegacyWecomChats()]).toEqual([3, 0]);
      const chat = getDatabase().select().from(chats).where(eq(chats.id, 'a')).get();
      expect(chat?.chatType).toBe('im');
      expect(JSON.parse(chat!.ext!)).toEqual({
        taskStatus: 'done',
        imConversationId: 'acc:ann',
        channelPlatform: 'wecom',
        conversationType: 'direct',
        fromId: 'ann',
        channelData: { accountId: 'acc' },
      });
    }));
});
