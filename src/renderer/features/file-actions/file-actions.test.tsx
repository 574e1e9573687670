import { screen } from '@testing-library/react';
import { AppWindow } from 'lucide-react';
import { expect, onTestFinished, test } from 'vitest';
import { contributionRegistry } from '#renderer/platform/workbench/contributions.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import { usePanelLayout } from '#renderer/platform/workbench/panel/panel-state.ts';
import { renderScreen } from '#renderer/test/render-page.tsx';
import type { FileViewerCandidate } from '#shared/files/file-viewers.ts';
import { OpenWithButton } from './toolbar-actions.tsx';

const editor: FileViewerCandidate = {
  type: 'app',
  target: 'nkapp-view',
  id: 'app-view:tables:editor',
  title: 'Table editor',
  extensions: ['.csv'],
  entrypoints: [],
  appId: 'tables',
  viewId: 'editor',
  serverName: 'nkapp.tables',
  installationId: 'installation',
  installationRevision: '1',
  packageRevision: '1',
  identityGeneration: 1,
};

const { target: _view, viewId: _viewId, entrypoints: _files, ...ofApp } = editor;
const counter: FileViewerCandidate = {
  ...ofApp,
  id: 'app-tool:tables:count',
  title: 'Count rows',
  appTitle: 'com.example.tables',
  appDisplayName: { en: 'Tables', zh: '表格' },
  toolName: 'count',
  uiResourceUri: 'ui://nkapp.tables/count.html',
};

function OpenTabs() {
  return <output>{usePanelLayout('tables-task').tabs.map(({ title }) => title)}</output>;
}

test('a file opens in the views and tools of an application that are for such files', async () => {
  const stop = contributionRegistry.register({
    id: 'workbench.contrib.test-views',
    views: { chat: OpenTabs },
    panelTabs: [{ kind: 'app-view', title: 'chat.openFile', icon: AppWindow, component: OpenTabs }],
  });
  onTestFinished(stop);
  // Other tests leave their tabs in their own task.
  mainNavigation.navigate({ type: 'chat', chatId: 'tables-task' });
  const opened: unknown[] = [];
  const file = { subChatId: 'sub', path: '/work/a.csv', name: 'a.csv' };
  const { user } = await renderScreen(
    <>
      <OpenWithButton file={file} />
      <OpenTabs />
    </>,
    {
      'files.openTargets': () => ({ success: true, applications: [] }),
      'mcp.getFileViewerCatalog': () => ({
        status: 'ready',
        candidates: [editor, counter, { ...editor, title: 'Other', extensions: ['.png'] }],
      }),
      'appFiles.open': (request) => {
        opened.push(request);
        return {};
      },
    },
  );
  await user.click(screen.getByRole('button', { name: 'Open with' }));
  await user.click(await screen.findByRole('menuitem', { name: 'Table editor' }));
  await screen.findByText('a.csv');
  expect(opened).toMatchObject([
    {
      candidate: { id: editor.id },
      file: { subChatId: 'sub', path: '/work/a.csv' },
      contentInstanceId: expect.stringMatching(/^panel:tables-task:tables\/editor\//),
    },
  ]);
  expect(screen.queryByText('Other')).toBeNull();
  await user.click(screen.getByRole('button', { name: 'Open with' }));
  await user.click(await screen.findByRole('menuitem', { name: 'Tables: Count rows' }));
  // The second tab has the same title.
  await screen.findByText('a.csva.csv');
});
