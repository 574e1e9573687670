import { eq } from 'drizzle-orm';
import { expect, test } from 'vitest';
import { subChats } from '#main/lib/data/chats/schema.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import type { FailureKind } from '#shared/messages/api-error.ts';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { clearFailureStreak, recordTurnFailure } from './failure-streak.ts';

test('a session is given up after equal failures in a row that nobody can explain', () => {
  openTestDatabase();
  runWithTestIdentity(() => {
    const { subChatId } = createTestConversation();
    const fail = (errorMessage: string, failureKind: FailureKind = 'unknown') =>
      recordTurnFailure(subChatId, { errorMessage, failureKind });
    getDatabase()
      .update(subChats)
      .set({ ext: '{"followUpMode":"steer"}' })
      .where(eq(subChats.id, subChatId))
      .run();

    expect([fail('a'), fail('a'), fail('b'), fail('b'), fail('b')]).toEqual([
      false,
      false,
      false,
      false,
      true,
    ]);
    clearFailureStreak(subChatId);
    expect(fail('b')).toBe(false);
    expect(fail('c', 'network')).toBe(false);
    expect(fail('d', 'context-window-exceeded')).toBe(true);
    clearFailureStreak(subChatId);
    const row = getDatabase().select().from(subChats).where(eq(subChats.id, subChatId)).get();
    expect(row?.ext).toBe('{"followUpMode":"steer"}');
  });
});
