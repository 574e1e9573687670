import { act, screen } from '@testing-library/react';
import { atom } from 'jotai';
import { File } from 'lucide-react';
import { expect, it, onTestFinished } from 'vitest';
import { renderScreen } from '#renderer/test/render-page.tsx';
import type { ChatRecord } from '#shared/chats/chat-records.ts';
import { contributionRegistry } from '../contributions.ts';
import { useCopyViews, useInheritedViews, usePanelLayout, useTaskPanel } from './panel-state.ts';
import type { PanelTabType } from './panel-types.ts';
import { Panel } from './panel.tsx';
import { toViewTab } from './view-tabs.ts';

const fileTab = { kind: 'file', title: 'viewer.file', icon: File, component: () => null } as const;

async function renderPanel(type: Partial<PanelTabType> = {}, paths = ['/a.md', '/b.md', '/c.md']) {
  const panelTabs = [{ ...fileTab, ...type }];
  onTestFinished(contributionRegistry.register({ id: 'workbench.contrib.test', panelTabs }));
  let panel: ReturnType<typeof useTaskPanel> | undefined;
  // The panel of a task keeps its tabs, also from other tests.
  const id = crypto.randomUUID();
  const Screen = () => {
    panel = useTaskPanel(id);
    return <Panel chat={{ id } as ChatRecord} subChatId="sub" canMaximize />;
  };
  const { user } = await renderScreen(<Screen />);
  act(() => paths.forEach((path) => panel!.openFile(path)));
  return user;
}

const focused = () => document.activeElement?.textContent;

it('keeps the keyboard in the tabs after one has been closed with it', async () => {
  const user = await renderPanel();
  await user.click(screen.getByRole('tab', { name: 'b.md' }));
  await user.keyboard('{Delete}');
  expect(focused()).toBe('c.md');
  await user.keyboard('{Delete}');
  expect(focused()).toBe('a.md');
  expect(screen.getAllByRole('tab')).toHaveLength(1);
});

it('shows a file whose name a tool has cut inside an emoji', async () => {
  await renderPanel({}, ['/plan \ud83d']);
  expect(screen.getByRole('tab', { selected: true }).textContent).toBe('plan \ud83d');
});

it('closes a tab only if its type agrees, and offers the tabs that a type has', async () => {
  let answer = (_mayClose: boolean): void => {};
  const mayClose = (): Promise<boolean> => new Promise((resolve) => (answer = resolve));
  const newTabs = atom([{ kind: 'file', id: '/new.md', title: 'new.md' }]);
  const user = await renderPanel({ mayClose, newTabs });
  await user.click(screen.getByRole('tab', { name: 'b.md' }));
  await user.keyboard('{Delete}');
  await act(async () => answer(false));
  expect(focused()).toBe('b.md');
  await user.keyboard('{Delete}');
  expect(screen.getAllByRole('tab')).toHaveLength(3);
  await act(async () => answer(true));
  expect(screen.getAllByRole('tab')).toHaveLength(2);
  expect(focused()).toBe('c.md');
  await user.click(screen.getByRole('button', { name: 'New tab' }));
  await user.click(await screen.findByRole('menuitem', { name: 'new.md' }));
  expect(screen.getByRole('tab', { name: 'new.md', selected: true })).toBeTruthy();
});

it('opens the applications of a task beside its copy, but not the files', async () => {
  const [id, copyId] = [crypto.randomUUID(), crypto.randomUUID()];
  let panel: ReturnType<typeof useTaskPanel> | undefined;
  let copyViews: ReturnType<typeof useCopyViews> | undefined;
  let copy: ReturnType<typeof usePanelLayout> | undefined;
  let copyOfApplication: ReturnType<typeof usePanelLayout> | undefined;
  const ownCopyId = crypto.randomUUID();
  const OwnCopy = () => {
    useInheritedViews({
      id: ownCopyId,
      hasPrivateWorkspace: false,
      forkedFrom: { chatId: id, name: null },
    });
    copyOfApplication = usePanelLayout(ownCopyId);
    return null;
  };
  const Screen = () => {
    panel = useTaskPanel(id);
    copyViews = useCopyViews();
    copy = usePanelLayout(copyId);
    return copy.isOpen && <OwnCopy />;
  };
  await renderScreen(<Screen />);
  const view = toViewTab('notes', { viewId: 'main', key: 'ann' }, 'Notes');
  const mounted = toViewTab('notes', { viewId: 'main', key: 'ann' }, 'Notes', {
    viewInstanceId: 'of the original',
  });
  act(() => {
    panel!.openFile('/a.md');
    copyViews!(id, copyId);
  });
  expect(copy).toMatchObject({ isOpen: false, tabs: [] });
  act(() => {
    panel!.open(mounted);
    copyViews!(id, copyId);
  });
  expect(copy).toMatchObject({ isOpen: true, tabs: [view], activeKey: 'app-view:notes/main/ann' });
  expect(copyOfApplication).toEqual(copy);
});
