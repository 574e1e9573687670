import { beforeEach, expect, it, onTestFinished } from 'vitest';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import {
  withArtifactHistoryMessages,
  withHistoryMessagesAfterUserMessage,
} from './history-iteration.ts';
import { setLimitBytes } from './history-window.ts';
import { getHistoryMessageById } from './message-lookups.ts';
import { appendMessages, type NewMessage } from './message-writes.ts';

const call = (toolName: string, input: object = {}) => ({
  type: `tool-${toolName}` as const,
  toolCallId: toolName,
  toolName,
  state: 'output-available' as const,
  input,
});
const text = (value: string) => ({ type: 'text' as const, text: value });

let conversation: { chatId: string; subChatId: string };
let subChatId: string;

beforeEach(() => {
  openTestDatabase();
  conversation = createTestConversation();
  ({ subChatId } = conversation);
});

function store(...messages: NewMessage[]): void {
  appendMessages({ ...conversation, messages });
}

it('finds tool receipts in oversized answers', () => {
  setLimitBytes(2000);
  onTestFinished(() => setLimitBytes());
  const large = text('x'.repeat(3000));
  runWithTestIdentity(() => {
    store(
      { id: 'before', role: 'assistant', parts: [call('Send')] },
      { id: 'q', role: 'user', parts: [text('Send it')] },
      {
        id: 'large',
        role: 'assistant',
        parts: [call('Read'), large, call('Use', { toolName: 'tool-Send' }), call('Send')],
        metadata: { status: 'completed' },
      },
      // These messages span several batches, and some of them fill the byte budget of one read.
      ...Array.from({ length: 150 }, (_, index) => ({
        id: `small ${index}`,
        role: 'assistant' as const,
        parts: [text('y'.repeat(500))],
      })),
      { id: 'large question', role: 'user', parts: [large] },
    );
    expect(getHistoryMessageById(subChatId, 'large')).toMatchObject({
      parts: [],
      historyContentOmitted: true,
    });
    const receiptTools = { names: ['Send'], wrappers: ['Use'] };
    const read = (userMessageId: string) =>
      withHistoryMessagesAfterUserMessage(
        { ...conversation, userMessageId, receiptTools },
        (messages) => [...messages],
      );
    const found = read('q') ?? [];
    expect(found).toHaveLength(152);
    expect(found[0]).toMatchObject({
      id: 'large',
      parts: [{ toolName: 'Use' }, { toolName: 'Send' }],
      metadata: { status: 'completed' },
    });
    expect(found.at(-1)).toMatchObject({ id: 'large question', parts: [] });
    expect(read('large')).toBeUndefined();

    const ids = (maxRows?: number) =>
      withArtifactHistoryMessages(
        subChatId,
        (messages) => Array.from(messages, ({ id }) => id),
        maxRows,
      );
    expect(ids(3)).toEqual(['small 148', 'small 149']);
    expect([ids()[0], ids().length]).toEqual(['before', 151]);
  });
});
