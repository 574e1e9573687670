import { mkdirSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { FileService } from '#main/lib/files/access/file-service.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { eventually } from '#test/eventually.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import type { ShellExecutionEnvironment } from '../shell/execution-environment.ts';
import { installExecutionEnvironmentOwner } from '../shell/execution-environment-store.ts';
import { getVmLauncher, saveVmBackend } from '../shell/vm-backend.ts';
import { startVirtualMachine } from './start.ts';
import { createLayout } from './test/test-machine.ts';
import { findVmMount, readVmTaskFolders } from './task-folders.ts';
import { getVmMountPath } from './vm-paths.ts';

test.each(['darwin', 'win32'] as const)(
  'on %s the machine starts once it is chosen, and reports a missing program',
  async (platform) => {
    openTestDatabase();
    const changes = new Emitter<{ environment: ShellExecutionEnvironment; source: 'user' }>();
    let environment: ShellExecutionEnvironment = 'local';
    const events: unknown[] = [];
    const stop = startVirtualMachine(
      { mcp: { start: async () => '/mcp.sock', stop() {} }, addresses: {} },
      {
        layout: createLayout(platform),
        choice: { getShellExecutionEnvironment: () => environment, onChanged: changes.on },
        broadcast: (_channel, payload) => events.push(payload),
        fetch,
      },
    );
    expect(getVmLauncher()).toBeDefined();
    expect(await saveVmBackend(true)).toEqual({ success: false, error: 'unsupported' });
    expect(events).toEqual([]);

    environment = 'vm';
    changes.emit({ environment, source: 'user' });
    await eventually(() => events).toMatchObject([
      { status: 'starting' },
      { status: 'stopped', errorKey: 'vm_start_failed' },
    ]);
    await stop();
    expect(getVmLauncher()).toBeUndefined();
  },
);

test("the machine mounts a task's folders inside its own, and the attachments apart", () => {
  openTestDatabase();
  const home = temporaryDirectory();
  const inHome = (name: string): string => path.join(home, name);
  const worktreePath = inHome('report');
  const attachments = inHome('uploads');
  for (const name of ['report', 'out', 'data']) mkdirSync(inHome(name));
  const { chatId } = createTestConversation({
    worktreePath,
    outputDirectory: inHome('out'),
    additionalDirectories: JSON.stringify([inHome('data'), inHome('gone')]),
  });
  runWithTestIdentity(() => {
    const workspaces = { getChatUploadsDirectoryById: () => attachments };
    expect(readVmTaskFolders(chatId, workspaces).attachments).toBeUndefined();
    mkdirSync(attachments);
    const mounted = readVmTaskFolders(chatId, workspaces);
    const root = getVmMountPath(worktreePath);
    const folders = ['report', 'out', 'data', 'gone', 'uploads'].map(inHome);
    expect(folders.map((folder) => findVmMount(folder, worktreePath, mounted))).toEqual([
      root,
      `${root}/out`,
      `${root}/data`,
      undefined,
      getVmMountPath(attachments),
    ]);
  });
});

test('the files that an agent in the machine names open on the host', async () => {
  openTestDatabase();
  const worktreePath = '/home/ann/report';
  const { subChatId } = createTestConversation({ worktreePath });
  let executionEnv: ShellExecutionEnvironment = 'vm';
  onTestFinished(
    installExecutionEnvironmentOwner(() => ({ executionEnv, assertCurrent: () => {} })),
  );
  const stop = startVirtualMachine(
    { mcp: { start: async () => '/mcp.sock', stop() {} }, addresses: {} },
    {
      layout: createLayout('darwin'),
      choice: { getShellExecutionEnvironment: () => 'local', onChanged: () => () => {} },
      broadcast: () => {},
      fetch,
    },
  );
  const files = new FileService({
    authorize: async ({ path }) => path,
    isSecret: async () => false,
    openPath: async () => {},
    showInFolder: async () => {},
  });
  const open = (path: string) => runWithTestIdentity(() => files.authorize({ subChatId, path }));
  const guestFile = `${getVmMountPath(worktreePath)}/out/q3.docx`;
  expect(await open(guestFile)).toBe('/home/ann/report/out/q3.docx');
  expect(await open('/home/ann/q2.docx')).toBe('/home/ann/q2.docx');
  executionEnv = 'local';
  expect(await open(guestFile)).toBe(guestFile);
  await stop();
});
