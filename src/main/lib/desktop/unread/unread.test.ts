import { describe, expect, it } from 'vitest';
import { appendMessage } from '#main/lib/data/messages/message-writes.ts';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { type HistoryScanState, scanSessionHistory } from './history-scan.ts';
import { isRemoteUnreadTerminal, isSingleTerminal } from './terminal-frames.ts';
import { bindLocalUnreadTurn, createDesktopUnreadRepository } from './unread-repository.ts';

describe('the unread marks', () => {
  const unread = createDesktopUnreadRepository();
  const answer = (subChatId: string, id: string): void => {
    const chatId = unread.chatForSubChat(subChatId)!;
    appendMessage({ chatId, subChatId, message: { id, role: 'assistant', parts: [] } });
    bindLocalUnreadTurn(subChatId, id, `turn-${id}`);
  };

  it('last until the latest answer was seen, also across restarts', () => {
    openTestDatabase();
    runWithTestIdentity(() => {
      const { chatId, subChatId } = createTestConversation();
      answer(subChatId, 'first');
      answer(subChatId, 'second');
      expect(unread.listUnreadChatIds()).toEqual([chatId]);
      expect(unread.readState(chatId, 'task', [], 'second').activityRead).toBe(false);

      unread.localRead(chatId, 'ann', ['first'], 'test');
      expect(unread.listUnreadChatIds()).toEqual([chatId]);
      expect(unread.localRead(chatId, 'ann', ['second'], 'test')).toBe(true);
      expect(unread.listUnreadChatIds()).toEqual([]);
      expect(unread.localRead(chatId, 'ann', ['second'], 'test')).toBe(false);
      expect(unread.readState(chatId, 'task', [], 'second')).toMatchObject({
        activityRead: true,
        readCompletionIds: expect.arrayContaining(['turn-first', 'second']),
      });

      answer(subChatId, 'third');
      expect(unread.listUnreadChatIds()).toEqual([chatId]);
    });
  });

  it('stay with the identity that owns the task', () => {
    openTestDatabase();
    const { chatId, subChatId } = runWithTestIdentity(() => createTestConversation());
    runWithTestIdentity(() => answer(subChatId, 'first'));
    runWithTestIdentity(() => {
      expect(unread.listUnreadChatIds()).toEqual([]);
      expect(() => unread.localRead(chatId, 'bob', ['first'], 'test')).toThrow(
        'IDENTITY_OWNER_MISMATCH',
      );
      // The turn of somebody who has signed out meanwhile changes nothing.
      bindLocalUnreadTurn(subChatId, 'late', 'late');
    }, 'bob');
    runWithTestIdentity(() => {
      expect(unread.readProjection(chatId)?.turns).toHaveLength(1);
    });
  });

  it('do not count an answer of one conversation as seen because of another', () => {
    openTestDatabase();
    runWithTestIdentity(() => {
      const { chatId, subChatId } = createTestConversation();
      answer(subChatId, 'here');
      expect(unread.visibleAssistantIds({ chatId, subChatId, messageIds: ['here', 'x'] })).toEqual([
        'here',
      ]);
      expect(
        unread.visibleAssistantIds({ chatId, subChatId: 'other', messageIds: ['here'] }),
      ).toEqual([]);
    });
  });
});

it.each<[object | string, boolean]>([
  ['text', false],
  [{ method: 'session/cancel', result: { stopReason: 'end_turn' } }, false],
  [{ method: 'session/error' }, true],
  [{ result: { stopReason: 'end_turn' } }, true],
  [{ result: { stopReason: '' } }, false],
  [{ error: { code: 1 } }, true],
  [{ params: { update: { sessionUpdate: 'voice_error' } } }, true],
  [{ update: { sessionUpdate: 'prompt_response', stopReason: 'end_turn' } }, true],
  [{ update: { sessionUpdate: 'prompt_response' } }, false],
])('knows whether %j ends a turn', (frame, isTerminal) => {
  expect(isRemoteUnreadTerminal(frame)).toBe(isTerminal);
});

it.each([
  [{}, true],
  [{ turnId: ' turn' }, false],
  [{ turnId: 'event:1' }, false],
  [{ turnId: 'ü'.repeat(129) }, false],
  [{ seqIds: '[7,8]' }, false],
  [{ seqIds: 'nonsense' }, false],
  [{ seq: 10 ** 14, seqIds: `[${10 ** 14}]` }, false],
  [{ payload: Buffer.from('{') }, false],
])('recognises a row with only the end of a turn: %j', (change, isSingle) => {
  const payload = Buffer.from('{"method":"session/error"}');
  expect(isSingleTerminal({ turnId: 'turn', seq: 7, seqIds: '[7]', payload, ...change })).toBe(
    isSingle,
  );
});

it('continues the search for new events, and starts again on another stream', () => {
  let stored: unknown;
  const read: number[] = [];
  const scan = (eventStreamId: string, highWatermarkSeq: number): HistoryScanState =>
    scanSessionHistory(
      'chat',
      { eventStreamId, highWatermarkSeq },
      {
        readState: () => stored,
        writeState: (_chatId, state) => (stored = state),
        readEvents: (_chatId, cursor) => {
          read.push(cursor);
          return [1, 2, 3, 4]
            .filter((seq) => seq > cursor && seq <= highWatermarkSeq)
            .map((seq) => ({
              seq,
              occurredAt: `2026-01-0${seq}T00:00:00Z`,
              pullOnly: seq === 3,
            }));
        },
        cutOffTime: () => Date.parse('2026-01-03T00:00:00Z'),
      },
    );
  expect(scan('a', 3)).toEqual({
    eventStreamId: 'a',
    cursor: 3,
    firstNewSeq: 3,
    hasNewNonPull: false,
  });
  expect(scan('a', 4)).toMatchObject({ cursor: 4, firstNewSeq: 3, hasNewNonPull: true });
  scan('a', 2);
  scan('b', 4);
  expect(read).toEqual([0, 3, 0, 0]);
});
