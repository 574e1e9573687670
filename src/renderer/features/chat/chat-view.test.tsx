import { act, screen, waitFor, within } from '@testing-library/react';
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { renderScreen } from '#renderer/test/render-page.tsx';
import type { TestProcedures } from '#renderer/test/main-process.ts';
import { Emitter } from '#shared/async/emitter.ts';
import {
  chatWindowEventMembers,
  type ChatWindowPayloads,
} from '#shared/chat-session/window-events.ts';
import { CodedError } from '#shared/errors.ts';
import ChatView from './chat-view.tsx';

beforeEach(() => {
  localStorage.clear();
  // Without a layout, the list would take every row for invisible.
  vi.spyOn(HTMLElement.prototype, 'clientHeight', 'get').mockReturnValue(400);
  onTestFinished(() => void vi.restoreAllMocks());
});

const place = { chatId: 'chat', subChatId: 'sub' };
const createdAt = new Date();
const question = {
  id: 'question',
  role: 'user',
  parts: [{ type: 'text', text: 'Tidy up', literal: true }],
  metadata: {},
  createdAt,
};
const running = {
  ...place,
  turnId: 'turn',
  assistantMessageId: 'answer',
  status: 'streaming',
  sequence: 1,
  parts: [],
  currentTextAcc: 'On it.',
  messageMetadata: {},
  pendingInteractions: [],
};
const queue = {
  subChatId: 'sub',
  queueVersion: 1,
  followUpMode: 'queue',
  paused: false,
  items: [],
};

async function openChat(procedures: TestProcedures) {
  const events = new Emitter<{ channel: string; event: object }>();
  const members = Object.entries(chatWindowEventMembers).map(([member, channel]) => [
    member,
    (listener: (event: object) => void) =>
      events.on(({ channel: told, event }) => told === channel && listener(event)),
  ]);
  vi.stubGlobal('desktopApi', Object.fromEntries(members));
  onTestFinished(() => void vi.unstubAllGlobals());
  const subChats = [{ id: 'sub', chatId: 'chat', mode: 'agent', modelLevel: null }];
  const page = await renderScreen(<ChatView view={{ type: 'chat', chatId: 'chat' }} />, {
    'chats.get': () => ({
      id: 'chat',
      name: 'Desk',
      subChats,
      deletedAt: null,
      worktreePath: '/desk',
    }),
    'chats.listMessages': () => ({ messages: [question], hasMoreBefore: false, oldestSequence: 0 }),
    'agent.getSnapshot': () => null,
    'agent.getQueueState': () => queue,
    ...procedures,
  });
  const tell = <Channel extends keyof ChatWindowPayloads>(channel: Channel, event: object): void =>
    act(() => events.emit({ channel, event: { ...place, ...event } }));
  return { ...page, tell };
}

it('asks for approval, says what a yes covers, and goes on', async () => {
  const respond = vi.fn<(response: object) => boolean>(() => true);
  const surfaceDetails = {
    title: 'Run a command',
    subject: 'rm -r old',
    taskCoverage: 'This command, until the task ends.',
  };
  const interaction = { interactionKey: 'k', kind: 'permission', toolName: 'Bash', surfaceDetails };
  const { user, tell } = await openChat({
    'agent.getSnapshot': () => ({ ...running, pendingInteractions: [interaction] }),
    'agent.respond': respond,
  });
  const card = await screen.findByRole('alertdialog', { name: 'Run a command' });
  within(card).getByText('rm -r old');
  within(card).getByText('This command, until the task ends.');
  within(card).getByRole('button', { name: /^Deny/ });
  await user.click(within(card).getByRole('button', { name: 'Approve for this task' }));
  const answer = { kind: 'approval', toolUseId: 'k', approved: true };
  expect(respond.mock.lastCall?.[0]).toEqual({ ...answer, scope: 'task' });
  // The key works from the composer, which has the focus.
  await waitFor(() => expect(document.activeElement?.tagName).toBe('TEXTAREA'));
  await user.keyboard('{Control>}{Enter}{/Control}');
  expect(respond.mock.lastCall?.[0]).toEqual(answer);
  // Whoever says what to do instead refuses, and cannot approve by mistake.
  await user.type(within(card).getByRole('textbox'), 'Keep them{Control>}{Enter}{/Control}');
  expect(respond).toHaveBeenCalledTimes(2);
  await user.keyboard('{Enter}');
  expect(respond.mock.lastCall?.[0]).toEqual({ ...answer, approved: false, message: 'Keep them' });
  tell('chat:interactions-changed', { pendingInteractions: [] });
  expect(screen.queryByRole('alertdialog')).toBeNull();
});

it('answers questions with a choice or in own words', async () => {
  const respond = vi.fn<(response: object) => boolean>(() => true);
  const options = [
    { label: 'PDF', description: '' },
    { label: 'Word', description: '' },
  ];
  const ask = (responseKey: string, multiSelect: boolean) => ({
    questionId: responseKey,
    responseKey,
    question: `Question ${responseKey}`,
    options,
    multiSelect,
  });
  const questions = [ask('0', false), ask('1', true)];
  const interaction = { interactionKey: 'k', kind: 'question', toolInput: { a: 1 }, questions };
  const { user } = await openChat({
    'agent.getSnapshot': () => ({ ...running, pendingInteractions: [interaction] }),
    'agent.respond': respond,
  });
  const first = within(await screen.findByRole('group', { name: 'Question 0' }));
  const second = within(screen.getByRole('group', { name: 'Question 1' }));
  expect(document.activeElement).toBe(first.getByLabelText('PDF'));
  await user.keyboard(' ');
  await user.type(first.getByRole('textbox'), 'Markdown');
  await user.click(second.getByLabelText('PDF'));
  await user.click(second.getByLabelText('Word'));
  await user.keyboard('{Enter}');
  expect(respond.mock.lastCall?.[0]).toMatchObject({
    approved: true,
    updatedInput: { a: 1, answers: { 0: 'Markdown', 1: ['PDF', 'Word'] } },
  });
});

it('stops the agent, shows what waits, and resumes it', async () => {
  const stop = vi.fn<(input: object) => boolean>(() => true);
  const resume = vi.fn<() => void>();
  const { user, tell } = await openChat({
    'agent.getSnapshot': () => running,
    'agent.stopByUser': stop,
    'agent.resumeQueue': resume,
  });
  await user.click(await screen.findByRole('button', { name: 'Stop' }));
  expect(stop.mock.lastCall?.[0]).toEqual({ subChatId: 'sub', turnId: 'turn' });
  const item = { id: 'next', state: 'queued', prompt: 'Then rest', promptPreview: 'Then rest' };
  tell('chat:queue-changed', { ...queue, queueVersion: 2, paused: true, items: [item] });
  tell('chat:stream-complete', { turnId: 'turn', taskStatus: 'cancelled' });
  expect(screen.queryByRole('button', { name: 'Stop' })).toBeNull();
  const waiting = within(screen.getByRole('region', { name: 'Waiting messages' }));
  waiting.getByText('Then rest');
  await user.click(waiting.getByRole('button', { name: 'Resume' }));
  expect(resume).toHaveBeenCalledOnce();
});

it('tells a lost connection from a model that does not answer', async () => {
  const { tell } = await openChat({ 'agent.getSnapshot': () => running });
  await screen.findByRole('button', { name: 'Stop' });
  const retry = { turnId: 'turn', nextAttempt: 2, maxAttempts: 4 };
  tell('chat:stream-retry', { ...retry, errorCategory: 'network' });
  expect(screen.queryAllByText('No connection. Trying again (2 of 4)')).toHaveLength(1);
  tell('chat:stream-retry', { ...retry, errorCategory: 'timeout' });
  expect(screen.queryAllByText(/^No answer from the model/)).toHaveLength(1);
});

it('offers the next step after a failure', async () => {
  const failure = {
    type: 'api-error',
    errorKey: '10408',
    primaryAction: { type: 'retry' },
  };
  const answer = { ...question, id: 'answer', role: 'assistant', parts: [failure] };
  const replay = vi.fn<(input: object) => void>();
  const { user } = await openChat({
    'chats.listMessages': () => ({ messages: [question, answer], hasMoreBefore: false }),
    'agent.replayTurn': replay,
  });
  const card = within(await screen.findByRole('alert'));
  card.getByText('The model took too long');
  await user.click(card.getByRole('button', { name: 'Try again' }));
  expect(replay.mock.lastCall?.[0]).toEqual({ ...place, userMessageId: 'question', mode: 'agent' });
});

it('shows the files that an answer names, and the rest when a part is damaged', async () => {
  const parts = [
    { type: 'text', text: 'See `/desk/plans/a.md`, [b](/desk/b.md) and `/etc/hosts`.' },
    { type: 'tool-Read', toolName: 'Read', toolCallId: 'c', state: 'output-available', input: 1 },
    { type: 'api-error', errorKey: {}, primaryAction: 7 },
    { type: 'text', text: 'That is all.' },
  ];
  const answer = { ...question, id: 'answer', role: 'assistant', parts };
  vi.spyOn(console, 'error').mockReturnValue();
  const loadPreview = vi.fn<(input: { path: string }) => object>(() => ({
    state: 'ready',
    content: 'Sow in May',
    isComplete: true,
  }));
  const { user } = await openChat({
    'chats.listMessages': () => ({ messages: [question, answer], hasMoreBefore: false }),
    'files.loadPreview': loadPreview,
  });
  await user.click(await screen.findByRole('button', { name: 'plans/a.md' }));
  await within(await screen.findByRole('dialog', { name: 'a.md' })).findByText('Sow in May');
  expect(loadPreview.mock.lastCall?.[0]).toMatchObject({ path: '/desk/plans/a.md' });
  await user.click(screen.getByRole('button', { name: 'Close' }));
  screen.getByRole('button', { name: 'b' });
  screen.getByText('/etc/hosts');
  screen.getByText('This part could not be shown. Its content is safe.');
  screen.getByText('That is all.');
});

it('tells of a file that is gone', async () => {
  const write = (name: string) => ({
    type: 'tool-Write',
    toolName: 'Write',
    toolCallId: name,
    state: 'output-available',
    input: { file_path: `/desk/${name}` },
    output: { filePath: `/desk/${name}` },
  });
  const parts = [write('old.md'), write('new.md')];
  const answer = { ...question, id: 'answer', role: 'assistant', parts };
  await openChat({
    'chats.listMessages': () => ({ messages: [question, answer], hasMoreBefore: false }),
    'files.loadPreview': ({ path }: { path: string }) => {
      if (path.endsWith('old.md')) throw new CodedError('FILE_NOT_FOUND');
      return { state: 'ready', content: '', isComplete: true };
    },
  });
  const files = within(await screen.findByRole('region', { name: 'Files' }));
  const [newest, oldest] = files.getAllByRole('listitem');
  await within(oldest!).findByText('This file is no longer there.');
  expect(newest!.textContent).toContain('desk');
});
