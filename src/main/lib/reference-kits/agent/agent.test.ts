import { mkdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it, vi } from 'vitest';
import { callTool } from '#main/lib/host-tools/test/plain-tool.ts';
import { createTestChat } from '#main/lib/chat-sessions/test/test-chat.ts';
import { currentLanguage } from '#main/lib/desktop/current-language.ts';
import { REFERENCE_KIT_MENTION_KIND as kind } from '#shared/reference-kits/mentions.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import type { HostToolCall } from '#main/lib/host-tools/registry/host-tool-call.ts';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { ReferenceKitEditSessions } from '../editing/edit-sessions.ts';
import { publishPersonal } from '../editing/publish-personal.ts';
import { ReferenceKitFolderRepository } from '../repository.ts';
import { authorizeReferenceKitAssets } from './authorize-assets.ts';
import { createReferenceKitTool } from './kit-tool.ts';
import { resolveReferenceKitMention } from './mentions.ts';
import { readReferenceKitTool, withReferenceKitUsageReceipt } from './read-kit.ts';
import { listSelectedPaths, selectedPaths } from './selected-paths.ts';

async function createKit() {
  const repository = new ReferenceKitFolderRepository({ root: temporaryDirectory() });
  const labels = { name_display: 'Summer "look"', description: '', version: '1.0.0' };
  const options = { assets: [], covers: [], assertActive: () => {} };
  const { name } = await publishPersonal(repository, { ...labels, markdown: 'Teal' }, options);
  return { repository, name };
}

it('tells the agent how to read a kit that the user has mentioned, while the turn goes on', async () => {
  const { repository, name } = await createKit();
  const getRepository = () => repository;
  const resolve = (mention: { kind: string; name: string }, isCurrent = () => true) =>
    resolveReferenceKitMention(mention, getRepository, isCurrent);
  expect(await resolve({ kind, name })).toEqual({
    label: 'Summer "look"',
    content: `Selected reference kit: {"name":"${name}"}. Read on demand with reference_kit_manage (action=read).`,
  });
  const usedAt = (await repository.list()).items[0]?.lastUsedAt;
  expect(usedAt).toEqual(expect.any(String));

  expect(await resolve({ kind, name: 'gone' })).toBeUndefined();
  expect(await resolve({ kind, name: '../x' })).toBeUndefined();
  expect(await resolve({ kind: 'template', name })).toBeUndefined();
  let checks = 0;
  expect(await resolve({ kind, name }, () => (checks += 1) < 2)).toBeUndefined();
  expect((await repository.list()).items[0]?.lastUsedAt).toBe(usedAt);

  // A kit whose use cannot be recorded is used all the same.
  vi.spyOn(repository, 'markUsed').mockRejectedValue(new Error('disk'));
  expect(await resolve({ kind, name })).toMatchObject({ label: 'Summer "look"' });
});

it('reads a document, its parts and nothing outside the kit, and says which kit was read', async () => {
  const { repository, name } = await createKit();
  const read = (file?: string, part?: 'markdown' | 'metadata') =>
    readReferenceKitTool(repository, name, file, part);
  const { _meta: meta, content } = await read(undefined, 'markdown');
  expect(content).toEqual([{ type: 'text', text: 'Teal' }]);
  const resourceId = expect.stringMatching(
    /^[\da-f]{8}-[\da-f]{4}-8[\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/,
  );
  expect(meta).toEqual({
    nuvikworkReferenceKitUsage: {
      version: 1,
      mode: 'details',
      items: [{ resourceId, displayName: 'Summer "look"' }],
    },
  });
  await expect(read('assets/a.png', 'markdown')).rejects.toThrow('invalidInput');
  await expect(read('../other/REFERENCE_KIT.md')).rejects.toThrow('denied');
});

it('leaves a result without a receipt if the name cannot be shown', () => {
  currentLanguage.set('en');
  const result = { content: [], _meta: { other: 1 } };
  const receiptFor = (nameDisplay: string, more = {}) => {
    const names = { nameDisplay, nameCn: null, nameEn: null };
    return withReferenceKitUsageReceipt({ ...result, ...more }, 'kit', names)._meta;
  };
  expect(receiptFor('a'.repeat(255))).toMatchObject({ other: 1, nuvikworkReferenceKitUsage: {} });
  expect(receiptFor('a'.repeat(256))).toEqual({ other: 1 });
  expect(receiptFor('a\nb')).toEqual({ other: 1 });
  expect(receiptFor('a', { isError: true })).toEqual({ other: 1 });
});

it('finds the files that messages attach or mention, but not what only looks like a mention', () => {
  const text = '@[file:external:/a.png] @[file:local:b.png] @[folder:local:/c]';
  const parts = [
    { type: 'data-image', data: { filePath: '/a.png' } },
    { type: 'data-file', data: { filePath: '/d.pdf' } },
    { type: 'text', text, fileReferences: [{ filePath: '/e.txt' }] },
    { type: 'text', text: '@[file:local:/typed]', literal: true },
    { type: 'text', text: '@[file:local:/forwarded]', quoted: true },
  ];
  const answer = { role: 'assistant', parts: [{ type: 'text', text: '@[file:local:/agent]' }] };
  expect(selectedPaths([{ role: 'user', parts }, answer])).toEqual(['/a.png', '/d.pdf', '/e.txt']);
});

it('counts only files in messages from a desktop window as the choice of the user', async () => {
  const chat = await createTestChat();
  const partsOf = (file: string) => ({
    userMessageParts: [{ type: 'text', text: `@[file:external:${file}]` } as const],
  });
  await chat.submit('Look', partsOf('/chosen.png'));
  await chat.idle();
  const planted = {
    chatId: 'chat',
    subChatId: 'sub-chat',
    userMessageId: 'planted',
    prompt: 'Look',
    cwd: '',
    mode: 'agent',
    ...partsOf('/planted.png'),
  } as const;
  const options = { requestDigest: 'planted', source: 'im' } as const;
  await chat.asUser(() => chat.sessions.submitPersistentInput(planted, options));
  await chat.idle();
  expect(JSON.stringify(chat.messages())).toContain('/planted.png');
  expect(chat.asUser(() => listSelectedPaths('sub-chat'))).toEqual(['/chosen.png']);
});

it('tells the agent which kits there are, unless an edit is what it cannot find', async () => {
  const { repository, name } = await createKit();
  const chat = await createTestChat();
  const tool = createReferenceKitTool({
    getRepository: () => repository,
    edits: new ReferenceKitEditSessions({
      now: Date.now,
      isEcommerceTask: () => true,
      resolveContext: (_caller, executionEnv) => ({
        executionEnv,
        workspace: '/',
        identityScope: requireChatIdentityScope(),
        assertActive: () => {},
      }),
      getRepository: () => repository,
    }),
    isVisible: () => true,
    getEnvironment: () => 'local',
    listSelectedPaths,
  });
  const { signal } = new AbortController();
  const call = { chatId: 'chat', subChatId: 'sub-chat', signal } as HostToolCall;
  const run = async (input: object) =>
    JSON.stringify(await chat.asUser(() => callTool(tool, { ...input }, call)));
  expect(await run({ action: 'read', name: 'summer' })).toContain('The user has these kits');
  const finish = { action: 'finish_edit', edit_id: 'gone', name };
  expect(await run(finish)).toContain('Begin a new one');
});

it('copies only chosen files and those of the task, and no credentials', async () => {
  const folder = temporaryDirectory();
  const workspace = path.join(folder, 'task');
  const put = (file: string): string => {
    mkdirSync(path.dirname(path.join(folder, file)), { recursive: true });
    writeFileSync(path.join(folder, file), 'x');
    return path.join(folder, file);
  };
  const [chosen, other, key, data] = ['chosen.png', 'other.png', '.ssh/id', 'app/data'].map(
    put,
  ) as [string, string, string, string];
  put('task/made.png');
  symlinkSync(other, path.join(workspace, 'link.png'));
  const authorize = (...paths: string[]) =>
    authorizeReferenceKitAssets(paths, {
      workspace,
      selectedPaths: [chosen, key, data, path.join(workspace, 'swapped.png')],
      toHostPath: (file) => file.replace('/sessions/task', workspace),
      async checkFile(file) {
        if (file === data) throw new Error('Not this one');
      },
    });
  const assets = await authorize('made.png', chosen, '/sessions/task/made.png');
  expect(assets.map(({ requested, size }) => [requested, size])).toEqual([
    ['made.png', 1],
    [chosen, 1],
    ['/sessions/task/made.png', 1],
  ]);
  // The agent has put a link in the place of a file that the user has chosen.
  const swapped = put('task/swapped.png');
  rmSync(swapped);
  symlinkSync(other, swapped);
  const refusedPaths = [other, 'link.png', swapped, key, data, '../other.png', 'gone.png', '.'];
  for (const refused of refusedPaths) {
    await expect(authorize(refused)).rejects.toThrow('cannot be used');
  }
});
