import { act, screen, waitFor, within } from '@testing-library/react';
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { renderScreen } from '#renderer/test/render-page.tsx';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import { openPrivateStorage, savePrivate } from '#renderer/platform/storage/private-storage.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { PendingInteraction } from '#shared/chat-session/interactions.ts';
import { showApproval } from '#shared/chat-session/show-approval.ts';
import type { KeptText } from '#shared/chats/kept-texts.ts';
import type { ConversationEvent, ConversationSource } from './conversation-source.ts';
import { ConversationView } from './conversation-view.tsx';

beforeEach(() => {
  localStorage.clear();
  // The test DOM has no layout, so the virtual list would otherwise draw no rows.
  vi.spyOn(HTMLElement.prototype, 'clientHeight', 'get').mockReturnValue(400);
  onTestFinished(() => void vi.restoreAllMocks());
});

const subChatId = 'remote-sub';
const chat = { id: 'remote', worktreePath: '/srv', hasPrivateWorkspace: false, channel: null };
const subChat = { id: subChatId, mode: 'agent' as const, modelLevel: null };
const stored = { metadata: {}, createdAt: new Date() };
const written = { toolCallId: 'c', toolName: 'Write', state: 'output-available' as const };
const messages = [
  {
    ...stored,
    id: 'question',
    role: 'user' as const,
    parts: [{ type: 'text' as const, text: 'Tidy up', literal: true }],
    sequence: 1,
  },
  {
    ...stored,
    id: 'answer',
    role: 'assistant' as const,
    parts: [
      { ...written, type: 'tool-Write' as const, input: { file_path: '/srv/list.md' } },
      { type: 'text' as const, text: 'All tidy.' },
    ],
    metadata: { taskStatus: 'completed' as const },
    sequence: 2,
  },
];

function createSource(offers: Partial<ConversationSource> = {}) {
  const events = new Emitter<ConversationEvent>();
  const source: ConversationSource = {
    subChatId,
    getSnapshot: async () => null,
    listMessages: async () => ({ messages, hasMoreBefore: false, oldestSequence: 1 }),
    getMessage: async (id) => messages.find((message) => message.id === id) ?? null,
    findMessages: async () => [],
    follow: events.on,
    ...offers,
  };
  const tell = (channel: ConversationEvent['channel'], event: object): void =>
    act(() => events.emit({ channel, event: { subChatId, ...event } } as ConversationEvent));
  return { source, tell };
}

it('shows a conversation that runs elsewhere, takes messages and answers for it', async () => {
  const send = vi.fn<NonNullable<ConversationSource['send']>>(async () => {});
  const stop = vi.fn<NonNullable<ConversationSource['stop']>>(async () => {});
  const respond = vi.fn<() => Promise<boolean>>(async () => true);
  const interactions = { list: async () => [], respond, stopCountdown: async () => {} };
  const { source, tell } = createSource({ send, stop, interactions });
  const { user } = await renderScreen(
    <ConversationView source={source} chat={chat} subChat={subChat} />,
  );
  await screen.findByText('All tidy.');
  await user.type(screen.getByRole('textbox', { name: 'Message' }), 'Thanks{Enter}');
  await waitFor(() => expect(send.mock.lastCall?.[0]).toMatchObject({ prompt: 'Thanks' }));

  tell('chat:stream-segment-start', { turnId: 't', assistantMessageId: 'next', userMessages: [] });
  const approval: PendingInteraction = {
    interactionKey: 'k',
    interactionId: 'k',
    subChatId,
    registeredAt: 0,
    kind: 'permission',
    toolName: 'Bash',
    toolInput: { command: 'ls' },
    surfaceDetails: showApproval({ title: 'Run a command', subject: 'ls' }, t),
  };
  tell('chat:interactions-changed', { pendingInteractions: [approval] });
  await user.click(within(screen.getByRole('alertdialog')).getByRole('button', { name: /^Deny/ }));
  expect(respond).toHaveBeenCalledWith({ kind: 'approval', toolUseId: 'k', approved: false });
  await user.click(screen.getByRole('button', { name: 'Stop' }));
  expect(stop).toHaveBeenCalledWith('t');
  tell('chat:interactions-changed', { pendingInteractions: [] });
  tell('chat:stream-complete', { turnId: 't', taskStatus: 'completed' });
  expect(screen.queryByRole('button', { name: 'Stop' })).toBeNull();
});

it('keeps what is typed for a conversation that the main process does not know', async () => {
  const saved: KeptText[] = [];
  const { user, session } = await renderScreen(
    <ConversationView
      source={createSource({ send: async () => {} }).source}
      chat={chat}
      subChat={subChat}
    />,
    {
      'drafts.followTexts': async function* () {
        yield [];
      },
      'drafts.saveTexts': (texts: KeptText[]) => void saved.push(...texts),
    },
  );
  onTestFinished(await openPrivateStorage(session));
  await user.type(screen.getByRole('textbox', { name: 'Message' }), 'Later');
  savePrivate();
  await waitFor(() => expect(saved.at(-1)?.value).toContain('Later'));
  // With an id that is not in its database, it would take the conversation for deleted.
  expect(saved.at(-1)?.subChatId).toBeUndefined();
});

it('says that a model which has been silent for long is reading', async () => {
  const { source, tell } = createSource();
  await renderScreen(<ConversationView source={source} chat={chat} subChat={subChat} />);
  await screen.findByText('All tidy.');
  tell('chat:stream-segment-start', { turnId: 't', assistantMessageId: 'next', userMessages: [] });
  await screen.findAllByText('Working');
  const later = Date.now() + 30_000;
  vi.spyOn(Date, 'now').mockReturnValue(later);
  await waitFor(() => expect(screen.getAllByText('The model is reading')).toHaveLength(1), {
    timeout: 5000,
  });
});

it('finds what arrives during the search, and stays at the message that it shows', async () => {
  const found = ['answer'];
  const { source, tell } = createSource({ findMessages: async () => [...found] });
  const { user } = await renderScreen(
    <ConversationView source={source} chat={chat} subChat={subChat} />,
  );
  await screen.findByText('All tidy.');
  await act(() => commandRegistry.execute(RENDERER_COMMANDS.CONVERSATION_FIND));
  await user.type(screen.getByRole('textbox', { name: 'Find in this task' }), 'tidy');
  await screen.findByText('1 of 1');
  tell('chat:stream-segment-start', { turnId: 't', assistantMessageId: 'next', userMessages: [] });
  found.push('next');
  tell('chat:stream-complete', { turnId: 't', taskStatus: 'completed' });
  expect(await screen.findByText('1 of 2')).toBeTruthy();
});

it('offers nothing that the source cannot do', async () => {
  await renderScreen(
    <ConversationView source={createSource().source} chat={chat} subChat={subChat} />,
  );
  await screen.findByText('All tidy.');
  // The file is named, but lies on another computer.
  within(screen.getByRole('list', { name: 'Files' })).getByText('list.md');
  const labels = screen
    .getAllByRole('button')
    .map((button) => button.getAttribute('aria-label') ?? button.textContent);
  expect(labels).toEqual(['Copy', 'Wrotelist.md', 'Copy']);
  expect(screen.queryByRole('textbox')).toBeNull();
});

it('takes what is written for other people for no answer to the agent', async () => {
  const send = vi.fn<NonNullable<ConversationSource['send']>>(async () => {});
  const respond = vi.fn<() => Promise<boolean>>(async () => true);
  const question: PendingInteraction = {
    interactionKey: 'q',
    interactionId: 'q',
    subChatId,
    registeredAt: 0,
    kind: 'question',
    toolName: 'AskUserQuestion',
    toolInput: {},
    questions: [
      {
        questionId: 'a',
        responseKey: 'a',
        question: 'Which one?',
        header: '',
        options: [],
        multiSelect: false,
      },
    ],
  };
  const interactions = { list: async () => [question], respond, stopCountdown: async () => {} };
  const { source } = createSource({ send, interactions });
  const { user } = await renderScreen(
    <ConversationView source={source} chat={chat} subChat={subChat} isForAgent={false} />,
  );
  await screen.findByText('Which one?');
  await user.type(screen.getByRole('textbox', { name: 'Message' }), 'Look at this{Enter}');
  await waitFor(() => expect(send).toHaveBeenCalled());
  expect(respond).not.toHaveBeenCalled();
});
