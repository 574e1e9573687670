import { expect, it } from 'vitest';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import {
  acknowledgeStoppedFirstTurn,
  getStoppedFirstTurn,
  getStoppedFirstTurnStatus,
  isStoppedFirstTurnRestorationBlocked,
  retainCancelledFirstTurn,
} from './stopped-first-turns.ts';
import { TurnInputRepository } from './turn-input-repository.ts';
import type { TurnInputParams } from './turn-input.ts';

function createStarting(more: Partial<TurnInputParams> = {}, source: 'desktop' | 'im' = 'desktop') {
  const conversation = createTestConversation();
  const queue = new TurnInputRepository();
  const userMessageId = crypto.randomUUID();
  const params: TurnInputParams = {
    ...conversation,
    userMessageId,
    prompt: 'hello',
    cwd: '/work',
    mode: 'agent',
    ...more,
  };
  queue.submit({ params, requestDigest: 'digest', source });
  queue.claimNext(conversation.subChatId);
  return { ...conversation, userMessageId, queue };
}

it('keeps the first message of a task for the user until they have it back', () => {
  openTestDatabase();
  runWithTestIdentity(() => {
    const first = createStarting();
    const { chatId, subChatId, userMessageId: inputId, queue } = first;
    expect(retainCancelledFirstTurn({ ...first, chatId: 'another' })).toBe(false);
    expect(getStoppedFirstTurn(first)).toBeNull();
    expect(retainCancelledFirstTurn(first)).toBe(true);
    expect(retainCancelledFirstTurn(first)).toBe(false);
    expect(queue.getSnapshot(subChatId)).toMatchObject({ items: [], paused: false });

    const stopped = getStoppedFirstTurn(first);
    expect(stopped).toMatchObject({ id: inputId, prompt: 'hello', state: 'cancelled' });
    const seen = { chatId, subChatId, inputId, expectedVersion: stopped!.version };
    const later = { ...seen, expectedVersion: seen.expectedVersion + 1 };
    const readStatus = () => [seen, later].map(getStoppedFirstTurnStatus);
    expect(isStoppedFirstTurnRestorationBlocked(subChatId, inputId)).toBe(false);
    expect(readStatus()).toEqual(['pending', 'unknown']);
    expect(acknowledgeStoppedFirstTurn(later)).toBe(false);
    expect([acknowledgeStoppedFirstTurn(seen), acknowledgeStoppedFirstTurn(seen)]).toEqual([
      true,
      true,
    ]);
    expect(readStatus()).toEqual(['discarded', 'unknown']);
    expect(getStoppedFirstTurn(first)).toBeNull();
  });
});

it('does not show in the editor what would lose a part of it', () => {
  openTestDatabase();
  const cases: [Partial<TurnInputParams>, boolean][] = [
    [{ userSelectedDirectories: [] }, false],
    [{ outputDirectory: '/results' }, true],
    [{ userSelectedDirectories: ['/more'] }, true],
    [{ runtimeReminders: ['Remember'] }, true],
    [{ callerContext: { source: 'app' } }, true],
  ];
  runWithTestIdentity(() => {
    for (const [more, isBlocked] of cases) {
      const first = createStarting(more);
      const { subChatId, userMessageId } = first;
      expect(retainCancelledFirstTurn(first)).toBe(true);
      const answer = isStoppedFirstTurnRestorationBlocked(subChatId, userMessageId);
      expect([more, answer]).toEqual([more, isBlocked]);
    }
    expect(retainCancelledFirstTurn(createStarting({}, 'im'))).toBe(false);
  });
});

it.each([
  [{ source: 'desktop', pageVisitId: 'visit' }, false],
  [{ source: 'desktop', thread: 'elsewhere' }, true],
])('with the caller context %j, blocks restoring: %s', (callerContext, isBlocked) => {
  openTestDatabase();
  runWithTestIdentity(() => {
    const first = createStarting({ callerContext });
    retainCancelledFirstTurn(first);
    expect(isStoppedFirstTurnRestorationBlocked(first.subChatId, first.userMessageId)).toBe(
      isBlocked,
    );
  });
});
