import { act, screen } from '@testing-library/react';
import { File } from 'lucide-react';
import { expect, it, onTestFinished } from 'vitest';
import { renderScreen } from '#renderer/test/render-page.tsx';
import type { ChatRecord } from '#shared/chats/chat-records.ts';
import { contributionRegistry } from '../contributions.ts';
import { useTaskPanel } from './panel-state.ts';
import { Panel } from './panel.tsx';

it('keeps the keyboard in the tabs after one has been closed with it', async () => {
  const panelTabs = [
    { kind: 'file', title: 'viewer.file', icon: File, component: () => null } as const,
  ];
  onTestFinished(contributionRegistry.register({ id: 'workbench.contrib.test', panelTabs }));
  let panel: ReturnType<typeof useTaskPanel> | undefined;
  const Screen = () => {
    panel = useTaskPanel('chat');
    return <Panel chat={{ id: 'chat' } as ChatRecord} subChatId="sub" canMaximize />;
  };
  const { user } = await renderScreen(<Screen />);
  act(() => ['/a.md', '/b.md', '/c.md'].forEach((path) => panel!.openFile(path)));
  await user.click(screen.getByRole('tab', { name: 'b.md' }));
  await user.keyboard('{Delete}');
  const focused = () => document.activeElement?.textContent;
  expect(focused()).toBe('c.md');
  await user.keyboard('{Delete}');
  expect(focused()).toBe('a.md');
  expect(screen.getAllByRole('tab')).toHaveLength(1);
});
