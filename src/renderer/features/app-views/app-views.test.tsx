import { screen, waitFor } from '@testing-library/react';
import { Suspense } from 'react';
import { expect, onTestFinished, test } from 'vitest';
import { contributionRegistry } from '#renderer/platform/workbench/contributions.ts';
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
import { appViewsContribution } from './contribution.ts';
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
  const state = { app, failure: 'The App is unavailable' };
  const requests = new Emitter<object>();
  const openings: AppViewOpening[] = [];
  const answers: AppViewDisplayAnswer[] = [];
  const procedures = {
    'nkapp.getInstalledDeskComponents': () => ({ status: 'ready', entries: [state.app] }),
    'apps.listInstalled': () => ({ status: 'ready', items: [] }),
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
  const { user } = await renderScreen(
    <Suspense>
      <ViewTabsCompanion chat={chat} subChatId="sub" />
      <Panel chat={chat} subChatId="sub" canMaximize />
    </Suspense>,
    procedures as object as TestProcedures,
  );
  const request = (kind: string, subChatId: string): void =>
    requests.emit({
      kind,
      requestId: `${kind} ${subChatId}`,
      serverName: 'nkapp.follow-ups',
      subChatId,
      projection: { appId: app.appId, entry: view, intent: { viewId: 'main', key: 'ann' } },
    });
  return { user, openings, answers, request, state };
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
