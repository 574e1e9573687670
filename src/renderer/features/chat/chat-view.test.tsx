import { File } from 'lucide-react';
import { act, cleanup, fireEvent, screen, waitFor, within } from '@testing-library/react';
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { keepFocusWithUser } from '#renderer/platform/design/frame-focus.ts';
import { peekPrivate } from '#renderer/platform/storage/private-storage.ts';
import { viewedConversation } from '#renderer/platform/tasks/viewed-conversation.ts';
import { contributionRegistry } from '#renderer/platform/workbench/contributions.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import type { MainView } from '#renderer/platform/workbench/navigation.ts';
import type { PanelTabType } from '#renderer/platform/workbench/panel/panel-types.ts';
import { renderScreen } from '#renderer/test/render-page.tsx';
import type { TestProcedures } from '#renderer/test/main-process.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import { showApproval } from '#shared/chat-session/show-approval.ts';
import {
  chatWindowEventMembers,
  type ChatWindowPayloads,
} from '#shared/chat-session/window-events.ts';
import { CodedError } from '#shared/errors.ts';
import type { ApprovalDescription } from '#shared/chat-session/interactions.ts';
import { createTranslator } from '#shared/locale/translate.ts';
import type { SidebarChange } from '#shared/sidebar/sidebar-records.ts';
import { hostileApprovals } from '#test/hostile-approvals.ts';
import ChatView from './chat-view.tsx';

beforeEach(() => {
  localStorage.clear();
  // The test DOM has no layout, so the virtual list would otherwise draw no rows.
  vi.spyOn(HTMLElement.prototype, 'clientHeight', 'get').mockReturnValue(400);
  onTestFinished(() => void vi.restoreAllMocks());
});

const place = { chatId: 'chat', subChatId: 'sub' };
const createdAt = new Date();
const question = {
  id: 'question',
  role: 'user' as const,
  parts: [{ type: 'text' as const, text: 'Tidy up', literal: true }],
  metadata: {},
  createdAt,
};
const running = {
  ...place,
  turnId: 'turn',
  assistantMessageId: 'answer',
  status: 'streaming' as const,
  sequence: 1,
  parts: [],
  currentTextAcc: 'On it.',
  messageMetadata: {},
  pendingInteractions: [],
};
const queue = {
  subChatId: 'sub',
  queueVersion: 1,
  followUpMode: 'queue' as const,
  paused: false,
  items: [],
};

async function openChat(
  procedures: TestProcedures,
  view: MainView<'chat'> = { type: 'chat', chatId: 'chat' },
) {
  const events = new Emitter<{ channel: string; event: object }>();
  const members = Object.entries(chatWindowEventMembers).map(([member, channel]) => [
    member,
    (listener: (event: object) => void) =>
      events.on(({ channel: told, event }) => told === channel && listener(event)),
  ]);
  vi.stubGlobal('desktopApi', Object.fromEntries(members));
  onTestFinished(() => void vi.unstubAllGlobals());
  const subChats = [{ id: 'sub', chatId: 'chat', mode: 'agent' as const, modelLevel: null }];
  const page = await renderScreen(<ChatView view={view} />, {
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
    'agent.getPendingInteractions': () => [],
    ...procedures,
  });
  const tell = <Channel extends keyof ChatWindowPayloads>(channel: Channel, event: object): void =>
    act(() => events.emit({ channel, event: { ...place, ...event } }));
  return { ...page, tell };
}

const approvalOf = (description: ApprovalDescription, interactionKey = 'k') => ({
  interactionKey,
  kind: 'permission' as const,
  toolName: 'Bash',
  toolInput: {},
  surfaceDetails: showApproval(description, createTranslator('en')),
});
const runsCommand = { title: 'Run a command', subject: 'rm -r old' };

it.for(hostileApprovals)('an approval does not let %s hide anything', async (request) => {
  const [, description, decisive] = request;
  const interaction = approvalOf(description);
  await openChat({
    'agent.getSnapshot': () => running,
    'agent.getPendingInteractions': () => [interaction],
  });
  const card = await screen.findByRole('alertdialog');
  // The names of details are in a column of their own.
  expect(card.textContent).toContain(decisive.replace(/^(?:To|Attachments): /, ''));
  expect(card.textContent).not.toMatch(/[\u202A-\u202E\u{E0000}-\u{E007F}]/u);
});

it('approves by button or key, but never by key while the message box holds text', async () => {
  const respond = vi.fn<(response: object) => boolean>(() => true);
  const taskCoverage = 'This command, until the task ends.';
  const interaction = approvalOf({ ...runsCommand, taskCoverage });
  const { user, tell } = await openChat({
    'agent.getSnapshot': () => running,
    'agent.getPendingInteractions': () => [interaction],
    'agent.respond': respond,
  });
  const card = await screen.findByRole('alertdialog', { name: 'Run a command' });
  within(card).getByText('rm -r old');
  within(card).getByText(/This command, until the task ends\.$/);
  within(card).getByRole('button', { name: /^Deny/ });
  await user.click(within(card).getByRole('button', { name: 'Approve for this task' }));
  const answer = { kind: 'approval', toolUseId: 'k', approved: true };
  expect(respond.mock.lastCall?.[0]).toEqual({ ...answer, scope: 'task' });
  // The key works from the composer, which has the focus.
  await waitFor(() => expect(document.activeElement?.tagName).toBe('TEXTAREA'));
  await vi.waitFor(async () => {
    await user.keyboard('{Control>}{Enter}{/Control}');
    expect(respond.mock.lastCall?.[0]).toEqual(answer);
  });
  // While the message box holds text, no key approves, not even on the button.
  const box = screen.getByRole<HTMLTextAreaElement>('textbox', { name: 'Message' });
  await user.type(box, 'Keep them');
  within(card).getByRole('button', { name: 'Approve' }).focus();
  await user.keyboard('{Control>}{Enter}{/Control}{Enter} ');
  expect(respond).toHaveBeenCalledTimes(2);
  await user.type(box, '{Control>}{Enter}{/Control}');
  await waitFor(() => expect(respond).toHaveBeenCalledTimes(3));
  expect(respond.mock.lastCall?.[0]).toEqual({ ...answer, approved: false, message: 'Keep them' });
  expect(box.value).toBe('');
  tell('chat:interactions-changed', { pendingInteractions: [] });
  expect(screen.queryByRole('alertdialog')).toBeNull();
});

it('approves no card that has only just appeared', async () => {
  const respond = vi.fn<(response: object) => boolean>(() => true);
  const ask = (title: string) => approvalOf({ title, subject: 'a' }, title);
  const { user, tell } = await openChat({
    'agent.getSnapshot': () => running,
    'agent.getPendingInteractions': () => [ask('touch'), ask('rm')],
    'agent.respond': respond,
  });
  await screen.findByRole('alertdialog', { name: 'touch' });
  await waitFor(() => expect(document.activeElement?.tagName).toBe('TEXTAREA'));
  const now = vi.spyOn(performance, 'now');
  now.mockReturnValue(performance.now() + 1000);
  await user.keyboard('{Control>}{Enter}{/Control}');
  expect(respond).toHaveBeenCalledOnce();
  tell('chat:interactions-changed', { pendingInteractions: [ask('rm')] });
  await user.keyboard('{Control>}{Enter}{/Control}{Escape}');
  expect(respond).toHaveBeenCalledOnce();
  now.mockReturnValue(performance.now() + 400);
  await user.keyboard('{Control>}{Enter}{/Control}');
  expect(respond.mock.lastCall?.[0]).toMatchObject({ toolUseId: 'rm', approved: true });
});

it.each([
  ['a frame', '<iframe></iframe>'],
  ['an embedded site', '<div data-guest-slot="site"><textarea></textarea></div>'],
])(
  'approves nothing by the keys that the user types for %s, even if it goes',
  async (_what, page) => {
    onTestFinished(keepFocusWithUser());
    const respond = vi.fn<(response: object) => boolean>(() => true);
    const frame = document.body.appendChild(document.createElement('div'));
    onTestFinished(() => frame.remove());
    frame.innerHTML = page;
    frame.querySelector<HTMLElement>('iframe, textarea')!.focus();
    const { user } = await openChat({
      'agent.getSnapshot': () => running,
      'agent.getPendingInteractions': () => [approvalOf(runsCommand)],
      'agent.respond': respond,
    });
    await screen.findByRole('alertdialog', { name: 'Run a command' });
    const now = vi.spyOn(performance, 'now');
    now.mockReturnValue(performance.now() + 60_000);
    frame.remove();
    await user.keyboard('a{Enter}{Control>}{Enter}{/Control}{Escape}');
    expect(document.activeElement).toBe(document.body);
    expect(respond).not.toHaveBeenCalled();
    await user.click(screen.getByRole('textbox', { name: 'Message' }));
    await user.keyboard('{Control>}{Enter}{/Control}');
    expect(respond).toHaveBeenCalledOnce();
  },
);

it('queues a text that was begun before the approval appeared, and takes the next as a refusal', async () => {
  const respond = vi.fn<(response: object) => boolean>(() => true);
  const submit = vi.fn<(input: object) => object>(() => ({}));
  const { user, tell } = await openChat({
    'agent.getSnapshot': () => running,
    'agent.respond': respond,
    'agent.submitMessage': submit,
  });
  await screen.findByText('On it.');
  const box = screen.getByRole('textbox', { name: 'Message' });
  await user.type(box, 'Also add last');
  tell('chat:interactions-changed', { pendingInteractions: [approvalOf(runsCommand, 'later')] });
  await user.type(box, ' year{Enter}');
  await waitFor(() =>
    expect(submit.mock.lastCall?.[0]).toMatchObject({ prompt: 'Also add last year' }),
  );
  expect(respond).not.toHaveBeenCalled();
  screen.getByRole('alertdialog');
  await user.type(box, 'Not there{Enter}');
  await waitFor(() =>
    expect(respond.mock.lastCall?.[0]).toMatchObject({ approved: false, message: 'Not there' }),
  );
  expect(submit).toHaveBeenCalledOnce();
});

it('answers questions with options or free text', async () => {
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
  const interaction = {
    interactionKey: 'k',
    kind: 'question' as const,
    toolInput: { a: 1 },
    questions,
  };
  const { user } = await openChat({
    'agent.getSnapshot': () => running,
    'agent.getPendingInteractions': () => [interaction],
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

it('sends a typed reply as a normal message when the approval was settled meanwhile', async () => {
  const submit = vi.fn<(input: object) => object>(() => ({}));
  const interaction = approvalOf(runsCommand);
  const pending = [interaction];
  const { user } = await openChat({
    'agent.getSnapshot': () => running,
    'agent.getPendingInteractions': () => pending,
    'agent.respond': () => false,
    'agent.submitMessage': submit,
  });
  await screen.findByRole('alertdialog');
  pending.pop();
  await user.type(screen.getByRole('textbox', { name: 'Message' }), 'Keep them{Enter}');
  await waitFor(() => expect(submit.mock.lastCall?.[0]).toMatchObject({ prompt: 'Keep them' }));
  await waitFor(() => expect(screen.queryByRole('alertdialog')).toBeNull());
});

it('replies with the path of a mentioned file and with pasted text', async () => {
  const respond = vi.fn<(response: object) => boolean>(() => true);
  const interaction = approvalOf(runsCommand);
  const { user } = await openChat({
    'agent.getSnapshot': () => running,
    'agent.getPendingInteractions': () => [interaction],
    'agent.respond': respond,
    'files.search': () => ({ items: [{ path: 'docs/plan.md', type: 'file' }] }),
  });
  await screen.findByRole('alertdialog');
  const box = screen.getByRole<HTMLTextAreaElement>('textbox', { name: 'Message' });
  await user.type(box, 'Not in @pla');
  await user.click(await screen.findByRole('option', { name: /plan\.md/ }));
  expect(box.value).toBe('Not in @plan.md ');
  await user.paste(`${'long '.repeat(1000)}text`);
  expect(box.value).toBe('Not in @plan.md ');
  await user.type(box, '{Enter}');
  expect(respond.mock.lastCall?.[0]).toMatchObject({
    message: expect.stringMatching(/^Not in docs\/plan\.md\n(?:long )+text$/),
  });
});

it('gives a long pasted text only as the answer to a question, and not as a message too', async () => {
  const respond = vi.fn<(response: object) => boolean>(() => true);
  const submit = vi.fn<(input: object) => object>(() => ({}));
  const asked = {
    questionId: 'q',
    responseKey: '0',
    question: 'Who?',
    options: [],
    multiSelect: false,
  };
  const interaction = {
    interactionKey: 'k',
    kind: 'question' as const,
    toolInput: {},
    questions: [asked],
  };
  const { user } = await openChat({
    'agent.getSnapshot': () => running,
    'agent.getPendingInteractions': () => [interaction],
    'agent.respond': respond,
    'agent.submitMessage': submit,
  });
  await screen.findByText('Who?');
  const box = screen.getByRole('textbox', { name: 'Message' });
  await user.click(box);
  await user.paste('Ann Smith\n'.repeat(2000));
  await user.type(box, '{Enter}');
  await waitFor(() => expect(respond).toHaveBeenCalledOnce());
  respond.mockReturnValue(false);
  await user.type(box, 'Next{Enter}');
  await waitFor(() => expect(submit).toHaveBeenCalled());
  expect(submit.mock.calls.map(([input]) => input)).toMatchObject([{ prompt: 'Next' }]);
});

const call = (toolName: string, fields: object) => ({
  type: `tool-${toolName}` as const,
  toolName,
  toolCallId: 'call',
  state: 'output-available' as const,
  input: {},
  ...fields,
});
const failed = (errorText: string) => ({ state: 'output-error' as const, errorText });

function openAnswer(part: object, procedures?: TestProcedures) {
  const answer = { ...question, id: 'answer', role: 'assistant' as const, parts: [part] };
  return openChat({
    'chats.listMessages': () => ({ messages: [question, answer], hasMoreBefore: false }),
    ...procedures,
  });
}

it.each([
  [
    'Show',
    call('mcp__nk-builtin__nuvikwork_file_present_files', {
      input: { files: [{}, {}] },
      state: 'call',
    }),
    'Stopped',
  ],
  ['Looking for files', call('Glob', { state: 'input-streaming' }), ''],
  ['Run a command', call('Bash', failed('SAFE_DELETE_REQUIRED: Call the tool')), 'Blocked'],
  ['Run a command', call('Bash', failed('[interaction.policy-blocked] No')), 'Blocked'],
  ['Run a command', call('Bash', failed('[interaction.user-rejected] No')), 'Denied'],
  ['Run a command', call('Bash', { state: 'call' }), 'Stopped'],
  ['Replaced', call('Write', { output: { type: 'update', filePath: '/desk/a' } }), ''],
])('says only what happened in a step: %s (%#)', async (action, part, state) => {
  await openAnswer(part);
  expect((await screen.findByText(action)).closest('button')?.textContent).toBe(action + state);
});

it.each([
  [true, call('Bash', failed('Exit code 1'))],
  [true, call('mcp__mail__send', {})],
  [false, call('Bash', failed('[interaction.user-rejected] No'))],
  [false, call('Read', {})],
])('warns before trying again only after a change: %s (%#)', async (isWarned, part) => {
  const replay = vi.fn<() => object>(() => ({}));
  const resend = vi.fn<() => object>(() => ({}));
  const { user } = await openAnswer(part, {
    'agent.replayTurn': replay,
    'agent.submitMessage': resend,
  });
  await user.click(await screen.findByRole('button', { name: 'Try again' }));
  const anyway = screen.queryByRole('button', { name: 'Try again anyway' });
  expect(anyway !== null).toBe(isWarned);
  expect(replay).toHaveBeenCalledTimes(isWarned ? 0 : 1);
  expect(resend).not.toHaveBeenCalled();
  if (anyway) await user.click(anyway);
  await waitFor(() => expect(isWarned ? resend : replay).toHaveBeenCalledOnce());
});

it('does not report a failed summary as a success', async () => {
  await openAnswer({
    type: 'system-Compact' as const,
    toolCallId: 'summary',
    state: 'output-error' as const,
  });
  await screen.findByText('Earlier messages could not be summarised');
  expect(screen.queryByText('Earlier messages were summarised')).toBeNull();
});

it('stops the turn, shows the paused queue and resumes it', async () => {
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
  const notice = { ...item, id: 'notice', promptPreview: 'Task ID: 1', hiddenFromUserQueue: true };
  tell('chat:queue-changed', { ...queue, queueVersion: 2, paused: true, items: [notice, item] });
  tell('chat:stream-complete', { turnId: 'turn', taskStatus: 'cancelled' });
  expect(screen.queryByRole('button', { name: 'Stop' })).toBeNull();
  const waiting = within(screen.getByRole('region', { name: 'Queued messages' }));
  waiting.getByText('Then rest');
  expect(waiting.queryByText('Task ID: 1')).toBeNull();
  await user.click(waiting.getByRole('button', { name: 'Resume' }));
  expect(resume).toHaveBeenCalledOnce();
});

it('gives a message back that could not be sent while another one was being edited', async () => {
  let fail = (): void => {};
  const { user } = await openChat({
    'agent.submitMessage': () =>
      new Promise<never>((_resolve, reject) => {
        fail = () => reject(new CodedError('DISK_FULL'));
      }),
  });
  const box = await screen.findByRole<HTMLTextAreaElement>('textbox', { name: 'Message' });
  await user.type(box, 'Then rest{Enter}');
  await user.click(screen.getByRole('button', { name: 'Edit as a new message' }));
  await waitFor(() => expect(box.value).toBe('Tidy up'));
  fail();
  await waitFor(() => expect(box.value).toBe('Then rest\n\nTidy up'));
  await user.clear(box);
});

it('keeps what a queued message refers to while its text is edited', async () => {
  const update = vi.fn<(input: object) => object>(() => ({}));
  const typed = (text: string, editorBody: 'start' | 'continue') =>
    ({ type: 'text', text, literal: true, editorBody }) as const;
  const file = { type: 'text', text: '@[file:local:docs/a.md]', editorBody: 'continue' } as const;
  const userMessageParts = [typed('Read ', 'start'), file];
  const item = { id: 'next', state: 'queued' as const, userMessageParts };
  const { user } = await openChat({
    'agent.getSnapshot': () => running,
    'agent.getQueueState': () => ({ ...queue, items: [item] }),
    'agent.editQueuedMessage': async function* () {
      yield true;
    },
    'agent.updateQueuedMessage': update,
  });
  const waiting = within(await screen.findByRole('region', { name: 'Queued messages' }));
  await user.click(waiting.getByRole('button', { name: 'Edit' }));
  const field = waiting.getByRole<HTMLTextAreaElement>('textbox', { name: 'Edit' });
  expect(field.value).toBe('Read @a.md');
  await user.type(field, ' twice{Enter}');
  expect(update.mock.lastCall?.[0]).toMatchObject({
    prompt: 'Read @a.md twice',
    userMessageParts: [typed('Read ', 'start'), file, typed(' twice', 'continue')],
  });
});

it('keeps a half-written answer and correction while the user looks at another task', async () => {
  const options = [{ label: 'PDF', description: '' }];
  const questions = [{ questionId: 'q', responseKey: 'q', question: 'Which?', options }];
  const interaction = { interactionKey: 'half', kind: 'question' as const, questions };
  const item = { id: 'half', state: 'queued' as const, prompt: 'Book the cheapest hotel' };
  const open = () =>
    openChat({
      'agent.getSnapshot': () => running,
      'agent.getPendingInteractions': () => [interaction],
      'agent.getQueueState': () => ({ ...queue, items: [item] }),
      'agent.editQueuedMessage': async function* () {
        yield true;
      },
    });
  const findFields = async () => ({
    waiting: within(await screen.findByRole('region', { name: 'Queued messages' })),
    asked: within(await screen.findByRole('group', { name: 'Which?' })),
  });
  const { user } = await open();
  const before = await findFields();
  await user.type(before.asked.getByRole('textbox'), 'With a summary');
  await user.click(before.asked.getByLabelText('PDF'));
  await user.click(before.waiting.getByRole('button', { name: 'Edit' }));
  await user.clear(before.waiting.getByRole('textbox', { name: 'Edit' }));
  await user.keyboard('Do not book');
  cleanup();

  const { tell } = await open();
  const { asked, waiting } = await findFields();
  expect(asked.getByRole<HTMLInputElement>('textbox').value).toBe('With a summary');
  expect(asked.getByRole<HTMLInputElement>('radio').checked).toBe(true);
  const correction = waiting.getByRole<HTMLTextAreaElement>('textbox', { name: 'Edit' });
  expect(correction.value).toBe('Do not book');
  await user.click(waiting.getByRole('button', { name: 'Cancel' }));
  tell('chat:interactions-changed', { pendingInteractions: [] });
  await waitFor(() => expect(screen.queryByRole('group', { name: 'Which?' })).toBeNull());
  const isKept = ['answers:half', 'queued-message:half'].map(
    (name) => peekPrivate(name) !== undefined,
  );
  expect(isKept).toEqual([false, false]);
});

it.each([true, false])(
  'offers to steer the running turn if that is allowed: %s',
  async (isAllowed) => {
    const item = { id: 'next', state: 'queued' as const, promptPreview: 'Then rest' };
    await openChat({
      'agent.getSnapshot': () => running,
      'agent.getQueueState': () => ({ ...queue, items: [item] }),
      'settings.getFeatureFlags': () => ({ agentMessageSteeringEnabled: isAllowed }),
    });
    const waiting = within(await screen.findByRole('region', { name: 'Queued messages' }));
    await waiting.findByRole('button', { name: 'Remove' });
    await waitFor(() => {
      const offers = [
        waiting.queryByRole('button', { name: 'Send to the agent now' }),
        screen.queryByRole('button', { name: /^Follow-up messages/ }),
      ];
      expect(offers.map((offer) => offer !== null)).toEqual([isAllowed, isAllowed]);
    });
  },
);

it('distinguishes a lost connection from a model time-out', async () => {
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
    type: 'api-error' as const,
    errorKey: '10408',
    errorCode: 10408,
    requestId: 'r-1',
    primaryAction: { type: 'retry' as const },
  };
  const answer = { ...question, id: 'answer', role: 'assistant' as const, parts: [failure] };
  const replay = vi.fn<(input: object) => object>(() => ({}));
  const { user } = await openChat({
    'chats.listMessages': () => ({ messages: [question, answer], hasMoreBefore: false }),
    'agent.replayTurn': replay,
    'texts.getApiErrorOverrides': () => ({ hasDetails: true }),
  });
  const card = within(await screen.findByRole('alert'));
  card.getByText('The request timed out');
  await card.findByText('Error 10408 · Request r-1');
  await user.click(card.getByRole('button', { name: 'Try again' }));
  expect(replay.mock.lastCall?.[0]).toEqual({ ...place, userMessageId: 'question', mode: 'agent' });
});

it.each([
  [true, { type: 'error' as const, errorText: 'Too many tasks are running at once.' }],
  [true, { primaryAction: { type: 'switch-model' as const } }],
  [false, { primaryAction: { type: 'none' as const } }],
  [
    false,
    { primaryAction: { type: 'new-chat' as const }, conversationDisposition: 'new-chat' as const },
  ],
])('can send the message again after a failure: %s (%#)', async (canRetry, fields) => {
  const part = { type: 'api-error' as const, errorKey: '404', errorCode: 404, ...fields };
  const answer = { ...question, id: 'answer', role: 'assistant' as const, parts: [part] };
  await openChat({
    'chats.listMessages': () => ({
      messages: [question, { ...answer, metadata: { taskStatus: 'failed' } }],
      hasMoreBefore: false,
    }),
    'texts.getApiErrorOverrides': () => ({}),
  });
  await screen.findByRole('alert');
  expect(screen.queryAllByRole('button', { name: 'Try again' })).toHaveLength(canRetry ? 1 : 0);
});

it.each([
  ['Stopped before it was sent', { inputSubmitted: false }],
  ['Stopped', {}],
])('says what a stop before any output has left: "%s"', async (status, metadata) => {
  const answer = { ...question, id: 'answer', role: 'assistant' as const, parts: [] };
  await openChat({
    'chats.listMessages': () => ({
      messages: [question, { ...answer, metadata: { ...metadata, taskStatus: 'cancelled' } }],
      hasMoreBefore: false,
    }),
  });
  await screen.findByText(status);
  expect(screen.queryByRole('button', { name: 'Try again' })).not.toBeNull();
});

it.each([
  ['Interrupted', { taskStatus: 'interrupted' as const }, []],
  [
    'Interrupted while waiting for your reply',
    { taskStatus: 'interrupted' as const, isWaitingForUser: true },
    [],
  ],
  [
    'The request timed out',
    { taskStatus: 'failed' as const },
    [
      {
        type: 'api-error' as const,
        errorKey: '10408',
        errorCode: 10408,
        primaryAction: { type: 'retry' as const },
      },
    ],
  ],
])('continues an answer that was cut off: "%s"', async (status, metadata, failure) => {
  const parts = [{ type: 'text' as const, text: 'Half of the work' }, ...failure];
  const answer = { ...question, id: 'answer', role: 'assistant' as const, parts, metadata };
  const submit = vi.fn<(input: object) => object>(() => ({}));
  const { user } = await openChat({
    'chats.listMessages': () => ({ messages: [question, answer], hasMoreBefore: false }),
    'agent.submitMessage': submit,
    'texts.getApiErrorOverrides': () => ({}),
  });
  await screen.findByText(status);
  screen.getByRole('button', { name: 'Try again' });
  await user.click(screen.getByRole('button', { name: 'Continue' }));
  expect(submit.mock.lastCall?.[0]).toMatchObject({ prompt: 'Continue where you stopped.' });
});

it('does not offer to repeat or continue, as the user, what a guest has asked for', async () => {
  const metadata = { source: 'channel', channelId: 'slack', senderName: 'Ben' };
  const failure = {
    type: 'api-error' as const,
    errorKey: '10408',
    errorCode: 10408,
    primaryAction: { type: 'retry' as const },
  };
  const parts = [{ type: 'text' as const, text: 'Half of the work' }, failure];
  const answer = { ...question, id: 'answer', role: 'assistant' as const, parts };
  await openChat({
    'chats.listMessages': () => ({
      messages: [
        { ...question, metadata },
        { ...answer, metadata: { taskStatus: 'failed' } },
      ],
      hasMoreBefore: false,
    }),
    'texts.getApiErrorOverrides': () => ({}),
  });
  await screen.findByText('The request timed out');
  expect(screen.queryAllByRole('button', { name: /Try again|Continue/ })).toEqual([]);
});

it('says before a folder is added to the conversation of a chat app who else can use it', async () => {
  const channel = { channelId: 'slack', isGroup: true, boundToChatId: null };
  const subChats = [{ id: 'sub', chatId: 'chat', mode: 'agent' as const, modelLevel: null }];
  const add = vi.fn<() => string[]>(() => ['/home/ann/Contracts']);
  const { user } = await openChat({
    'chats.get': () => ({ id: 'chat', name: 'Sales', subChats, deletedAt: null, channel }),
    'files.selectFilesAndFolders': () => ({ paths: [{ path: '/home/ann/Contracts' }] }),
    'chats.addDirectories': add,
  });
  await user.click(await screen.findByRole('button', { name: 'Attach files and more' }));
  await user.click(await screen.findByRole('menuitem', { name: 'Share folder with this chat' }));
  await screen.findByText(/^Everybody in this chat can now .* “Contracts”/);
  expect(add).toHaveBeenCalledOnce();
});

it('tells files of the same name apart in a sent message', async () => {
  const text = 'Merge @[file:local:a/plan.md] into @[file:local:b/plan.md]';
  const parts = [{ type: 'text' as const, text }];
  await openChat({
    'chats.listMessages': () => ({ messages: [{ ...question, parts }], hasMoreBefore: false }),
  });
  const { textContent } = await screen.findByRole('article', { name: 'You' });
  expect(textContent).toContain('Merge @plan.md into @b/plan.md');
});

it('shows the files that an answer names, and the rest when a part is damaged', async () => {
  const parts = [
    { type: 'text' as const, text: 'See `/desk/plans/a.md`, [b](/desk/b.md) and `/etc/hosts`.' },
    {
      type: 'tool-Read' as const,
      toolName: 'Read',
      toolCallId: 'c',
      state: 'output-available' as const,
      input: 1,
    },
    { type: 'error' as const, errorText: {} as string },
    { type: 'text' as const, text: 'That is all.' },
  ];
  const answer = { ...question, id: 'answer', role: 'assistant' as const, parts };
  vi.spyOn(console, 'error').mockReturnValue();
  const fileTab: PanelTabType = {
    kind: 'file',
    title: 'viewer.file',
    icon: File,
    component: ({ tab }) => tab.id,
  };
  onTestFinished(
    contributionRegistry.register({ id: 'workbench.contrib.test', panelTabs: [fileTab] }),
  );
  const { user } = await openChat({
    'chats.listMessages': () => ({ messages: [question, answer], hasMoreBefore: false }),
  });
  await user.click(await screen.findByRole('button', { name: 'plans/a.md' }));
  expect((await screen.findByRole('tabpanel', { name: 'a.md' })).textContent).toBe(
    '/desk/plans/a.md',
  );
  await user.click(screen.getByRole('button', { name: 'Hide the panel' }));
  screen.getByRole('button', { name: 'b' });
  screen.getByText('/etc/hosts');
  screen.getByText('This part could not be shown. Its content is safe.');
  screen.getByText('That is all.');
});

it('marks a file that no longer exists', async () => {
  const write = (name: string) => ({
    type: 'tool-Write' as const,
    toolName: 'Write',
    toolCallId: name,
    state: 'output-available' as const,
    input: { file_path: `/desk/${name}` },
    output: { filePath: `/desk/${name}` },
  });
  const parts = [write('old.md'), write('new.md')];
  const answer = { ...question, id: 'answer', role: 'assistant' as const, parts };
  await openChat({
    'chats.listMessages': () => ({ messages: [question, answer], hasMoreBefore: false }),
    'files.loadPreview': ({ path }: { path: string }) => {
      if (path.endsWith('old.md')) throw new CodedError('FILE_NOT_FOUND');
      return { state: 'ready', content: '', isComplete: true };
    },
  });
  const files = within(await screen.findByRole('list', { name: 'Files' }));
  const [oldest, newest] = files.getAllByRole('listitem');
  await within(oldest!).findByText('This file was moved or deleted.');
  expect(newest!.textContent).toContain('desk');
});

it('shows what the user wrote when refusing as a message, and nothing when they wrote nothing', async () => {
  const refused = (message: string) =>
    call('Bash', {
      ...failed('[interaction.user-rejected] No'),
      permission: { approved: false, message },
    });
  const parts = [
    { ...refused('Do not move anything!'), toolCallId: 'a' },
    { ...refused('User rejected the permission request.'), toolCallId: 'b' },
    { type: 'text' as const, text: 'I left it all in place.' },
  ];
  const answer = { ...question, id: 'answer', role: 'assistant' as const, parts };
  await openChat({
    'chats.listMessages': () => ({ messages: [question, answer], hasMoreBefore: false }),
  });
  await screen.findByText('I left it all in place.');
  const own = screen.getAllByRole('article', { name: 'You' }).map((article) => article.textContent);
  expect(own).toEqual([expect.stringContaining('Tidy up'), 'Do not move anything!']);
});

it('stops the turn with Esc, but not while the user writes a follow-up', async () => {
  const stop = vi.fn<() => boolean>(() => true);
  const { user } = await openChat({
    'agent.getSnapshot': () => running,
    'agent.stopByUser': stop,
  });
  await screen.findByText('On it.');
  const box = screen.getByRole('textbox', { name: 'Message' });
  await user.type(box, 'And then{Escape}');
  expect(stop).not.toHaveBeenCalled();
  await user.clear(box);
  await user.keyboard('{Escape}');
  expect(stop).toHaveBeenCalledOnce();
});

it('shows the plan of the running turn only above the message box, and afterwards in the answer', async () => {
  const todos = [{ content: 'Collect the figures', status: 'in_progress' }];
  const { tell } = await openChat({
    'agent.getSnapshot': () => ({ ...running, parts: [call('TodoWrite', { input: { todos } })] }),
  });
  await screen.findByRole('region', { name: 'Plan' });
  expect(screen.getAllByText('Collect the figures')).toHaveLength(1);
  tell('chat:stream-complete', { turnId: 'turn', taskStatus: 'completed' });
  expect(screen.queryByRole('region', { name: 'Plan' })).toBeNull();
  await screen.findByText('Collect the figures');
});

it('shows only the beginning of a plan with thousands of steps', async () => {
  const todos = Array.from({ length: 20_000 }, (_, step) => ({ content: `Step ${step}` }));
  const parts = [call('TodoWrite', { input: { todos } })];
  const answer = { ...question, id: 'answer', role: 'assistant' as const, parts };
  await openChat({
    'chats.listMessages': () => ({ messages: [question, answer], hasMoreBefore: false }),
  });
  await screen.findByText('+ 19800');
  expect(screen.getAllByText(/^Step/)).toHaveLength(200);
});

it('calls skills by their titles', async () => {
  const parts = [{ type: 'text' as const, text: '@[skill:nk-pages] Publish it' }];
  const answer = {
    ...question,
    id: 'answer',
    role: 'assistant' as const,
    parts: [call('Skill', { input: { skill: 'nk-pages' } })],
  };
  await openChat({
    'chats.listMessages': () => ({
      messages: [{ ...question, parts }, answer],
      hasMoreBefore: false,
    }),
    'skills.list': () => [{ name: 'nk-pages', nameEn: 'Web pages' }],
  });
  await screen.findByText('@Web pages');
  await screen.findByText('Web pages');
  expect(screen.queryByText(/nk-pages/)).toBeNull();
});

it('replaces the answer once on a double click', async () => {
  const replay = vi.fn<() => object>(() => ({}));
  const { user } = await openAnswer(call('Read', {}), { 'agent.replayTurn': replay });
  await user.dblClick(await screen.findByRole('button', { name: 'Try again' }));
  expect(replay).toHaveBeenCalledOnce();
});

it('opens a pasted text, both before it is sent and afterwards', async () => {
  const sent = { type: 'pasted-text-content' as const, text: 'Sent log' };
  const { user } = await openChat({
    'chats.listMessages': () => ({
      messages: [{ ...question, parts: [sent] }],
      hasMoreBefore: false,
    }),
  });
  const read = async (text: string): Promise<void> => {
    await user.click(await screen.findByRole('button', { name: 'Preview Pasted text' }));
    expect((await screen.findByRole('dialog')).textContent).toContain(text);
    await user.keyboard('{Escape}');
  };
  await read('Sent log');
  cleanup();
  await openChat({ 'chats.listMessages': () => ({ messages: [], hasMoreBefore: false }) });
  await user.click(await screen.findByRole('textbox', { name: 'Message' }));
  await user.paste('New log\n'.repeat(100));
  await read('New log');
  await user.click(screen.getByRole('button', { name: 'Remove Pasted text' }));
});

it('puts a first message that was stopped before it was sent back into the composer', async () => {
  const item = { id: 'first', version: 3, prompt: 'Tidy up', userMessageParts: question.parts };
  const acknowledge = vi.fn<(stopped: object) => boolean>(() => true);
  const { user } = await openChat({
    'chats.listMessages': () => ({ messages: [], hasMoreBefore: false, oldestSequence: null }),
    'chats.getStoppedFirstTurn': () =>
      acknowledge.mock.lastCall ? null : { item, isBlocked: false },
    'chats.acknowledgeStoppedFirstTurn': acknowledge,
  });
  const offer = await screen.findByRole('region', { name: 'Stopped before it was sent' });
  await user.click(within(offer).getByRole('button', { name: 'Edit' }));
  screen.getByDisplayValue('Tidy up');
  await waitFor(() => expect(offer.isConnected).toBe(false));
  expect(acknowledge.mock.lastCall?.[0]).toEqual({
    ...place,
    inputId: 'first',
    expectedVersion: 3,
  });
});

it('shows a search result again when the user chooses it again', async () => {
  const views = { chat: () => null };
  onTestFinished(contributionRegistry.register({ id: 'workbench.contrib.test', views }));
  onTestFinished(() => history.replaceState(null, '', '#'));
  const view = { type: 'chat', chatId: 'chat', messageId: 'question', match: 'Tidy' } as const;
  const find = vi.fn<() => object>(() => ({ ...question, sequence: 0 }));
  mainNavigation.navigate(view);
  await openChat({ 'chats.getMessage': find }, view);
  await waitFor(() => expect(find).toHaveBeenCalledOnce());
  act(() => void mainNavigation.navigate(view));
  await waitFor(() => expect(find).toHaveBeenCalledTimes(2));
});

it.for([
  ['chat', 'new-chat'],
  ['settings', 'settings'],
] as const)(
  'leaves the task of another identity for a new one, from "%s" to "%s"',
  async (move) => {
    const [shown, expected] = move;
    const views = { chat: () => null, settings: () => null, 'new-chat': () => null };
    onTestFinished(contributionRegistry.register({ id: 'workbench.contrib.test', views }));
    onTestFinished(() => history.replaceState(null, '', '#'));
    const view = { type: 'chat', chatId: 'chat' } as const;
    // The user may have opened the settings while the task was being read.
    mainNavigation.navigate(shown === 'chat' ? view : { type: shown });
    const { queryClient } = await openChat({
      'chats.get': () => {
        throw new CodedError('IDENTITY_OWNER_MISMATCH');
      },
    });
    await waitFor(() => expect(queryClient.isFetching()).toBe(0));
    await waitFor(() => expect(mainNavigation.getCurrent()).toEqual({ type: expected }));
  },
);

it('copies what the user sees of a protected secret', async () => {
  const write = (text: string) => ({ type: 'text' as const, text });
  const answer = {
    ...question,
    id: 'answer',
    role: 'assistant' as const,
    parts: [write(`The key is NKSECRET:key:${'a'.repeat(24)}`)],
    metadata: { taskStatus: 'completed' as const },
  };
  const { user } = await openChat({
    'chats.listMessages': () => ({ messages: [question, answer], hasMoreBefore: false }),
    'security.getMessageDisplay': () => [write('The key is 1234')],
  });
  const [, copy] = await screen.findAllByRole('button', { name: 'Copy' });
  await user.click(copy!);
  expect(await navigator.clipboard.readText()).toBe('The key is [Protected secret]');
  await user.click(screen.getByRole('button', { name: 'Show secrets' }));
  await screen.findByText('The key is 1234');
  await user.click(copy!);
  expect(await navigator.clipboard.readText()).toBe('The key is 1234');
});

it('says that the task is gone once another window has deleted it', async () => {
  const changes = new Emitter<SidebarChange>();
  const subChats = [{ id: 'sub', chatId: 'chat', mode: 'agent' as const, modelLevel: null }];
  let deletedAt: Date | null = null;
  await openChat({
    'chats.get': () => ({ id: 'chat', name: 'Desk', subChats, deletedAt, worktreePath: '/desk' }),
    'chats.listSidebar': async function* () {
      yield { tasks: [{ id: 'chat' }], layout: { revision: 1, projectOrderRevision: 0 } };
      yield* eventStream(changes.on);
    },
  });
  await screen.findByRole('textbox', { name: 'Message' });
  await waitFor(() => expect(changes.hasListeners).toBe(true));
  deletedAt = new Date();
  changes.emit({ removedTaskIds: ['chat'] });
  await waitFor(() => expect(screen.queryByRole('textbox', { name: 'Message' })).toBeNull());
});

it('says that a task cannot change to a model that only another engine runs', async () => {
  const { user } = await openChat({
    'agent.listModels': () => ({
      models: ['Standard', 'Other'].map((name) => ({ key: name, displayName: name })),
    }),
    'agent.switchModel': () => {
      const details = { kind: 'model_catalog', reason: 'codex does not speak anthropic' };
      throw new CodedError('model_route_harness_incompatible', { details });
    },
  });
  await user.click(await screen.findByRole('button', { name: /Standard/ }));
  await user.click(await screen.findByText('Other'));
  const text = await screen.findByText(/^This task cannot change to this model/);
  expect(text.isConnected).toBe(true);
});

it('does not try to mark an answer as read with every change', async () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  const mark = vi.fn<() => boolean>(() => {
    throw new CodedError('DISK_FULL');
  });
  const { tell } = await openAnswer(
    { type: 'text' as const, text: 'Done' },
    { 'desktopPresence.markContentRead': mark },
  );
  await waitFor(() => expect(warn).toHaveBeenCalled());
  tell('chat:queue-changed', { ...queue, queueVersion: 2 });
  expect(mark).toHaveBeenCalledOnce();
  fireEvent.focus(window);
  await waitFor(() => expect(mark).toHaveBeenCalledTimes(2));
});

it('counts an answer that ends behind the panel as read once the user sees it', async () => {
  // The panel covers the conversation where both do not fit.
  vi.stubGlobal('innerWidth', 500);
  const tabType = { kind: 'test', title: 'chat.openFile', icon: File, isListed: true } as const;
  const panelTabs = [{ ...tabType, component: () => null }];
  onTestFinished(contributionRegistry.register({ id: 'workbench.contrib.test', panelTabs }));
  const end = { turnId: 'turn', assistantMessageId: 'answer' };
  const mark = vi.fn<() => boolean>(() => true);
  const { user, tell } = await openChat({ 'desktopPresence.markContentRead': mark });
  await screen.findByRole('textbox', { name: 'Message' });
  await user.click(screen.getByRole('button', { name: /^Show the task/ }));
  tell('chat:stream-complete', end);
  expect(mark).not.toHaveBeenCalled();
  // Applications still work with the open conversation.
  expect(viewedConversation.getCurrent()).toBeDefined();
  expect(viewedConversation.isCovered).toBe(true);
  await user.click(screen.getByRole('button', { name: 'Conversation' }));
  tell('chat:stream-complete', end);
  await waitFor(() => expect(mark).toHaveBeenCalledOnce());
});

it.each([
  ['Copy', { event_type: 'chat_user_message_copied' }],
  ['Show more', { event_type: 'chat_user_message_expansion_toggled', enabled: true }],
])('reports that the user clicks "%s" at a message', async (name, event) => {
  vi.spyOn(HTMLElement.prototype, 'scrollHeight', 'get').mockReturnValue(900);
  const tracked: unknown[] = [];
  const { user } = await openChat({
    'app.trackPageEvent': (tracking) => void tracked.push(tracking),
  });
  await user.click(await screen.findByRole('button', { name }));
  await waitFor(() => expect(tracked).toEqual([event]));
});
