import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { eq } from 'drizzle-orm';
import { expect, onTestFinished, test, vi } from 'vitest';
import { followTestIdentity } from '#test/identity.ts';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { chats, subChats } from '#main/lib/data/chats/schema.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { pathManager } from '#main/lib/data/paths/path-manager.ts';
import { installIdentityStartupRoots } from '#main/lib/data/paths/startup-roots.ts';
import { startTestBackend } from '#services/local-backend/test-backend.ts';
import { createTranslator } from '#shared/locale/translate.ts';
import { silentLogger } from '#shared/logger.ts';
import { chooseIdentity, createTestAuthManager } from '#test/account.ts';
import { openTestDatabase } from '#test/database.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { createTaskImport } from '../workflow/test/task-import-fixture.ts';
import { createOldAccountStrategy } from './old-account-strategy.ts';
import { OldAccounts } from './old-accounts.ts';
import { buildNetworkErrorMessage, getSafeErrorResponseDetail } from './sign-in-result.ts';

const keyOf = (user: string) => `v2:["zevudazev-ud-prod","personal","user-${user}",null]`;

function addTask(
  id: string,
  user: string,
  folder = path.join(pathManager.getChatWorkspacePath(keyOf(user)), id),
): void {
  mkdirSync(folder, { recursive: true });
  writeFileSync(path.join(folder, 'report.md'), id);
  const times = { createdAt: new Date(), updatedAt: new Date() };
  const chat = { id, name: id, identityKey: keyOf(user), worktreePath: folder, ...times };
  getDatabase().insert(chats).values(chat).run();
  getDatabase()
    .insert(subChats)
    .values({ id: `${id}-1`, chatId: id, ...times })
    .run();
}

test('imports the tasks of another account once the user has signed in with it, and no others', async () => {
  const directory = temporaryDirectory();
  const roots = { userData: path.join(directory, 'user'), sdkRoot: path.join(directory, 'sdk') };
  installIdentityStartupRoots(roots, roots);
  openTestDatabase();
  const backend = await startTestBackend();
  onTestFinished(() => backend.close());
  let chosen = 'local';
  const manager = createTestAuthManager({
    backend,
    browser: (authUrl) => chooseIdentity(backend, chosen)(authUrl),
  });
  await manager.startBrowserLogin();
  await manager.waitForLogin();
  const scope = manager.requireLocalIdentityScope();
  let current = scope;
  onTestFinished(followTestIdentity(() => current));
  await runWithChatIdentityScope(scope, async () => {
    const accounts = new OldAccounts({
      verify: (signal, onRefused) => manager.verifyOtherAccount({ signal, onRefused }),
      log: silentLogger,
    });
    addTask('mine', 'local');
    expect(accounts.getOffer()).toBe('hidden');
    const page = { send: vi.fn<(channel: string, result: object) => void>() };
    const signInAs = async (identity: string): Promise<unknown> => {
      chosen = identity;
      const signIn = accounts.signIn({ isClosed: false, page: page as never });
      expect(accounts.getOffer()).toBe('waiting');
      await signIn;
      return page.send.mock.lastCall?.[1];
    };
    expect(await signInAs('robin')).toMatchObject({ error: expect.stringContaining('no tasks') });
    addTask('theirs', 'robin');
    addTask('foreign', 'sam');
    // In the folder that the other account has chosen for its tasks.
    const chosenFolder = path.join(directory, 'Documents', '2026-12-30', 'plan');
    addTask('plan', 'robin', chosenFolder);
    expect(accounts.getOffer()).toBe('offered');
    expect(await signInAs('local')).toMatchObject({ error: expect.stringContaining('already') });
    const refusal = { error: expect.stringContaining('organisation') };
    expect(await signInAs('local-harbour')).toMatchObject(refusal);
    expect(accounts.verified).toBeUndefined();
    expect(await signInAs('robin')).toMatchObject({
      success: true,
      info: { userId: 'user-robin' },
    });
    expect(manager.requireLocalIdentityScope()).toBe(scope);

    const { tasks } = createOldAccountStrategy(accounts.verified!);
    await using source = await tasks.open(new AbortController().signal);
    const { counts } = await createTaskImport(temporaryDirectory()).run(source!);
    expect(counts).toMatchObject({ chats: 2 });
    const { identityKey } = scope;
    const own = getDatabase().select().from(chats).where(eq(chats.identityKey, identityKey)).all();
    expect(new Set(own.map(({ name }) => name))).toEqual(new Set(['mine', 'theirs', 'plan']));
    expect(own.map(({ worktreePath }) => worktreePath)).not.toContain(chosenFolder);

    // In the other direction, what came from there does not come back.
    current = { ...scope, identityKey: keyOf('robin') };
    await runWithChatIdentityScope(current, async () => {
      const { user } = accounts.verified!;
      const back = createOldAccountStrategy({ identityKey, user, plan: null });
      await using theirs = await back.tasks.open(new AbortController().signal);
      const result = await createTaskImport(temporaryDirectory()).run(theirs!);
      expect(result.counts).toMatchObject({ chats: 1 });
    });
  });
});

test('only harmless fields of an error response are kept', async () => {
  const read = (body: unknown) => getSafeErrorResponseDetail(new Response(JSON.stringify(body)));
  const message = 'm'.repeat(2000);
  expect(await read({ code: 7, message, email: 'a@example.com', detail: {} })).toEqual({
    code: 7,
    message: message.slice(0, 500),
  });
  for (const body of [[{ code: 7 }], { email: 'a@example.com' }, null])
    expect(await read(body)).toBeUndefined();
  expect(await getSafeErrorResponseDetail(new Response('<html>'))).toBeUndefined();
  expect(await getSafeErrorResponseDetail(new Response(null))).toBeUndefined();
  const broken = new Response(new ReadableStream({ pull: () => Promise.reject(new Error('cut')) }));
  expect(await getSafeErrorResponseDetail(broken)).toBeUndefined();
});

test('a network failure names the server, as far as it is known', () => {
  const t = createTranslator('en');
  const describe = (failure: Partial<Parameters<typeof buildNetworkErrorMessage>[0]>) =>
    buildNetworkErrorMessage({ type: 'unknown', rawMessage: 'reset', ...failure }, t);
  const endpoint = { address: '192.0.2.10', port: 443 };
  expect(describe({ type: 'connection_refused', code: 'ECONNREFUSED', ...endpoint })).toBe(
    'Cannot connect to server at 192.0.2.10:443 (ECONNREFUSED). Please check your network connection.',
  );
  expect(describe({ type: 'proxy_unreachable' })).toBe(
    'Cannot connect to proxy server (unknown). Please check your proxy settings.',
  );
  expect(describe({ type: 'timeout' })).toContain('timed out');
  expect(describe({})).toBe('Network error: reset');
});
