import { mkdirSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { Emitter } from '#shared/async/emitter.ts';
import type { DirectoryRequest } from '#shared/files/workspace-browser.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { listRoots } from './browser-context.ts';
import { decodeCursor, encodeCursor } from './cursor.ts';
import { waitForIndex, type DirectoryIndex } from './directory-index.ts';
import { resolveTarget } from './resolve-target.ts';
import { WorkspaceBrowser } from './workspace-browser.ts';

function setUp(batchSize = 100) {
  const home = temporaryDirectory();
  for (const name of [
    'work/z/a.md',
    'work/10.md',
    'work/9.md',
    'work/.hidden',
    'out/deep/b.md',
    'private/c.md',
  ]) {
    mkdirSync(path.dirname(path.join(home, name)), { recursive: true });
    writeFileSync(path.join(home, name), '');
  }
  symlinkSync(path.join(home, 'private'), path.join(home, 'work/link'));
  const folders = {
    worktreePath: path.join(home, 'work'),
    outputDirectory: path.join(home, 'out'),
  };
  const context = { roots: listRoots({ ...folders, additionalDirectories: [] }), signature: 'ann' };
  const identityChanges = new Emitter();
  const browser = new WorkspaceBrowser({
    readContext: () => context,
    isSecret: async () => false,
    onIdentityChanged: identityChanges.on,
    limits: { pageSize: 2, batchSize },
  });
  const place = {
    chatId: 'chat',
    subChatId: 'sub',
    rootId: 'project',
    path: '',
    includeHidden: false,
  };
  const list = async (request: Partial<DirectoryRequest> = {}) => {
    const { entries, nextCursor } = await browser.list({ ...place, ...request });
    return { names: entries.map(({ name }) => name), cursor: nextCursor };
  };
  return { home, context, list, identityChanges };
}

it('lists each folder once, under its first role', () => {
  const roots = listRoots({
    worktreePath: '/a',
    outputDirectory: '/a',
    additionalDirectories: ['/a', '', '/b'],
  });
  expect(roots.map(({ id }) => id)).toEqual(['project', 'additional:2']);
});

it('lists sorted pages, and refuses a cursor that no longer fits', async () => {
  const { home, list } = setUp();
  const { names, cursor } = await list();
  expect(names).toEqual(['link', 'z']);
  expect(await list({ cursor })).toEqual({ names: ['9.md', '10.md'], cursor: undefined });
  const negative = encodeCursor({ ...decodeCursor(cursor!), offset: -1 });
  await expect(list({ cursor: negative })).rejects.toThrow('Invalid workspace browser cursor');
  await expect(list({ cursor, includeHidden: true })).rejects.toThrow(
    'Invalid workspace browser cursor',
  );
  utimesSync(path.join(home, 'work'), 1, 1);
  await expect(list({ cursor })).rejects.toThrow('Invalid workspace browser cursor');
});

it.each([true, false])(
  'continues a directory of several batches (handle kept: %s)',
  async (isKept) => {
    const { list, identityChanges } = setUp(2);
    const names: string[] = [];
    let cursor: string | undefined;
    do {
      const page = await list({ cursor, includeHidden: true });
      names.push(...page.names);
      cursor = page.cursor;
      if (!isKept) identityChanges.emit();
    } while (cursor);
    expect(names.toSorted()).toEqual(['.hidden', '10.md', '9.md', 'link', 'z']);
  },
);

it('stays inside the roots', async () => {
  const { home, context, list } = setUp();
  const filePath = path.join(home, 'out/deep/b.md');
  expect(await resolveTarget({ target: { type: 'file', filePath } }, context)).toEqual({
    rootId: 'output',
    relativePath: 'deep/b.md',
    filePath,
  });
  for (const relativePath of ['../private/c.md', 'link/c.md', 'z', '']) {
    const target = { type: 'workspace-entry', rootId: 'project', relativePath } as const;
    await expect(resolveTarget({ target }, context)).rejects.toThrow(
      'Workspace file is unavailable',
    );
  }
  await expect(list({ path: 'link' })).rejects.toMatchObject({ code: 'FILE_ACCESS_DENIED' });
  await expect(list({ rootId: 'other' })).rejects.toThrow('Task workspace root is unavailable');
});

it('aborts a build only when its last consumer leaves', async () => {
  const controller = new AbortController();
  const index: DirectoryIndex = {
    promise: new Promise(() => {}),
    consumers: 0,
    expiresAt: Infinity,
    controller,
  };
  const requests = [new AbortController(), new AbortController()];
  const waits = requests.map(({ signal }) => waitForIndex(index, signal));
  for (const [position, request] of requests.entries()) {
    request.abort();
    await expect(waits[position]).rejects.toThrow('Workspace browser request aborted');
    expect(controller.signal.aborted).toBe(position === 1);
  }
});
