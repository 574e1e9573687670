import { linkSync, renameSync, writeFileSync } from 'node:fs';
import { realpath } from 'node:fs/promises';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import { FileOpenBindingService } from '#main/lib/files/opening/file-open-binding-service.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { NkappViewMountRegistry } from '../view-mounts.ts';
import { FileOpenHandoffService } from './file-open-handoffs.ts';
import {
  type FileViewCandidate,
  type FileViewRequest,
  NkappFileViewerService,
} from './file-viewers.ts';

const scope = { appId: 'app', installationId: 'installation' };
const candidate: FileViewCandidate = {
  ...scope,
  type: 'app',
  target: 'nkapp-view',
  id: 'app-view:app:editor',
  title: 'Editor',
  viewId: 'editor',
  extensions: ['.csv'],
  entrypoints: [{ type: 'file', extensions: ['.csv'], maxFileBytes: 100 }],
  fileLifecycle: { externalOpen: 'prepare-save-and-close' },
  serverName: 'nkapp.app',
  installationRevision: '1',
  packageRevision: '1',
  identityGeneration: 1,
};

function setUp() {
  const folder = temporaryDirectory();
  const filePath = path.join(folder, 'table.csv');
  writeFileSync(filePath, '1,2');
  const state = {
    enabled: true,
    installed: true,
    prepareOutcome: 'prepared',
    phases: [] as string[],
    opened: [] as string[],
  };
  const registry = new NkappViewMountRegistry({
    assertAdmitted() {},
    isViewAvailable: () => true,
    observeWindowClosed: () => () => {},
  });
  const published: unknown[] = [];
  const handoffs = new FileOpenHandoffService();
  const viewers = new NkappFileViewerService({
    registry,
    createContainerId: ({ viewId }) => viewId,
    project: (_scope, mountId) => mountId,
    handoffs,
    bindings: new FileOpenBindingService({ authorizeChatFile: (_source, file) => realpath(file) }),
    captureIdentity: () => ({ assertCurrent() {} }),
    enabled: () => state.enabled,
    isWindowCurrent: () => true,
    requireCandidate(wanted) {
      if (!state.installed) throw new Error('No longer installed');
      return wanted;
    },
    restoreCandidate: (wanted) => wanted,
    startCandidate: async () => ({ success: true }),
    publishMetadata: (_origin, metadata) => void published.push(metadata),
    async closeView(_scope, _origin, { operationId, reason, phase }) {
      state.phases.push(phase);
      const report = { operationId, reason, phase };
      if (phase === 'commit') return { ...report, outcome: 'committed' };
      if (phase === 'cancel') return { ...report, outcome: 'cancelled' };
      // The editor saves by replacing the file.
      writeFileSync(`${filePath}.new`, '3,4');
      renameSync(`${filePath}.new`, filePath);
      return { ...report, outcome: state.prepareOutcome };
    },
    observeClose: () => Promise.reject(new Error('The view is silent')),
    async openFile({ realPath }) {
      await viewers.assertUnhandedExternalOpen(realPath);
      state.opened.push(realPath);
      return { success: true };
    },
  });
  const open = (operationId: string, change: Partial<FileViewRequest> = {}) =>
    viewers.open(1, {
      operationId,
      contentInstanceId: `tab-${operationId}`,
      candidate,
      filePath,
      source: { chatId: 'chat', subChatId: 'sub', executionEnv: 'local' },
      ...change,
    });
  const attach = (mountId: string) =>
    registry.attach(scope, candidate.viewId, {
      mountId,
      routeId: mountId,
      bindingId: 'binding',
      webContentsId: 1,
    });
  return {
    folder,
    filePath,
    state,
    listMounts: () => registry.list(scope),
    published,
    viewers,
    handoffs,
    open,
    attach,
  };
}

test('a view reads the file that was opened in it, and no other application does', async () => {
  const { filePath, state, listMounts, published, viewers, open, attach } = setUp();
  const { viewInstanceId, metadata } = await open('one');
  expect(metadata).toEqual({ name: 'table.csv', mimeType: 'text/csv', sizeBytes: 3 });
  const origin = attach(viewInstanceId);
  await vi.waitFor(() => expect(published).toEqual([metadata]));
  expect(viewers.captureMainFile(scope, origin)).toEqual({ path: filePath, name: 'table.csv' });
  expect(() => viewers.captureMainFile({ ...scope, appId: 'other' }, origin)).toThrow(
    'File View is unavailable',
  );
  expect(() => viewers.captureMainFile(scope, { ...origin, bindingId: 'old' })).toThrow(
    'The View document has changed',
  );
  expect(viewers.cancel(1, { operationId: 'one', contentInstanceId: 'other' })).toEqual({
    changed: false,
  });
  state.installed = false;
  viewers.revokeUnavailable();
  expect(listMounts()).toEqual([]);
  expect(() => viewers.captureMainFile(scope, origin)).toThrow('File View is unavailable');
});

test('an artifact is authorised again for each use', async () => {
  const { filePath, viewers, open, attach } = setUp();
  let isAllowed = true;
  const source = {
    kind: 'artifact' as const,
    resourceId: 'resource',
    filePath,
    async authorize() {
      if (!isAllowed) throw new Error('No access');
      return filePath;
    },
    assertCurrent() {},
  };
  const origin = attach((await open('one', { source })).viewInstanceId);
  expect(() => viewers.captureMainFile(scope, origin)).toThrow('for each invocation');
  expect(await viewers.captureMainFileForInvocation(scope, origin)).toMatchObject({
    path: filePath,
  });
  isAllowed = false;
  await expect(viewers.captureMainFileForInvocation(scope, origin)).rejects.toThrow('No access');
});

test('a file that its view still has to save opens elsewhere only through that view', async () => {
  const { filePath, state, viewers, open, attach, listMounts, handoffs } = setUp();
  await viewers.assertUnhandedExternalOpen(filePath);
  const { viewInstanceId: mountId } = await open('one');
  attach(mountId);
  await expect(viewers.assertUnhandedExternalOpen(filePath)).rejects.toMatchObject({
    code: 'FILE_VIEW_BUSY',
  });
  const handOver = (operationId: string) =>
    viewers.handOver(1, {
      operationId,
      mountId,
      contentInstanceId: 'tab-one',
      target: { identifier: 'writer' },
    });
  state.prepareOutcome = 'blocked';
  expect(await handOver('first')).toMatchObject({ state: 'failed', code: 'FILE_VIEW_BUSY' });
  expect([listMounts().length, state.opened]).toEqual([1, []]);

  const second = await open('two');
  await expect(handOver('second')).rejects.toThrow('additional or changed owner');
  viewers.cancel(1, { operationId: 'two', contentInstanceId: 'tab-two' });
  expect(second.viewInstanceId).not.toBe(mountId);

  state.prepareOutcome = 'prepared';
  const target = { identifier: 'writer' };
  expect(await viewers.handOverFile(filePath, target)).toEqual({ success: true });
  expect([listMounts().length, state.opened]).toEqual([0, [filePath]]);
  expect(state.phases).toEqual(['prepare', 'cancel', 'prepare', 'commit']);
  expect(() => handoffs.confirmOwnerRemoved(2, mountId)).toThrow('HANDOFF_REMOVAL_UNCONFIRMED');
  handoffs.confirmOwnerRemoved(1, mountId);
  expect(await viewers.handOverFile(filePath, target)).toBeUndefined();
  await open('four');
});

test('a file with a second name cannot be handed over, but other programs may open it', async () => {
  const { folder, filePath, viewers } = setUp();
  linkSync(filePath, path.join(folder, 'other.csv'));
  await expect(viewers.inspectIdentity(filePath)).rejects.toThrow('could not be verified');
  expect(await viewers.inspectIdentity(filePath, true)).toMatchObject({ realPath: filePath });
  await viewers.assertUnhandedExternalOpen(filePath);
});

test('a preparation can be cancelled, and leaves nothing behind', async () => {
  const { viewers, open, listMounts } = setUp();
  const opening = open('one');
  expect(viewers.cancel(1, { operationId: 'one', contentInstanceId: 'tab-one' })).toEqual({
    changed: true,
  });
  await expect(opening).rejects.toThrow('File View preparation cancelled');
  expect(listMounts()).toEqual([]);
});
