import { screen, waitFor } from '@testing-library/react';
import { lazy, Suspense, useEffect } from 'react';
import { getDefaultStore, useSetAtom } from 'jotai';
import { expect, onTestFinished, test, vi } from 'vitest';
import { latestTaskAtom, useOpenApp } from '#renderer/platform/app-views/window-launch.ts';
import { draftInTask } from '#renderer/platform/composer/draft.ts';
import { ViewDrafts } from '#renderer/platform/composer/view-references.ts';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import { contributionRegistry } from '#renderer/platform/workbench/contributions.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import { useMainView } from '#renderer/platform/workbench/navigation.ts';
import { toFileToolTab } from '#renderer/platform/workbench/panel/file-tool-tabs.ts';
import { Panel } from '#renderer/platform/workbench/panel/panel.tsx';
import type { TestProcedures } from '#renderer/test/main-process.ts';
import { renderScreen } from '#renderer/test/render-page.tsx';
import type {
  AppViewDisplayAnswer,
  AppViewOpening,
  InstalledAppEntry,
  InstalledAppView,
} from '#shared/apps/views.ts';
import type { ChatRecord } from '#shared/chats/chat-records.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import { CodedError } from '#shared/errors.ts';
import { appViewsContribution } from './contribution.ts';
import AppPage from './app-page.tsx';
import FileToolTab from './file-tool-tab.tsx';
import ViewTabsCompanion from './view-tabs-companion.ts';

const view: InstalledAppView = {
  viewId: 'main',
  title: 'Follow-ups',
  mainSession: 'none',
  runtimeRevision: '1',
};
const app: InstalledAppEntry = {
  appId: 'follow-ups',
  installationId: '1',
  installationRevision: '1',
  name: 'follow-ups',
  version: '1.0.0',
  enabled: true,
  available: true,
  sidebarViewIds: [],
  views: [view],
};
const hidden = { ...app, appId: 'hidden', views: [{ ...view, title: 'Hidden' }] };

async function renderTask() {
  onTestFinished(contributionRegistry.register(appViewsContribution));
  const state = { app, failure: 'The App is unavailable', installed: [] as object[] };
  const requests = new Emitter<object>();
  const openings: AppViewOpening[] = [];
  const answers: AppViewDisplayAnswer[] = [];
  const procedures = {
    'nkapp.getInstalledDeskComponents': () => ({ status: 'ready', entries: [state.app] }),
    'apps.listInstalled': () => ({ status: 'ready', items: state.installed }),
    *'nkapp.installedDeskComponents'() {
      yield { status: 'ready', entries: [app, { ...hidden, enabled: false }] };
    },
    'nkapp.windowRequests': (_input: never, { signal }: { signal?: AbortSignal }) =>
      eventStream(requests.on, signal),
    'nkapp.admitWindowRequest': () => ({ admitted: true }),
    'nkapp.answerWindowRequest': ({ answer }: { answer: AppViewDisplayAnswer }) =>
      void answers.push(answer),
    'nkapp.openView'(opening: AppViewOpening) {
      openings.push(opening);
      throw new Error(state.failure);
    },
  };
  const chat = { id: 'chat' } as ChatRecord;
  const { user, session } = await renderScreen(
    <Suspense>
      <ViewTabsCompanion chat={chat} subChatId="sub" />
      <Panel chat={chat} subChatId="sub" canMaximize />
    </Suspense>,
    procedures as object as TestProcedures,
  );
  const request = (kind: string, subChatId: string, input?: unknown): void =>
    requests.emit({
      kind,
      requestId: `${kind} ${subChatId}`,
      serverName: 'nkapp.follow-ups',
      subChatId,
      payload: { text: 'Ask Ann' },
      projection: { appId: app.appId, entry: view, intent: { viewId: 'main', key: 'ann', input } },
    });
  const readDraft = () =>
    new ViewDrafts(getDefaultStore(), session.scope.identityKey).read(draftInTask('chat', 'sub'));
  return { user, openings, answers, request, state, readDraft };
}

test('offers the views of enabled applications, and says when one cannot be shown', async () => {
  const { user, openings, state } = await renderTask();
  await user.click(screen.getByRole('button', { name: 'New tab' }));
  const item = await screen.findByRole('menuitem', { name: 'Follow-ups' });
  expect(screen.queryByRole('menuitem', { name: 'Hidden' })).toBeNull();
  await user.click(item);
  expect((await screen.findByRole('alert')).textContent).toContain('This app can’t be opened');
  state.failure = 'authorization_incomplete';
  await user.click(await screen.findByRole('button', { name: 'Try again' }));
  await screen.findByText('This app may not use your account');
  expect(openings).toHaveLength(2);
  await commandRegistry.execute(RENDERER_COMMANDS.VIEW_RELOAD);
  await waitFor(() => expect(openings).toHaveLength(3));
  expect(openings[0]).toMatchObject({
    appId: 'follow-ups',
    viewId: 'main',
    conversation: { chatId: 'chat', subChatId: 'sub' },
  });
  await user.click(screen.getByRole('tab', { name: 'Follow-ups' }));
  await user.keyboard('{Delete}');
  await waitFor(() => expect(screen.queryByRole('tab')).toBeNull());
  expect(document.querySelector('iframe')).toBeNull();
});

test('a view says that its application is switched off, and comes back with it', async () => {
  const { user, openings, state } = await renderTask();
  state.app = { ...app, enabled: false };
  await user.click(screen.getByRole('button', { name: 'New tab' }));
  await user.click(await screen.findByRole('menuitem', { name: 'Follow-ups' }));
  await screen.findByText('This app is switched off');
  const before = openings.length;
  // It has been switched on, and starts.
  state.app = { ...app, available: false };
  state.installed = [{ appId: app.appId, revision: '1', launch: { status: 'pending' } }];
  window.dispatchEvent(new Event('visibilitychange'));
  await screen.findByText('Getting the app ready');
  expect(screen.queryByRole('alert')).toBeNull();
  state.app = app;
  window.dispatchEvent(new Event('visibilitychange'));
  await waitFor(() => expect(openings).toHaveLength(before + 1));
  await user.click(screen.getByRole('tab', { name: 'Follow-ups' }));
  await user.keyboard('{Delete}');
  await waitFor(() => expect(screen.queryByRole('tab')).toBeNull());
});

test('an application opens and closes its view beside the conversation that it serves', async () => {
  const { answers, request } = await renderTask();
  request('open', 'sub');
  await screen.findByRole('tab', { name: 'Follow-ups' });
  await waitFor(() => expect(answers).toHaveLength(1));
  expect(answers[0]).toMatchObject({
    ok: true,
    value: { layoutId: 'panel:chat:follow-ups/main/ann' },
  });
  request('open', 'elsewhere');
  await waitFor(() => expect(answers[1]).toMatchObject({ ok: false }));
  request('close', 'sub');
  await waitFor(() => expect(answers[2]?.value).toEqual({ closeOutcome: 'closed', changed: true }));
  await waitFor(() => expect(screen.queryByRole('tab')).toBeNull());
});

test('an application opens its view again with another input', async () => {
  const { openings, answers, request } = await renderTask();
  for (const [index, input] of [
    { person: 'Ann' },
    { person: 'Ben' },
    { person: 'Ben' },
  ].entries()) {
    request('open', 'sub', input);
    await waitFor(() => expect(answers).toHaveLength(index + 1));
    await screen.findByRole('alert');
  }
  expect(openings.map(({ input }) => input)).toEqual([{ person: 'Ann' }, { person: 'Ben' }]);
  expect(screen.getAllByRole('tab')).toHaveLength(1);
});

test('an application writes into the message box of the open conversation, and of no other', async () => {
  const { answers, request, readDraft } = await renderTask();
  request('input-box', 'elsewhere');
  await waitFor(() => expect(answers[0]).toMatchObject({ ok: false }));
  expect(readDraft().text).toBe('');
  request('input-box', 'sub');
  await waitFor(() => expect(answers[1]).toMatchObject({ ok: true }));
  expect(readDraft().text).toBe('Ask Ann');
  // The next key could send what the user has not read.
  const box = document.body.appendChild(document.createElement('textarea'));
  onTestFinished(() => box.remove());
  box.value = 'Tell him';
  box.focus();
  request('input-box', 'sub');
  await waitFor(() => expect(answers[2]).toMatchObject({ ok: false }));
  expect(readDraft().text).toBe('Ask Ann');
});

test.each([
  ['on a page of its own if it asks for that', 'gui', 'task', 'nkapp'],
  ['beside the task that the user was in', 'desk', 'task', 'chat'],
  ['on a page of its own if there is no task', 'desk', undefined, 'nkapp'],
  ['on a page of its own after a switch to another account', 'desk', 'foreign', 'nkapp'],
] as const)('an application opens %s', async (_where, mode, task, type) => {
  onTestFinished(contributionRegistry.register(appViewsContribution));
  onTestFinished(
    contributionRegistry.register({
      id: 'workbench.contrib.tasks',
      views: { chat: lazy(async () => ({ default: () => null })) },
    }),
  );
  const OpenButton = () => {
    const open = useOpenApp();
    const setTask = useSetAtom(latestTaskAtom);
    useEffect(() => setTask(task), [setTask]);
    return <button onClick={() => void open({ appId: app.appId })}>Open</button>;
  };
  mainNavigation.navigate({ type: 'new-chat' });
  const { user } = await renderScreen(<OpenButton />, {
    'apps.open': () => mode,
    'chats.get'({ id }) {
      if (id === 'foreign') throw new CodedError('IDENTITY_OWNER_MISMATCH');
      return { id, deletedAt: null };
    },
  });
  await user.click(screen.getByRole('button'));
  await waitFor(() => expect(mainNavigation.getCurrent()).toMatchObject({ type }));
});

test('an application has a page of its own, beside a conversation with its agent', async () => {
  onTestFinished(contributionRegistry.register(appViewsContribution));
  const openings: AppViewOpening[] = [];
  const change = vi.fn<(request: object) => void>();
  const subChat = { id: 'sub', mode: 'agent', modelLevel: null };
  const procedures = {
    *'nkapp.installedDeskComponents'() {
      yield { status: 'ready', entries: [{ ...app, sidebarViewIds: ['main'] }] };
    },
    'nkapp.getInstalledDeskComponents': () => ({ status: 'ready', entries: [app] }),
    'apps.listInstalled': () => ({ status: 'ready', items: [] }),
    'nkapp.openView'(opening: AppViewOpening) {
      openings.push(opening);
      throw new Error('Not in this test');
    },
    'nkapp.getHome': () => ({
      suggestions: [{ title: 'What is late?', text: 'What is overdue?' }],
    }),
    'chats.startAgentTask': () => ({ chatId: 'draft' }),
    'chats.get': ({ id }: { id: string }) => ({ id, appId: app.appId, subChats: [subChat] }),
    'chats.listMessages': () => ({ messages: [], hasMoreBefore: false, oldestSequence: null }),
    *'chats.agentTasks'() {
      const task = { id: 'draft', name: null, state: 'waiting', isUnread: false };
      yield [{ appId: app.appId, name: app.name, tasks: [task] }];
    },
    'agent.getSnapshot': () => null,
    'agent.getPendingInteractions': () => [],
    'agent.getQueueState': () => ({ items: [], paused: false }),
    *'apps.agentInputs'() {
      const item = { inputId: 'i', revision: 1, text: 'Remind Ben', deliveryState: 'queued' };
      const items = [{ ...item, allowedActions: ['edit', 'remove', 'steer'] }];
      yield { bindingId: 'b', revision: 3, paused: false, items };
    },
    'apps.changeAgentInputs': change,
  };
  mainNavigation.navigate({ type: 'nkapp', appId: app.appId });
  const Page = () => {
    const view = useMainView(mainNavigation);
    return view.type === 'nkapp' ? <AppPage view={view} /> : null;
  };
  const { user } = await renderScreen(<Page />, procedures as object as TestProcedures);
  await user.click(await screen.findByRole('button', { name: 'What is late?' }));
  const box = screen.getByRole('textbox', { name: 'Message' });
  expect((box as HTMLTextAreaElement).value).toBe('What is overdue?');
  await waitFor(() => expect(openings).toHaveLength(1));
  expect(openings[0]).toMatchObject({
    layoutId: 'page:follow-ups/main',
    conversation: { chatId: 'draft', subChatId: 'sub' },
  });
  await screen.findByText('Remind Ben');
  await user.click(screen.getByRole('button', { name: 'Remove' }));
  await waitFor(() => expect(change).toHaveBeenCalledTimes(1));
  expect(change.mock.calls[0]![0]).toEqual({
    bindingId: 'b',
    change: { action: 'remove', inputId: 'i', expectedRevision: 1 },
  });
  await user.click(screen.getByRole('button', { name: 'Edit' }));
  await user.type(screen.getByDisplayValue('Remind Ben'), ' today');
  await user.click(screen.getByRole('button', { name: 'Hide the conversation' }));
  expect(screen.queryByRole('textbox', { name: 'Message' })).toBeNull();
  // The agent has asked the user something.
  await user.click(screen.getByRole('button', { name: 'Show' }));
  screen.getByRole('textbox', { name: 'Message' });
  await screen.findByDisplayValue('Remind Ben today');
});

test('a tab says why a tool does not open its file, and tries again', async () => {
  const file = { subChatId: 'sub', path: '/work/rooms.csv' };
  const tab = toFileToolTab('app-tool:tables:count', file);
  const requests: object[] = [];
  const chat = { id: 'task', hasPrivateWorkspace: false };
  const { user } = await renderScreen(
    <FileToolTab chat={chat} subChatId="another" tab={tab} isActive />,
    {
      'appFiles.openWithTool'(request) {
        requests.push(request);
        throw new Error(requests.length === 1 ? 'FILE_TOO_LARGE' : 'FILE_NOT_FOUND');
      },
    },
  );
  await screen.findByText(/too large for this app/);
  await user.click(screen.getByRole('button', { name: 'Try again' }));
  await waitFor(() => expect(screen.queryByText(/too large/)).toBeNull());
  await waitFor(() => expect(requests).toHaveLength(2));
  expect(requests[1]).toEqual({ viewerId: 'app-tool:tables:count', file });
});
