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

test('counts equal failures in a row and preserves the other fields', () => {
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
  [80411, true],
  [{ failureContract: 'zezezizi-legacy-v1', failureReason: 'context-length-exceeded' }, false],
  [{ failureContract: 'zezezizi-legacy-v1', errorCode: 413 }, true],
  // A failure reason takes precedence over the code.
  [{ errorCode: 400, failureReason: 'invalid-request' }, false],
  [{ errorCode: 10500, failureReason: 'context-length-exceeded' }, true],
])('%o poisons the session: %s', (failure, isCandidate) => {
  expect(isSessionPoisoningCandidate(failure)).toBe(isCandidate);
});
