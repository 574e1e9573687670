import { act, cleanup, screen } from '@testing-library/react';
import { File } from 'lucide-react';
import { expect, it, onTestFinished, vi } from 'vitest';
import * as z from 'zod';
import { previewAnnotationRecordSchema } from '#renderer/platform/annotations/reference.ts';
import { draftInTask } from '#renderer/platform/composer/draft.ts';
import { readPrivate } from '#renderer/platform/storage/private-storage.ts';
import { contributionRegistry } from '#renderer/platform/workbench/contributions.ts';
import { useTaskPanel } from '#renderer/platform/workbench/panel/panel-state.ts';
import { Panel } from '#renderer/platform/workbench/panel/panel.tsx';
import type { FileViewerProps } from '#renderer/platform/workbench/viewer-types.ts';
import { renderScreen, signedInAccount } from '#renderer/test/render-page.tsx';
import { disposeAll } from '#shared/async/disposable.ts';
import { CodedError } from '#shared/errors.ts';
import { testIdentityScope } from '#test/identity.ts';
import { cloudTasksContribution } from './contribution.ts';
import { toBackgroundFileTab } from './file-tabs.ts';

const file = {
  path: '/agent/task/output/report.txt',
  name: 'report.txt',
  kind: 'artifact',
} as const;

it('shows a file again after a restart, to the user who had opened it', async () => {
  const mark = { kind: 'text', referenceSpace: 'rendered-text', quote: 'Friday' } as const;
  const Viewer = ({ file: shown, onMark }: FileViewerProps) => (
    <button onClick={() => onMark(mark)}>Content of {shown.path}</button>
  );
  const viewer = { id: 'builtin', title: 'viewer.source', extensions: [], fallback: true } as const;
  const localTab = { kind: 'files', title: 'fileTree.title', icon: File, isListed: true } as const;
  const stops = [
    contributionRegistry.register(cloudTasksContribution),
    contributionRegistry.register({
      id: 'workbench.contrib.test',
      fileViewers: [{ ...viewer, extensions: [], component: Viewer }],
      panelTabs: [{ ...localTab, component: () => null }],
    }),
  ];
  onTestFinished(() => disposeAll(stops));

  const chat = { id: crypto.randomUUID(), hasPrivateWorkspace: false, isBackground: true };
  const restore = vi.fn<(input: object) => object>(() => ({
    resourceId: 'r',
    filePath: '/copy.txt',
    taskPath: '/workspace/task/work/output/report.txt',
  }));
  let panel: ReturnType<typeof useTaskPanel> | undefined;
  const Screen = () => {
    panel = useTaskPanel(chat.id, { isBackground: true });
    return <Panel chat={chat} subChatId={chat.id} canMaximize />;
  };
  const start = (generation: number, account = signedInAccount) => {
    cleanup();
    const scope = { runtimeId: 'runtime', generation };
    return renderScreen(<Screen />, {
      'auth.status': () => account,
      'cloudTasks.contextChanges': async function* () {
        yield { ready: true, scope, place: { kind: 'this-computer' } };
      },
      'cloudTasks.restoreSideArtifact': restore,
      async *'files.watch'() {
        yield { state: 'ready', version: '1', size: 1, isOversizedPicture: false };
      },
    });
  };
  await start(1);
  act(() => panel!.open(toBackgroundFileTab(file)));
  await screen.findByText('Content of /copy.txt');

  const { user } = await start(2);
  await screen.findByText('Content of /copy.txt');
  const scope = { runtimeId: 'runtime', generation: 2 };
  expect(restore.mock.lastCall?.[0]).toEqual({ scope, taskId: chat.id, file });
  await user.click(screen.getByRole('button', { name: 'New tab' }));
  expect(screen.getAllByRole('menuitem').map(({ textContent }) => textContent)).toEqual([
    'report.txt',
  ]);
  await user.keyboard('{Escape}');

  // The task does not know the copy that the window shows.
  await user.click(screen.getByText('Content of /copy.txt'));
  await user.click(await screen.findByRole('button', { name: 'Add to message' }));
  const draft = z.object({ annotations: z.array(previewAnnotationRecordSchema) });
  await vi.waitFor(() =>
    expect(
      readPrivate(`draft:${draftInTask(chat.id, chat.id, false)}`, draft)?.annotations[0],
    ).toMatchObject({
      annotation: { source: { id: '/workspace/task/work/output/report.txt' }, target: mark },
    }),
  );

  restore.mockImplementation(() => {
    throw new CodedError('NOT_FOUND', { details: { cloudErrorCode: 'ARTIFACT_DELETED' } });
  });
  await start(3);
  await screen.findByText('This file was moved or deleted.');

  const localIdentity = { ...signedInAccount.localIdentity, scope: testIdentityScope('bob') };
  await start(4, { ...signedInAccount, userId: 'bob', localIdentity } as typeof signedInAccount);
  expect(screen.queryAllByRole('tab')).toEqual([]);
});
