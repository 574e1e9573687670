import { screen } from '@testing-library/react';
import { expect, test } from 'vitest';
import { renderScreen } from '#renderer/test/render-page.tsx';
import FileTreeTab from './file-tree-tab.tsx';

test('a project opens in an installed code editor', async () => {
  const opened: unknown[] = [];
  const target = { type: 'registered', id: 'code' } as const;
  const chat = { id: 'chat', hasPrivateWorkspace: false };
  const { user } = await renderScreen(
    <FileTreeTab chat={chat} subChatId="sub" tab={{ kind: 'files', id: '' }} isActive />,
    {
      'files.taskBrowserContext': () => ({
        roots: [{ id: 'project', type: 'project', path: '/work/site' }],
        signature: 'one',
      }),
      'files.listDirectory': () => ({ entries: [] }),
      'files.openTargets': () => ({
        success: true,
        applications: [{ target, name: 'Code', icon: null }],
      }),
      'files.openWith': (request) => {
        opened.push(request);
        return { success: true };
      },
    },
  );
  await user.click(await screen.findByRole('button', { name: 'Open with' }));
  screen.getByRole('menuitem', { name: 'Open folder: site' });
  await user.click(await screen.findByRole('menuitem', { name: 'Code' }));
  expect(opened).toEqual([{ subChatId: 'sub', path: '/work/site', target }]);
});

test('a name cannot pretend to be that of another kind of file', async () => {
  const chat = { id: 'chat', hasPrivateWorkspace: true };
  const entries = [{ name: 'invoice\u202Etxt.exe', type: 'file' as const }];
  await renderScreen(
    <FileTreeTab chat={chat} subChatId="sub" tab={{ kind: 'files', id: '' }} isActive />,
    {
      'files.taskBrowserContext': () => ({
        roots: [{ id: 'project', type: 'project', path: '/work/site' }],
        signature: 'one',
      }),
      'files.listDirectory': () => ({ entries }),
    },
  );
  const { textContent } = await screen.findByText(/^invoice/);
  expect(textContent).toBe(String.raw`invoice\u{202e}txt.exe`);
});
