import { expect, test } from 'vitest';
import { saveMessage } from '#main/lib/data/messages/message-writes.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { readMcpAppPresentationFact } from './presentation-fact.ts';

const call = (toolCallId: string, output: string): MessagePart => ({
  type: 'tool-show',
  toolName: 'show',
  toolCallId,
  state: 'output-available',
  output,
});

test('finds a tool call in the running answer first, and then in the stored messages', () => {
  openTestDatabase();
  runWithTestIdentity(() => {
    const place = createTestConversation();
    const store = (id: string, ...parts: MessagePart[]) =>
      saveMessage({ ...place, message: { id, role: 'assistant', parts } });
    store('first', call('a', 'stored'), call('b', 'other'));
    store('second', { type: 'text', text: 'It says "a"' });
    const live = { assistantMessageId: 'live', parts: [call('a', 'live')] };
    const read = (toolCallId: string, messageId?: string, answer: typeof live | null = live) =>
      readMcpAppPresentationFact(place.subChatId, toolCallId, messageId, {
        getLiveAnswer: () => answer,
      });
    expect(read('a')).toMatchObject({ chatId: place.chatId, live: true, part: { output: 'live' } });
    expect(read('a', 'first')).toMatchObject({ live: false, part: { output: 'stored' } });
    expect(read('a', undefined, null)).toMatchObject({ live: false, part: { output: 'stored' } });
    expect(read('b')).toMatchObject({ live: false, part: { output: 'other' } });
    expect(read('a', 'second')).toBeNull();
    expect(read('c')).toBeNull();
  });
});
