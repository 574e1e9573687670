import { appendFileSync, mkdirSync, realpathSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { afterEach, expect, it, vi } from 'vitest';
import { chats, subChats } from '#main/lib/data/chats/schema.ts';
import { getChatWorkspacePath, getDevizovevDir } from '#main/lib/data/paths/path-manager.ts';
import { installIdentityStartupRoots } from '#main/lib/data/paths/startup-roots.ts';
import { parseByteRange } from '#shared/files/byte-range.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity, testIdentityScope } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { LocalFileAccess } from './local-file-access.ts';
import { serveLocalFile } from './local-file-scheme.ts';

afterEach(() => vi.unstubAllEnvs());

it("serves the media of the user's own tasks and nothing else", async () => {
  const home = realpathSync(temporaryDirectory());
  vi.stubEnv('HOME', home);
  const roots = { userData: path.join(home, 'data'), sdkRoot: getDevizovevDir() };
  installIdentityStartupRoots(roots, roots);
  const create = (...segments: string[]): string => {
    const file = path.resolve(home, ...segments);
    mkdirSync(path.dirname(file), { recursive: true });
    writeFileSync(file, '<svg/>');
    return file;
  };
  const database = openTestDatabase();
  const addTask = (id: string, owner: string, directory: string): void => {
    const { identityKey } = testIdentityScope(owner);
    database
      .insert(chats)
      .values({ id, identityKey, worktreePath: path.join(home, directory) })
      .run();
    database.insert(subChats).values({ id, chatId: id }).run();
  };
  addTask('own', 'ann', 'Reports');
  addTask('wide', 'ann', '');
  addTask('foreign', 'bob', 'tasks/2026-03-01/b');

  let access = new LocalFileAccess();
  const serve = (file: string, subChatId = '', range = '') => {
    const request = new Request(`local-${pathToFileURL(file).href}?subChatId=${subChatId}`, {
      headers: { range },
    });
    return runWithTestIdentity(() => serveLocalFile(request, access), 'ann');
  };
  const workspaceOf = (name: string) => runWithTestIdentity(() => getChatWorkspacePath(), name);
  const own = create('Reports/ä 1.svg');
  const unrelated = create('Private/a.png');
  const foreign = create('tasks/2026-03-01/b/a.png');
  const [picked, pickedByBob] = [create('Private/b.png'), create('Private/c.png')];
  runWithTestIdentity(() => access.allowPickedFile(picked), 'ann');
  runWithTestIdentity(() => access.allowPickedFile(pickedByBob), 'bob');
  symlinkSync(unrelated, path.join(home, 'Reports/link.png'));

  const cases: [string, string, number][] = [
    [own, 'own', 200],
    [create(workspaceOf('ann'), 'upload.png'), '', 200],
    [picked, '', 200],
    [own, '', 403],
    [unrelated, '', 403],
    [unrelated, 'own', 403],
    [pickedByBob, '', 403],
    [path.join(home, 'Reports/link.png'), 'own', 403],
    [foreign, 'foreign', 403],
    [foreign, 'wide', 403],
    [create(workspaceOf('bob'), 'upload.png'), 'wide', 403],
    [create('data/2.svg'), 'wide', 403],
    [create('Reports/a.md'), 'own', 403],
    [path.join(home, 'Reports'), 'own', 403],
    [path.join(home, 'Reports/gone.png'), 'own', 404],
  ];
  for (const [file, subChatId, status] of cases) {
    const response = await serve(file, subChatId);
    await response.arrayBuffer();
    expect([file, subChatId, response.status]).toEqual([file, subChatId, status]);
  }

  const whole = await serve(own, 'own');
  expect([whole.headers.get('content-type'), await whole.text()]).toEqual([
    'image/svg+xml',
    '<svg/>',
  ]);
  const part = await serve(own, 'own', 'bytes=1-3');
  expect([part.status, part.headers.get('content-range')]).toEqual([206, 'bytes 1-3/6']);
  expect(await part.text()).toBe('svg');
  expect((await serve(own, 'own', 'bytes=6-')).status).toBe(416);
  const growing = await serve(own, 'own');
  appendFileSync(own, ' and more');
  expect(await growing.text()).toBe('<svg/>');

  // A restart keeps only the picked pictures, and only for the identity that picked them.
  const pickedDocument = create('Private/d.pdf');
  runWithTestIdentity(() => access.allowPickedFile(pickedDocument), 'ann');
  const statusOf = async (file: string): Promise<number> => {
    const response = await serve(file);
    await response.arrayBuffer();
    return response.status;
  };
  expect(await statusOf(pickedDocument)).toBe(200);
  access = new LocalFileAccess();
  const statuses = await Promise.all([picked, pickedByBob, pickedDocument].map(statusOf));
  expect(statuses).toEqual([200, 403, 403]);
});

it.each([
  ['bytes=2-', { start: 2, end: 9 }],
  ['bytes=2-99', { start: 2, end: 9 }],
  ['bytes=-3', { start: 7, end: 9 }],
  ['bytes=-99', { start: 0, end: 9 }],
  ['bytes=-0', 'unsatisfiable'],
  ['bytes=5-2', undefined],
  ['bytes=0-1,4-5', undefined],
])('reads the range %s of ten bytes', (header, expected) => {
  expect(parseByteRange(header, 10)).toEqual(expected);
});
