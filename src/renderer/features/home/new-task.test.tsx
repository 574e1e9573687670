import { act, cleanup, screen, waitFor } from '@testing-library/react';
import { createStore, Provider } from 'jotai';
import { expect, it, onTestFinished, vi } from 'vitest';
import * as z from 'zod';
import { readPrivate } from '#renderer/platform/storage/private-storage.ts';
import { contributionRegistry } from '#renderer/platform/workbench/contributions.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import { renderScreen } from '#renderer/test/render-page.tsx';
import { Emitter } from '#shared/async/emitter.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import type { SidebarChange } from '#shared/sidebar/sidebar-records.ts';
import { firstMessageAtom } from './first-message.ts';
import { NewTaskView } from './new-task-view.tsx';

it('makes one task of a message that is sent again after a reload, in the folder that it is about', async () => {
  localStorage.clear();
  let lastDraft = 0;
  const begin = vi.fn<(input: object) => Promise<never>>(() => new Promise(() => {}));
  const page = (
    <Provider>
      <NewTaskView view={{ type: 'new-chat' }} />
    </Provider>
  );
  const open = () =>
    renderScreen(page, {
      'localProjects.list': () => ({ items: [] }),
      'agent.listModels': () => ({ models: [{ key: 'standard', displayName: 'Standard' }] }),
      'files.selectFilesAndFolders': () => ({ paths: [{ path: '/home/ann/Bills' }] }),
      'chats.getOrCreateSessionDraft': () => {
        lastDraft += 1;
        return { chatId: `chat${lastDraft}`, subChatId: `sub${lastDraft}` };
      },
      'chats.submitSessionDraftFirstTurn': begin,
    });
  const first = await open();
  await first.user.click(await screen.findByRole('button', { name: 'Tidy up a folder' }));
  await screen.findByRole('button', { name: /Bills/ });
  await first.user.keyboard('{Enter}');
  await waitFor(() => expect(begin).toHaveBeenCalledOnce());
  cleanup();

  const second = await open();
  const box = screen.getByRole<HTMLTextAreaElement>('textbox', { name: 'Message' });
  expect(box.value).toMatch(/^Look through this folder/);
  await second.user.type(box, '{Enter}');
  await waitFor(() => expect(begin).toHaveBeenCalledTimes(2));
  expect(begin.mock.calls[1]?.[0]).toEqual(begin.mock.calls[0]?.[0]);
  expect(begin.mock.calls[1]?.[0]).toMatchObject({ cwd: '/home/ann/Bills' });
});

it('begins in a project of which the page has not heard yet', async () => {
  localStorage.clear();
  const begin = vi.fn<(input: object) => Promise<never>>(() => new Promise(() => {}));
  const lists = [[], [{ id: 'p', name: 'Harvest', rootPaths: ['/home/ann/Harvest'] }]];
  const { user } = await renderScreen(
    <Provider>
      <NewTaskView view={{ type: 'new-chat', localProjectId: 'p' }} />
    </Provider>,
    {
      'localProjects.list': () => ({ items: lists.shift() ?? [] }),
      'chats.getOrCreateSessionDraft': () => ({ chatId: 'chat', subChatId: 'sub' }),
      'chats.submitSessionDraftFirstTurn': begin,
    },
  );
  await waitFor(() => expect(lists).toHaveLength(1));
  await user.type(screen.getByRole('textbox', { name: 'Message' }), 'Report{Enter}');
  await waitFor(() => expect(begin).toHaveBeenCalledOnce());
  expect(begin.mock.lastCall?.[0]).toMatchObject({ cwd: '/home/ann/Harvest', localProjectId: 'p' });
});

it('shows what has become of the project meanwhile', async () => {
  localStorage.clear();
  const changes = new Emitter<SidebarChange>();
  let name = 'Harvest';
  await renderScreen(
    <Provider>
      <NewTaskView view={{ type: 'new-chat', localProjectId: 'p' }} />
    </Provider>,
    {
      'localProjects.list': () => ({ items: [{ id: 'p', name, rootPaths: [] }] }),
      'chats.listSidebar': async function* () {
        yield { layout: { revision: 1, projectOrderRevision: 0 } };
        yield* eventStream(changes.on);
      },
    },
  );
  await screen.findByRole('button', { name: /Harvest/ });
  await waitFor(() => expect(changes.hasListeners).toBe(true));
  name = 'Vineyard';
  changes.emit({ projects: [] });
  await screen.findByRole('button', { name: /Vineyard/ });
});

it('offers to add a model only if the organisation allows that', async () => {
  localStorage.clear();
  const practice = { key: 'standard', displayName: 'Practice', modelProvider: 'practice' };
  let allowCustomModels = true;
  const open = () =>
    renderScreen(
      <Provider>
        <NewTaskView view={{ type: 'new-chat' }} />
      </Provider>,
      {
        'agent.listModels': () => ({ models: [practice] }),
        'settings.getFeatureFlags': () => ({ allowCustomModels }),
      },
    );
  const offer = { name: 'Connect a model for real work' };
  await open();
  await screen.findByRole('button', offer);
  cleanup();
  allowCustomModels = false;
  await open();
  await screen.findByRole('button', { name: 'See what the practice model can do' });
  await waitFor(() => expect(screen.queryByRole('button', offer)).toBeNull());
});

it('begins the next task with its own text, mode and model, even if the first is still being created', async () => {
  const views = { chat: () => null, 'new-chat': () => null };
  onTestFinished(contributionRegistry.register({ id: 'workbench.contrib.test', views }));
  onTestFinished(() => history.replaceState(null, '', '#'));
  const finishes: (() => void)[] = [];
  const begin = vi.fn<(input: object) => Promise<object>>(
    () => new Promise((resolve) => finishes.push(() => resolve({}))),
  );
  const models = ['standard', 'private'].map((key) => ({ key, displayName: key }));
  const open = () =>
    renderScreen(
      <Provider>
        <NewTaskView view={{ type: 'new-chat' }} />
      </Provider>,
      {
        'agent.listModels': () => ({ models }),
        'localProjects.list': () => ({ items: [] }),
        'files.selectFilesAndFolders': () => ({ paths: [{ path: '/home/ann/Bills' }] }),
        'chats.getOrCreateSessionDraft': () => ({ chatId: 'chat', subChatId: 'sub' }),
        'chats.submitSessionDraftFirstTurn': begin,
        'chats.get': () => ({ id: 'chat', subChats: [] }),
      },
    );
  const { user } = await open();
  const choose = async (menu: RegExp, entry: RegExp): Promise<void> => {
    await user.click(await screen.findByRole('button', { name: menu }));
    await user.click(await screen.findByRole('menuitemcheckbox', { name: entry }));
  };
  await choose(/^Model/, /private/);
  await user.click(screen.getByRole('button', { name: 'Attach files and more' }));
  screen.getByRole('menuitem', { name: 'Mode' }).focus();
  await user.keyboard('{ArrowRight}{ArrowDown}{Enter}');
  await screen.findByRole('button', { name: 'Mode: Plan' });
  await user.click(screen.getByRole('button', { name: /^Task folder/ }));
  await user.click(await screen.findByRole('menuitem', { name: /^Choose/ }));
  await screen.findByRole('button', { name: /Bills/ });
  // A look at another page takes nothing away.
  cleanup();
  await open();
  await screen.findByRole('button', { name: /Bills/ });
  const box = screen.getByRole<HTMLTextAreaElement>('textbox', { name: 'Message' });
  await screen.findByRole('button', { name: /^Model.*private/ });
  await user.type(box, 'Plan the party{Enter}');
  await waitFor(() => expect(begin).toHaveBeenCalledOnce());
  const chosen = { cwd: '/home/ann/Bills', modelLevel: 'private', mode: 'plan' };
  expect(begin.mock.lastCall?.[0]).toMatchObject(chosen);

  act(() => {
    mainNavigation.navigate({ type: 'chat', chatId: 'other' });
    mainNavigation.navigate({ type: 'new-chat' });
  });
  await user.type(box, 'Write to Bob');
  finishes[0]?.();
  await waitFor(() =>
    expect(readPrivate('draft:new', z.unknown())).toMatchObject({ outgoing: [] }),
  );
  await user.type(box, '{Enter}');
  await waitFor(() => expect(begin).toHaveBeenCalledTimes(2));
  expect(begin.mock.lastCall?.[0]).toMatchObject({
    prompt: 'Write to Bob',
    cwd: '',
    mode: 'agent',
  });
  expect(begin.mock.lastCall?.[0]).not.toHaveProperty('modelLevel', 'private');
  expect(readPrivate('draft:chat/sub', z.unknown())).toBeUndefined();
});

it('makes two tasks of what is written before and after "New task", however quickly', async () => {
  localStorage.clear();
  const views = { chat: () => null, 'new-chat': () => null };
  onTestFinished(contributionRegistry.register({ id: 'workbench.contrib.test', views }));
  onTestFinished(() => history.replaceState(null, '', '#'));
  const finishes: (() => void)[] = [];
  const begin = vi.fn<(input: object) => Promise<object>>(
    () => new Promise((resolve) => finishes.push(() => resolve({}))),
  );
  let lastDraft = 0;
  const { user } = await renderScreen(
    <Provider>
      <NewTaskView view={{ type: 'new-chat' }} />
    </Provider>,
    {
      'agent.listModels': () => ({
        models: ['standard', 'private'].map((key) => ({ key, displayName: key })),
      }),
      'localProjects.list': () => ({ items: [] }),
      'chats.getOrCreateSessionDraft': () => {
        lastDraft += 1;
        return { chatId: `chat${lastDraft}`, subChatId: `sub${lastDraft}` };
      },
      'chats.submitSessionDraftFirstTurn': begin,
      'chats.get': () => ({ id: 'chat', subChats: [] }),
    },
  );
  const box = screen.getByRole('textbox', { name: 'Message' });
  await user.click(await screen.findByRole('button', { name: /^Model/ }));
  await user.click(await screen.findByRole('menuitemcheckbox', { name: /private/ }));
  await user.type(box, 'Check the salaries{Enter}');
  await waitFor(() => expect(begin).toHaveBeenCalledOnce());
  act(() => void mainNavigation.navigate({ type: 'new-chat' }));
  await user.type(box, 'Plan the party{Enter}');
  finishes[0]?.();
  await waitFor(() => expect(begin).toHaveBeenCalledTimes(2));
  const [first, second] = begin.mock.calls.map(([input]) => input);
  expect(first).toMatchObject({ prompt: 'Check the salaries', modelLevel: 'private' });
  expect(second).toMatchObject({ prompt: 'Plan the party', chatId: 'chat2' });
  expect(second).not.toHaveProperty('modelLevel', 'private');
  expect(readPrivate('draft:chat1/sub1', z.unknown())).toBeUndefined();
});

it('leaves the user where they have gone while the task was being created', async () => {
  localStorage.clear();
  const views = { chat: () => null };
  onTestFinished(contributionRegistry.register({ id: 'workbench.contrib.test', views }));
  onTestFinished(() => history.replaceState(null, '', '#'));
  let finish = (): void => {};
  const begin = vi.fn<() => Promise<object>>(
    () => new Promise((resolve) => (finish = () => resolve({}))),
  );
  const { user } = await renderScreen(
    <Provider>
      <NewTaskView view={{ type: 'new-chat' }} />
    </Provider>,
    {
      'localProjects.list': () => ({ items: [] }),
      'chats.getOrCreateSessionDraft': () => ({ chatId: 'chat', subChatId: 'sub' }),
      'chats.submitSessionDraftFirstTurn': begin,
      'chats.get': () => ({ id: 'chat', subChats: [] }),
    },
  );
  const box = screen.getByRole<HTMLTextAreaElement>('textbox', { name: 'Message' });
  await user.type(box, 'Report{Enter}');
  await waitFor(() => expect(begin).toHaveBeenCalledOnce());
  mainNavigation.navigate({ type: 'chat', chatId: 'other' });
  finish();
  // The message leaves the draft once the task has been opened.
  await waitFor(() => expect(readPrivate('draft:new', z.unknown())).toBeUndefined());
  expect(mainNavigation.getCurrent()).toEqual({ type: 'chat', chatId: 'other' });
});

it('offers the suggestions of the active mode in place of the standard ones', async () => {
  localStorage.clear();
  const { user } = await renderScreen(
    <Provider>
      <NewTaskView view={{ type: 'new-chat' }} />
    </Provider>,
    {
      'agent.listModels': () => ({ models: [{ key: 'standard', displayName: 'Standard' }] }),
      'industryEditions.listHomePrompts': () => [{ title: 'Margin', prompt: 'Work out my margin' }],
    },
  );
  await user.click(await screen.findByRole('button', { name: 'Margin' }));
  expect(screen.getByRole<HTMLTextAreaElement>('textbox', { name: 'Message' }).value).toBe(
    'Work out my margin',
  );
  expect(screen.queryByText('Tidy up a folder')).toBeNull();
});

it('offers research with sources only where the agent can search the web', async () => {
  localStorage.clear();
  let search: object | null = null;
  let isReachable = true;
  const { user } = await renderScreen(
    <Provider>
      <NewTaskView view={{ type: 'new-chat' }} />
    </Provider>,
    {
      'agent.listModels': () => ({ models: [{ key: 'standard', displayName: 'Standard' }] }),
      'agentTools.getServices': () => {
        if (!isReachable) throw new Error('fetch failed');
        return { search };
      },
    },
  );
  const box = screen.getByRole<HTMLTextAreaElement>('textbox', { name: 'Message' });
  const research = await screen.findByRole('button', { name: 'Research a topic' });
  await user.click(research);
  await screen.findByRole('button', { name: 'Set up web search' });
  await user.click(screen.getByRole('button', { name: 'Cancel' }));
  expect(box.value).toBe('');
  search = { provider: 'searxng' };
  await user.click(research);
  await waitFor(() => expect(box.value).toMatch(/with sources/));

  await user.clear(box);
  isReachable = false;
  await user.click(research);
  await waitFor(() => expect(box.value).toMatch(/with sources/));
});

it('starts a task with a question from elsewhere, and leaves the draft alone', async () => {
  localStorage.clear();
  const begin = vi.fn<(input: object) => never>(() => {
    throw new Error('offline');
  });
  const store = createStore();
  const { user } = await renderScreen(
    <Provider store={store}>
      <NewTaskView view={{ type: 'new-chat' }} />
    </Provider>,
    {
      'localProjects.list': () => ({ items: [] }),
      'chats.getOrCreateSessionDraft': () => ({ chatId: 'chat', subChatId: 'sub' }),
      'chats.submitSessionDraftFirstTurn': begin,
    },
  );
  const box = screen.getByRole<HTMLTextAreaElement>('textbox', { name: 'Message' });
  await user.type(box, 'Half a letter');
  const question = '@[knowledge-base:n1:Staff] How much leave?';
  act(() => store.set(firstMessageAtom, question));
  await waitFor(() => expect(begin).toHaveBeenCalledOnce());
  expect(begin.mock.lastCall?.[0]).toMatchObject({ cwd: '', mode: 'agent' });
  expect(JSON.stringify(begin.mock.lastCall?.[0])).not.toContain('Half a letter');
  // The message could not be sent, so it is not lost either.
  await waitFor(() => expect(box.value).toMatch(/How much leave\?\s+Half a letter$/));
});
