import { mkdirSync, realpathSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { afterEach, expect, it, vi } from 'vitest';
import { chats, subChats } from '#main/lib/data/chats/schema.ts';
import { getChatWorkspacePath, getDevizovevDir } from '#main/lib/data/paths/path-manager.ts';
import { installIdentityStartupRoots } from '#main/lib/data/paths/startup-roots.ts';
import { DesktopApiIpc } from '#main/lib/desktop/ipc/desktop-api-ipc.ts';
import { LocalFileAccess } from '#main/lib/files/access/local-file-access.ts';
import type { Ipc, Page, Sender } from '#platform/shell/api.ts';
import { isDeskLogEntry } from '#shared/desktop-api/desk-log-entry.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity, testIdentityScope } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { registerFileHandlers } from './file-handlers.ts';
import { registerIpcHandlers } from './register-ipc-handlers.ts';
import { createUiProvider, readCapabilityRequest } from './ui-provider.ts';

afterEach(() => vi.unstubAllEnvs());

it('registers the modules once, in order, and continues after a failure', () => {
  const calls: string[] = [];
  const modules = {
    broadcaster: () => void calls.push('broadcaster'),
    file: () => expect.unreachable(),
    app: () => void calls.push('app'),
  };
  const log = { error: () => void calls.push('failure') };
  registerIpcHandlers(modules, log);
  registerIpcHandlers(modules, log);
  expect(calls).toEqual(['app', 'failure', 'broadcaster']);
});

it("opens, reveals and reads only the user's own files, and never runs a program", async () => {
  const home = realpathSync(temporaryDirectory());
  vi.stubEnv('HOME', home);
  const roots = { userData: path.join(home, 'data'), sdkRoot: getDevizovevDir() };
  installIdentityStartupRoots(roots, roots);
  const create = (...segments: string[]): string => {
    const file = path.resolve(home, ...segments);
    mkdirSync(path.dirname(file), { recursive: true });
    writeFileSync(file, 'text');
    return file;
  };
  const database = openTestDatabase();
  const { identityKey } = testIdentityScope('ann');
  database
    .insert(chats)
    .values({ id: 'own', identityKey, worktreePath: path.join(home, 'Reports') })
    .run();
  database.insert(subChats).values({ id: 'own', chatId: 'own' }).run();

  const handlers = new Map<string, Parameters<Ipc['handle']>[1]>();
  const shellIpc = { handle: handlers.set.bind(handlers) } as unknown as Ipc;
  const launched: string[] = [];
  registerFileHandlers({
    ipc: new DesktopApiIpc({ ipc: () => shellIpc, trust: { isTrusted: () => true } }),
    access: new LocalFileAccess(),
    app: {
      openPath: async (file) => void launched.push(`open ${file}`),
      showInFolder: async (file) => void launched.push(`reveal ${file}`),
    },
  });
  const invoke = (channel: string, ...args: unknown[]) =>
    runWithTestIdentity(() => handlers.get(channel)!({} as Sender, ...args), 'ann');
  const workspaceOf = (name: string) => runWithTestIdentity(() => getChatWorkspacePath(), name);

  const own = create(workspaceOf('ann'), 'notes.txt');
  const script = create(workspaceOf('ann'), 'run.sh');
  const report = create('Reports/report.txt');
  const link = path.join(workspaceOf('ann'), 'link.txt');
  symlinkSync(create('Private/diary.txt'), link);
  const forbidden = [link, report, create(workspaceOf('bob'), 'a.txt'), create('data/auth.dat')];
  for (const channel of handlers.keys()) {
    for (const file of forbidden)
      await expect(invoke(channel, file)).rejects.toMatchObject({ code: 'FILE_ACCESS_DENIED' });
  }

  expect(await invoke('file:read-local', own)).toEqual(new TextEncoder().encode('text'));
  expect(await invoke('file:stat-local', own)).toMatchObject({ size: 4, isFile: true });
  await invoke('shell:reveal-in-file-manager', own);
  await invoke('shell:open-path', script);
  await invoke('shell:open-path', report, { subChatId: 'own' });
  expect(launched).toEqual([`reveal ${own}`, `reveal ${script}`, `open ${report}`]);

  // On macOS an application is a directory.
  const bundle = path.dirname(create(workspaceOf('ann'), 'Tool.app/Info.plist'));
  await invoke('shell:open-path', bundle);
  expect(launched.at(-1)).toBe(`reveal ${bundle}`);
});

const envelope = { capability: 'ui.surface', operation: 'move', payload: 1 };

it.each([
  ['a fourth key', { ...envelope, timeoutMs: 1 }, 'request envelope'],
  ['a symbol key', { ...envelope, [Symbol('extra')]: 1 }, 'request envelope'],
  [
    'a getter',
    Object.defineProperty({ ...envelope }, 'payload', { get: () => 1 }),
    'request envelope',
  ],
  ['a class instance', Object.assign(new Map(), envelope), 'request envelope'],
  ['another capability', { ...envelope, capability: 'fs' }, 'operation'],
  ['an inherited operation', { ...envelope, operation: 'constructor' }, 'operation'],
])('refuses a capability request with %s', (_what, value, part) => {
  expect(() => readCapabilityRequest(value)).toThrow(`Floating Surface ${part} is invalid`);
});

it('binds surface operations to the sender', async () => {
  const calls: unknown[][] = [];
  const owner = new Proxy(
    {},
    {
      get:
        (_owner, name) =>
        (...args: unknown[]) =>
          calls.push([name, ...args]),
    },
  );
  const sender = { id: 1 } as Page;
  const { surface } = createUiProvider(owner as never, sender).ui;
  await surface.move(readCapabilityRequest(envelope).payload);
  await surface.setPointerPassthrough({ ignore: true, other: 1 } as { ignore: boolean });
  expect(calls).toEqual([
    ['move', sender, 1],
    ['setPointerPassthrough', sender, true],
  ]);
});

it('recognizes desk log entries', () => {
  const entry = { level: 'warn', message: 'Slow' };
  expect(isDeskLogEntry({ ...entry, fields: {}, logger: 'kit' })).toBe(true);
  for (const change of [
    { level: 'fatal' },
    { message: 1 },
    { fields: [] },
    { fields: null },
    { logger: 1 },
  ]) {
    expect(isDeskLogEntry({ ...entry, ...change })).toBe(false);
  }
});
