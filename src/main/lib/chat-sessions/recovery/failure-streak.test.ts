import { eq } from 'drizzle-orm';
import { expect, test } from 'vitest';
import { subChats } from '#main/lib/data/chats/schema.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import {
  clearUnknownFailureStreak,
  isSessionPoisoningCandidate,
  recordUnknownFailureStreak,
} from './failure-streak.ts';

test('counts equal failures in a row and leaves what others keep beside them', () => {
  openTestDatabase();
  runWithTestIdentity(() => {
    const { subChatId } = createTestConversation();
    const isThis = eq(subChats.id, subChatId);
    getDatabase().update(subChats).set({ ext: '{"followUpMode":"steer"}' }).where(isThis).run();
    const fail = (fingerprint: string) => recordUnknownFailureStreak({ subChatId, fingerprint });

    expect([fail('a'), fail('a'), fail('b'), fail('b'), fail('b')]).toEqual([1, 2, 1, 2, 3]);
    clearUnknownFailureStreak(subChatId);
    expect(fail('b')).toBe(1);
    clearUnknownFailureStreak(subChatId);
    const row = getDatabase().select().from(subChats).where(isThis).get();
    expect(row?.ext).toBe('{"followUpMode":"steer"}');
  });
});

test.each([
  [{ errorCode: 80411 }, true],
  [{ errorCode: 10413 }, true],
  [{ errorCode: 429 }, false],
  // The reason decides where there is one.
  [{ errorCode: 400, failureReason: 'invalid-request' }, false],
  [{ errorCode: 10500, failureReason: 'context-length-exceeded' }, true],
])('%o means a session that cannot go on: %s', (failure, isCandidate) => {
  expect(isSessionPoisoningCandidate(failure)).toBe(isCandidate);
});
