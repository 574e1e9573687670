import { beforeEach, describe, expect, test, vi } from 'vitest';
import type { ChatWindowPayloads } from '#shared/chat-session/window-events.ts';
import type { SessionEvent } from '#shared/messages/session-events.ts';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity, testIdentityScope } from '#test/identity.ts';
import { IdentityCompletions } from './identity-completions.ts';
import { StreamErrorPrechecks } from './stream-error-prechecks.ts';
import { TurnStream } from './turn-stream.ts';
import { type BroadcastWindow, ChatWindowBroadcast } from './window-broadcast.ts';

beforeEach(() => void openTestDatabase());

function createWindow(
  send: BroadcastWindow['page']['send'],
  { role = 'main', address = '/index.html', isClosed = false, isLoading = false } = {},
): BroadcastWindow {
  return { role, isClosed, page: { send, address, isLoading } };
}

describe('the chunks of a turn', () => {
  const turn = { chatId: 'c', subChatId: 's', turnId: 't', assistantMessageId: 'a' };
  const text = (delta: string, id = 'x'): SessionEvent => ({ type: 'text-delta', id, delta });

  function open(): { stream: TurnStream; sent: unknown[]; fail: { now: boolean } } {
    const sent: unknown[] = [];
    const fail = { now: false };
    const broadcastToAllWindows = (
      _channel: keyof ChatWindowPayloads,
      payload: ChatWindowPayloads[keyof ChatWindowPayloads],
    ): boolean => {
      if (fail.now) throw new Error('IDENTITY_AUTHORIZATION_PAUSED');
      if ('chunk' in payload) sent.push([payload.sequence, payload.chunk]);
      return true;
    };
    const windows = { broadcastToAllWindows };
    const prechecks = new StreamErrorPrechecks();
    return { stream: new TurnStream({ turn, windows, prechecks }), sent, fail };
  }

  beforeEach(() => void vi.useFakeTimers());

  test('are sent at once after a pause and batched in order otherwise', () => {
    const { stream, sent } = open();
    for (const piece of ['a', 'b', 'c']) stream.push(text(piece));
    stream.push({ type: 'text-end', id: 'x' });
    stream.push(text('d', 'y'));
    expect(sent).toEqual([[1, text('a')]]);
    vi.advanceTimersByTime(10);
    expect(sent.slice(1)).toEqual([
      [2, text('bc')],
      [3, { type: 'text-end', id: 'x' }],
      [4, text('d', 'y')],
    ]);
    stream.push(text('e', 'y'));
    expect(stream.flush()).toBe(5);
    vi.advanceTimersByTime(100);
    expect(vi.getTimerCount()).toBe(0);
  });

  test('wait while the identity is paused', () => {
    const { stream, sent, fail } = open();
    stream.push(text('a'));
    stream.push(text('b'));
    fail.now = true;
    vi.advanceTimersByTime(100);
    stream.push(text('c'));
    // The request that is being retried must not fail because nobody can be told.
    const retry = { phase: 'model_request', nextAttempt: 2, maxAttempts: 3 } as const;
    stream.broadcastStreamRetry({ ...retry, retryDelayMs: 1, errorCategory: 'network' });
    fail.now = false;
    stream.push(text('d'));
    expect(sent).toEqual([
      [1, text('a')],
      [2, text('bcd')],
    ]);
  });
});

test('broadcasts only conversations that the current identity owns', () => {
  const broadcast = vi.fn<(channel: string, event: unknown) => void>();
  const windows = new ChatWindowBroadcast({ listWindows: () => [createWindow(broadcast)] });
  const { subChatId } = createTestConversation();
  const foreign = createTestConversation({ owner: 'other' });
  runWithTestIdentity(() => {
    const subChatIds = [subChatId, '', subChatId];
    windows.broadcastChatMessagesInvalidated({ subChatIds, reason: 'external' });
    windows.broadcastChatMessagesInvalidated({ subChatIds: [''], reason: 'external' });
    expect(() => windows.broadcastTitleUpdated(foreign.chatId, foreign.subChatId, 'Mine')).toThrow(
      'IDENTITY_OWNER_MISMATCH',
    );
  });
  const identityScope = testIdentityScope();
  const event = { subChatIds: [subChatId], reason: 'external', identityScope };
  expect(broadcast.mock.calls).toEqual([['chat:messages-invalidated', event]]);
});

test('completions are reported until they are acknowledged, all or none', () => {
  const completions = new IdentityCompletions();
  const scope = testIdentityScope();
  const finish = (owner?: string): string =>
    completions.add({
      ...createTestConversation({ owner }),
      identityKey: testIdentityScope(owner).identityKey,
      assistantMessageId: 'a',
      taskStatus: 'completed',
    }).eventId;
  const [first, second, foreign] = [finish(), finish(), finish('other')];
  const pending = () => completions.peekIdentityCompletions(scope).map(({ eventId }) => eventId);
  runWithTestIdentity(() => {
    expect(pending()).toEqual([first, second]);
    expect(() => completions.ackIdentityCompletions([first, foreign], scope)).toThrow(
      'IDENTITY_OWNER_MISMATCH',
    );
    expect(pending()).toEqual([first, second]);
    completions.ackIdentityCompletions([first], scope);
    completions.ackIdentityCompletions([first], scope);
    expect(pending()).toEqual([second]);
  });
});

test('a broadcast reports whether any window received it, and refuses to address all conversations', () => {
  const send = vi.fn<() => void>();
  const broken = createWindow(() => {
    throw new Error('Page gone');
  });
  const open = [broken, createWindow(send, { isClosed: true }), createWindow(send)];
  const windows = new ChatWindowBroadcast({ listWindows: () => open });
  const title = { ...createTestConversation(), title: 'Report' };
  runWithTestIdentity(() => {
    const skipLast = (window: BroadcastWindow) => window === open[2];
    expect(windows.broadcastToAllWindows('chat:title-updated', title, open, skipLast)).toBe(false);
    expect(windows.broadcastToAllWindows('chat:title-updated', title)).toBe(true);
    const all = { subChatIds: [], all: true, reason: 'external' };
    expect(() => windows.broadcastChatMessagesInvalidated(all)).toThrow('IDENTITY_ACCESS_DENIED');
  });
  expect(send).toHaveBeenCalledOnce();
});
