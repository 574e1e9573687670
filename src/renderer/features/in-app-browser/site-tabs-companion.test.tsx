import { screen, waitFor } from '@testing-library/react';
import { getDefaultStore } from 'jotai';
import { expect, test, vi } from 'vitest';
import { launchedSiteAtom } from '#renderer/platform/app-views/window-launch.ts';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import {
  keyOfTab,
  usePanelLayout,
  useTaskPanel,
} from '#renderer/platform/workbench/panel/panel-state.ts';
import type { PanelChat } from '#renderer/platform/workbench/panel/panel-types.ts';
import { renderScreen } from '#renderer/test/render-page.tsx';
import { Emitter } from '#shared/async/emitter.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import {
  IN_APP_BROWSER_OPEN,
  type InAppBrowserEvent,
  type InAppBrowserSessionSnapshot,
} from '#shared/in-app-browser/records.ts';
import type { InAppBrowserSessionRef } from '#shared/in-app-browser/session-ref.ts';
import SiteTabsCompanion from './site-tabs-companion.ts';

// The store of the tabs outlives a test file, so no other one may use this task.
const chat: PanelChat = { id: 'task-with-sites', hasPrivateWorkspace: false };
const cloudScope = { runtimeId: 'r', generation: 1 };
const cloudSource = { kind: 'cloud' as const, scope: cloudScope, taskId: 'chat' };

const command = {
  command: IN_APP_BROWSER_OPEN,
  source: 'test',
  identityScope: undefined,
} as const;

function snapshotOf(revision: number, ...tabIds: string[]): InAppBrowserSessionSnapshot {
  const tabs = tabIds.map((tabId) => ({ tabId, title: tabId, url: '', faviconUrl: null }));
  const state = { activeTabId: tabIds.at(-1) ?? null, identityGeneration: 1, revision };
  return { subChatId: 'chat', tabs, ...state } as unknown as InAppBrowserSessionSnapshot;
}

function PanelTabs() {
  const panel = useTaskPanel(chat.id);
  const { tabs, activeKey } = usePanelLayout(chat.id);
  return tabs.map((tab) => (
    <button
      key={tab.id}
      type="button"
      aria-current={keyOfTab(tab) === activeKey}
      onClick={() => panel.close(tab)}
    >
      {tab.title}
    </button>
  ));
}

async function renderTask(opens = true, shown = chat) {
  const events = new Emitter<InAppBrowserEvent>();
  const closed: string[] = [];
  const completed: boolean[] = [];
  const page = await renderScreen(
    <>
      <SiteTabsCompanion chat={shown} subChatId="chat" />
      <PanelTabs />
    </>,
    {
      'inAppBrowser.query': () => ({ ok: true, snapshot: snapshotOf(1) }),
      'inAppBrowser.events': () => eventStream(events.on),
      'inAppBrowser.completeHostCommand': ({ isCompleted }) => completed.push(isCompleted),
      'inAppBrowser.open': () =>
        opens
          ? { ok: true, snapshot: snapshotOf(3, 'news'), tabId: 'news', reused: false }
          : { ok: false, code: 'internal_error', message: 'No window' },
      'inAppBrowser.close'({ tabId }) {
        closed.push(tabId);
        return { ok: true, snapshot: snapshotOf(4) };
      },
    },
  );
  await waitFor(() => expect(commandRegistry.has(RENDERER_COMMANDS.SITE_OPEN)).toBe(true));
  const open = () => commandRegistry.execute(RENDERER_COMMANDS.SITE_OPEN, 'https://a.example/');
  return { ...page, open, closed, completed, emit: events.emit.bind(events) };
}

test('a link gets a tab, which closes its page', async () => {
  const { open, emit, closed, completed, user } = await renderTask();
  await open();
  const tab = await screen.findByRole('button', { name: 'news' });
  // It was on its way before the tab was opened.
  emit({ type: 'session-snapshot', snapshot: snapshotOf(2) });
  emit({ type: 'host-command', id: '1', ...command, args: [{ subChatId: 'chat' }] });
  await waitFor(() => expect(completed).toEqual([true]));
  await user.click(tab);
  await waitFor(() => expect(closed).toEqual(['news']));
  expect(screen.queryByRole('button')).toBeNull();
});

test('a page that opens by itself appears beside a task in the background', async () => {
  const { emit, completed } = await renderTask(true, { ...chat, isBackground: true, cloudScope });
  const show = (of: InAppBrowserSessionRef, revision: number, tabId: string): void => {
    const { subChatId: _local, ...snapshot } = { subChatId: '', ...snapshotOf(revision, tabId) };
    emit({ type: 'session-snapshot', snapshot: { ...snapshot, ...of } });
    emit({ type: 'host-command', id: tabId, ...command, args: [of] });
  };
  show({ subChatId: 'chat' }, 2, 'of a conversation');
  await waitFor(() => expect(completed).toEqual([false]));
  show({ cloudSource }, 2, 'created');
  await screen.findByRole('button', { name: 'created', current: true });
  expect(screen.getAllByRole('button')).toHaveLength(1);
});

test('a web application that was opened elsewhere appears beside the task', async () => {
  const store = getDefaultStore();
  store.set(launchedSiteAtom, 'https://a.example/');
  await renderTask();
  await screen.findByRole('button', { name: 'news', current: true });
  expect(store.get(launchedSiteAtom)).toBeUndefined();
});

test('a window that closes by itself leads back to the page that has opened it', async () => {
  const { open, emit } = await renderTask();
  await open();
  const show = async (revision: number, ...tabIds: string[]) => {
    emit({ type: 'session-snapshot', snapshot: snapshotOf(revision, ...tabIds) });
    await waitFor(() => expect(screen.queryAllByRole('button')).toHaveLength(tabIds.length));
    return screen.getByRole('button', { current: true }).textContent;
  };
  expect(await show(4, 'weather', 'news')).toBe('news');
  expect(await show(5, 'weather', 'news', 'sign-in')).toBe('sign-in');
  expect(await show(6, 'weather', 'news')).toBe('news');
});

test('a link that cannot be shown here opens in the browser', async () => {
  const openExternal = vi.fn<(url: string) => Promise<void>>(async () => {});
  vi.stubGlobal('desktopApi', { openExternal });
  const { open } = await renderTask(false);
  await open();
  expect(openExternal).toHaveBeenCalledExactlyOnceWith('https://a.example/');
});
