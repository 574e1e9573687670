import { expect, it } from 'vitest';
import type { StreamingSnapshot } from '#shared/chat-session/window-events.ts';
import type { SessionEvent } from '#shared/messages/session-events.ts';
import { eventually } from '#test/eventually.ts';
import { Conversation } from './conversation.ts';
import type { ConversationEvent, ConversationSource } from './conversation-source.ts';

const place = { chatId: 'chat', subChatId: 'sub' };

function message(id: string, role: 'user' | 'assistant', text: string, sequence = 0) {
  const parts = [{ type: 'text' as const, text }];
  return { id, role, parts, metadata: {}, sequence, createdAt: new Date(0) };
}

function setUp(stored: ReturnType<typeof message>[], snapshot?: Partial<StreamingSnapshot>) {
  const main = {
    stored,
    snapshot: snapshot && {
      ...place,
      turnId: 'turn',
      assistantMessageId: 'answer',
      parts: [],
      currentTextAcc: '',
      messageMetadata: {},
      pendingInteractions: [],
      ...snapshot,
    },
    interactions: [] as object[],
    /** Runs between the reads of the snapshot and of the messages. */
    meanwhile: () => {},
    countReads: 0,
  };
  const source = {
    subChatId: 'sub',
    getSnapshot: async () => main.snapshot ?? null,
    async listMessages() {
      main.meanwhile();
      main.countReads += 1;
      return { messages: main.stored, hasMoreBefore: false, oldestSequence: 0 };
    },
    queue: { get: async () => ({ queueVersion: 0, items: [] }) },
    interactions: { list: async () => main.interactions },
  } as unknown as ConversationSource;
  const frames: (() => void)[] = [];
  const conversation = new Conversation({
    source,
    onNextFrame: (work) => frames.push(work),
  });
  const tell = <Channel extends ConversationEvent['channel']>(
    channel: Channel,
    event: object,
  ): void => conversation.receive({ channel, event: { ...place, ...event } } as ConversationEvent);
  const write = (sequence: number, chunk: SessionEvent): void =>
    tell('chat:stream-chunk', { turnId: 'turn', sequence, chunk });
  const type = (sequence: number, delta: string): void =>
    write(sequence, { type: 'text-delta', id: 'text', delta });
  const begin = (userMessages: object[]): void =>
    tell('chat:stream-segment-start', {
      turnId: 'turn',
      assistantMessageId: 'answer',
      userMessages,
    });
  const end = (): void => tell('chat:stream-complete', { turnId: 'turn', taskStatus: 'completed' });
  /** Runs the pending animation frames and returns the visible texts. */
  const read = (): string[] => {
    for (const work of frames.splice(0)) work();
    return conversation.getState().rows.flatMap((row) => {
      if (row.kind === 'text') return [row.text];
      if (row.kind === 'question') return [`? ${(row.message.parts[0] as { text: string }).text}`];
      return row.kind === 'working' ? ['...'] : [];
    });
  };
  return { main, conversation, tell, type, begin, end, read };
}

const question = { ...message('q1', 'user', 'Hi'), createdAt: new Date(0).toISOString() };

it('follows an answer from its question to its end', async () => {
  const { conversation, begin, type, end, read } = setUp([]);
  await conversation.open();
  begin([question]);
  type(1, 'Hel');
  expect(read()).toEqual(['? Hi', 'Hel', '...']);
  type(2, 'lo');
  type(2, 'lo');
  end();
  expect(read()).toEqual(['? Hi', 'Hello']);
  expect(conversation.getState().turn).toBeUndefined();
});

it('joins a streaming answer while events arrive during the load', async () => {
  const stored = [message('q1', 'user', 'Hi'), message('answer', 'assistant', 'He')];
  const { main, conversation, begin, type, read } = setUp(stored, {
    currentTextAcc: 'Hel',
    sequence: 2,
  });
  main.meanwhile = () => {
    begin([question]);
    type(2, 'l');
    type(3, 'lo');
  };
  await conversation.open();
  expect(read()).toEqual(['? Hi', 'Hello', '...']);
});

it('shows an answer that started and ended during the load', async () => {
  const { main, conversation, begin, type, end, read } = setUp([]);
  main.meanwhile = () => {
    main.stored = [message('q1', 'user', 'Hi'), message('answer', 'assistant', 'Hello')];
    begin([question]);
    type(1, 'Hello');
    end();
  };
  await conversation.open();
  expect(read()).toEqual(['? Hi', 'Hello']);
});

it('keeps an answer that was followed by another one during the load', async () => {
  const { main, conversation, tell, end, read } = setUp([], { currentTextAcc: 'One', sequence: 1 });
  main.meanwhile = () => {
    main.stored = [
      message('q1', 'user', 'Hi'),
      message('answer', 'assistant', 'One'),
      message('q2', 'user', 'More'),
      message('next', 'assistant', ''),
    ];
    end();
    tell('chat:stream-segment-start', {
      turnId: 'next-turn',
      assistantMessageId: 'next',
      userMessages: [message('q2', 'user', 'More')],
    });
  };
  await conversation.open();
  expect(read()).toEqual(['? Hi', 'One', '? More', '...']);
});

it('leaves a notice behind the answer that was running when it came', async () => {
  const stored = [
    message('q1', 'user', 'Hi'),
    message('answer', 'assistant', 'Hel'),
    message('notice', 'assistant', 'Not delivered'),
  ];
  const { conversation, end, read } = setUp(stored, { currentTextAcc: 'Hello', sequence: 1 });
  await conversation.open();
  expect(conversation.lastAnswerId).toBe('notice');
  end();
  expect(read()).toEqual(['? Hi', 'Hello', 'Not delivered']);
});

it('reloads after a gap in the chunks', async () => {
  const { main, conversation, begin, type, read } = setUp([]);
  await conversation.open();
  begin([question]);
  type(1, 'A');
  main.stored = [message('q1', 'user', 'Hi')];
  main.snapshot = { ...place, turnId: 'turn', assistantMessageId: 'answer' } as never;
  Object.assign(main.snapshot!, { parts: [], currentTextAcc: 'ABC', sequence: 3 });
  type(3, 'C');
  await eventually(read).toEqual(['? Hi', 'ABC', '...']);
  expect(main.countReads).toBe(2);
});

it('replaces the answer when its question is asked again', async () => {
  const stored = [message('q1', 'user', 'Hi'), message('old', 'assistant', 'Sorry')];
  const { conversation, begin, type, read } = setUp(stored);
  await conversation.open();
  begin([question]);
  type(1, 'Hello');
  expect(read()).toEqual(['? Hi', 'Hello', '...']);
});

it('ignores a queue snapshot that is older than the one it has', async () => {
  const { conversation, tell } = setUp([]);
  await conversation.open();
  tell('chat:queue-changed', { queueVersion: 3, items: [] });
  tell('chat:queue-changed', { queueVersion: 2, items: [{ id: 'already-sent' }] });
  expect(conversation.getState().queue).toMatchObject({ queueVersion: 3, items: [] });
});

it('counts the time of a repeated turn from its new answer, not from the old question', async () => {
  const answer = { ...message('answer', 'assistant', ''), createdAt: new Date(9000) };
  const { conversation } = setUp([message('q1', 'user', 'Hi'), answer], { sequence: 0 });
  await conversation.open();
  expect(conversation.getState().turn).toEqual({ turnId: 'turn', startedAt: 9000 });
});

it('keeps the question of a background command after the turn, and when it is opened again', async () => {
  const { main, conversation, tell, begin, end } = setUp([]);
  await conversation.open();
  begin([question]);
  main.interactions = [{ interactionKey: 'k' }];
  tell('chat:interactions-changed', { pendingInteractions: main.interactions });
  end();
  expect(conversation.getState().interactions).toEqual(main.interactions);
  tell('chat:interactions-changed', { pendingInteractions: [] });
  await conversation.open();
  expect(conversation.getState().interactions).toEqual(main.interactions);
});
