import { expect, it, onTestFinished } from 'vitest';
import { Conversation } from '#renderer/platform/conversation/conversation/conversation.ts';
import type { OutgoingSpaceMessage } from '#shared/spaces/watch.ts';
import { createSpaceSource } from './space-source.ts';
import { findProduct, TranscriptReader } from './transcript.ts';
import { bo, openTestMessages, testAnswer, testMessage } from './test-space.ts';

function open() {
  const space = openTestMessages();
  onTestFinished(space.messages.open());
  const nothing = () => Promise.resolve();
  const source = createSpaceSource({
    conversationId: 'talk',
    messages: space.messages,
    hasNames: true,
    send: nothing,
    stop: nothing,
    answer: () => Promise.resolve(true),
    openFile: nothing,
    saveFile: nothing,
  });
  const conversation = new Conversation({ source, onNextFrame: (work) => work() });
  onTestFinished(source.follow((event) => conversation.receive(event)));
  void conversation.open();
  /** Returns what each row shows. */
  const readRows = () =>
    conversation.getState().rows.map((row) => {
      if (row.kind === 'text') return row.text;
      if (!('message' in row) || !row.message) return row.kind;
      const { metadata, parts } = row.message;
      const text = parts.flatMap((part) => (part.type === 'text' ? [part.text] : [])).join();
      return row.kind === 'sender' ? `${String(metadata.senderName)}:` : `${row.kind} ${text}`;
    });
  return { ...space, conversation, readRows };
}

const draft = { commandId: 'one', text: 'Hello', files: [], replyTo: null, isForAssistant: true };
const waiting: OutgoingSpaceMessage = {
  ...draft,
  conversationId: 'talk',
  status: 'sending',
  createdAt: 0,
};

it('shows an answer as it grows, above what others write meanwhile', async () => {
  const { show, readRows, conversation } = open();
  const question = testMessage({ text: 'Sum it up' });
  const growing = testAnswer('It', { messageStatus: 'streaming', outcome: undefined });
  const running = { state: 'running' as const, messageId: growing.messageId };
  show([question, growing], running);
  await expect.poll(readRows).toEqual(['question Sum it up', 'Robin:', 'It', 'working']);

  const [first] = conversation.getState().rows;
  const parts = [{ type: 'text' as const, partId: 'p', text: 'It grows' }];
  show([question, { ...growing, answer: { parts } }], running);
  await expect.poll(readRows).toContain('It grows');
  expect(conversation.getState().rows[0]).toBe(first);

  const comment = testMessage({ sender: bo, text: 'Nice' });
  show([question, { ...growing, answer: { parts } }, comment], running);
  await expect
    .poll(readRows)
    .toEqual(['question Sum it up', 'Robin:', 'It grows', 'working', 'question Nice']);
  const done = { ...growing, answer: { parts }, messageStatus: 'final' as const };
  show([question, done, comment]);
  await expect
    .poll(readRows)
    .toEqual(['question Sum it up', 'Robin:', 'It grows', 'answer-end It grows', 'question Nice']);
  expect(conversation.getState().turn).toBeUndefined();
});

it('converts an undelivered message once while an answer grows', () => {
  const { messages, show, outbox } = open();
  const reader = new TranscriptReader({ hasNames: true });
  const growing = testAnswer('It', { messageStatus: 'streaming', outcome: undefined });
  const running = { state: 'running' as const, messageId: growing.messageId };
  show([growing], running);
  outbox.emit([{ ...waiting, status: 'failed' }]);
  const before = reader.read(messages.getView()).messages;
  show([{ ...growing, answer: { parts: [] } }], running);
  const after = reader.read(messages.getView()).messages;
  expect(after[0]).not.toBe(before[0]);
  expect(after[1]).toBe(before[1]);
});

it('finds the file of an answer beside an attachment of the same name', () => {
  const file = { collection: 'materials', name: 'list.txt', sizeBytes: 1 } as const;
  const made = testAnswer('Done', { files: [{ ...file, entryId: 'made' }] });
  const attached = testMessage({
    files: [{ ...file, entryId: 'attached', collection: 'attachments' }],
  });
  expect(findProduct([made, attached], 'Files of this conversation/list.txt')?.entryId).toBe(
    'made',
  );
});

it('shows a message from the moment it is sent, and only once when it arrives', async () => {
  const { messages, outbox, sent, deliver, show, readRows } = open();
  show([]);
  const outcomes: unknown[] = [];
  const sending = messages.send(draft, { onSettled: (outcome) => outcomes.push(outcome) });
  await expect.poll(() => sent).toMatchObject([{ contextId: 'context', ...draft }]);
  outbox.emit([waiting]);
  await sending;
  expect(outcomes).toEqual([]);
  await expect.poll(readRows).toContain('question Hello');

  const arrived = testMessage({ text: 'Hello' });
  const { messageId } = arrived;
  outbox.emit([{ ...waiting, status: 'sent', messageId }]);
  show([arrived]);
  await expect.poll(readRows).toEqual(['question Hello']);
  deliver({ status: 'SUCCEEDED', messageId });
  await expect.poll(() => outcomes).toEqual([{ status: 'SUCCEEDED', messageId }]);
});

it('returns a message to its writer if nobody keeps it', async () => {
  const { messages, deliver, sent, show } = open();
  show([]);
  const sending = messages.send(draft);
  await expect.poll(() => sent.length).toBe(1);
  deliver({ status: 'FAILED', code: 'FORBIDDEN' });
  await expect(sending).rejects.toThrow('IM_SEND_FAILED');
});
