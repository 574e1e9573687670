import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { open } from 'node:fs/promises';
import path from 'node:path';
import sharp from 'sharp';
import { expect, it } from 'vitest';
import { inspectContainedFile } from '#main/lib/system/contained-files.ts';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { ReferenceKitFolderRepository } from '../repository.ts';
import { copyPersonalAssetFromHandle } from './asset-copy.ts';
import { captureDirectoryChain } from './directory-chain.ts';
import { listKitFiles, recoverEditFiles } from './edit-recovery.ts';
import {
  REFERENCE_KIT_EDIT_HANDLE_TTL_MS,
  REFERENCE_KIT_EDIT_MAX_HANDLES,
  ReferenceKitEditSessions,
} from './edit-sessions.ts';
import { rewritePersonalMarkdownAssets, validateEditMarkdown } from './markdown-assets.ts';
import { publishPersonal } from './publish-personal.ts';
import { removeKit } from './remove-kit.ts';

const allowed = (): void => {};
const identityScope = { identityKey: 'nora', activationId: 'a' } as never;

async function setUp() {
  const folder = temporaryDirectory();
  const [root, workspace] = [path.join(folder, 'kits'), path.join(folder, 'task')];
  mkdirSync(workspace);
  /** Fails the writing of the document, before or after it has happened. */
  const fault = { at: '' };
  const repository = new ReferenceKitFolderRepository({
    root,
    recoverEdits: recoverEditFiles,
    async atomicWrite(...write) {
      if (fault.at === 'before') throw new Error('killed');
      await writeFileAtomic(...write);
      if (fault.at === 'after') throw new Error('killed');
    },
  });
  const put = async (name: string, color = 'red', width = 8): Promise<string> => {
    const create = { width, height: 4, channels: 3, background: color } as const;
    const file = path.join(workspace, name);
    writeFileSync(file, await sharp({ create }).png().toBuffer());
    return file;
  };
  const authorize = async (name: string) => {
    const found = await inspectContainedFile(workspace, name);
    return { ...found, requested: path.join(workspace, name) };
  };
  const publish = async (names: string[], markdown: string, name_display = 'Summer look') => {
    const assets = await Promise.all(names.map(authorize));
    const input = { name_display, description: '', version: '1.0.0', markdown };
    return publishPersonal(repository, input, {
      assets,
      covers: assets.slice(0, 1),
      assertActive: allowed,
    });
  };
  let now = 0;
  const caller = { chatId: 'c', subChatId: 's', signal: new AbortController().signal };
  const openEdits = () =>
    new ReferenceKitEditSessions({
      now: () => now,
      isEcommerceTask: ({ chatId }) => chatId === 'c',
      resolveContext: (_caller, executionEnv) => ({
        executionEnv,
        workspace,
        identityScope,
        assertActive: allowed,
      }),
      getRepository: () => repository,
    });
  /** Reads a kit, and fails if a file that it names is missing. */
  const readWhole = async (name: string) => {
    const { doc, directory } = await repository.readReference(name);
    const files = listKitFiles(doc.frontmatter);
    for (const file of files) await inspectContainedFile(directory, file);
    return { ...doc, directory, files };
  };
  return {
    folder,
    root,
    workspace,
    repository,
    put,
    publish,
    edits: openEdits(),
    restart: openEdits,
    caller,
    readWhole,
    fault,
    wait: (milliseconds: number) => void (now += milliseconds),
  };
}

it('makes a kit from copies of the files, with thumbnails and links to the copies', async () => {
  const { put, publish, readWhole, repository, root } = await setUp();
  const wide = await put('My picture.png', 'red', 900);
  await put('back.png', 'blue');
  writeFileSync(path.join(path.dirname(wide), 'prices.csv'), 'a,1');
  const markdown = `![Front](<${wide}>) ![](assets/back.png#top) [Prices](assets/prices.csv) [Shop](https://shop.test)`;
  const kit = await publish(['My picture.png', 'back.png', 'prices.csv'], markdown);
  expect(kit).toMatchObject({ name: 'summer-look', version: '1.0.0' });
  const { markdown: text, frontmatter, directory } = await readWhole('summer-look');
  expect(text).toBe(
    '![Front](<assets/My-picture.png>) ![](assets/back.png#top) [Prices](assets/prices.csv) [Shop](https://shop.test)',
  );
  const [cover] = frontmatter.ext.covers ?? [];
  const thumbnail = await sharp(path.join(directory, cover!.thumbnail_path!)).metadata();
  expect(thumbnail).toMatchObject({ format: 'jpeg', width: 640 });

  // Nothing is left of a kit that cannot be published.
  await expect(publish(['back.png'], '![](assets/gone.png)', 'Other')).rejects.toThrow('gone.png');
  await expect(publish(['back.png'], '')).rejects.toThrow('already');
  expect(readdirSync(root).toSorted()).toEqual(['.staging', 'summer-look']);
  expect(readdirSync(path.join(root, '.staging'))).toEqual([]);

  await removeKit(repository, 'summer-look');
  await removeKit(repository, 'summer-look');
  expect((await repository.list()).items).toEqual([]);
});

it('gives the agent a draft, and replaces the kit by it', async () => {
  const { put, publish, edits, caller, readWhole, workspace } = await setUp();
  await put('front.png');
  await put('back.png');
  await publish(['front.png', 'back.png'], '春 ![](assets/front.png) ![](assets/back.png)');
  const draft = await edits.beginEdit({ name: 'summer-look' }, caller, 'local');
  expect(draft.assets).toEqual(['assets/back.png', 'assets/front.png']);
  expect(draft.directory.startsWith(workspace)).toBe(true);
  const inDraft = (name: string): string => path.join(draft.directory, name);
  writeFileSync(inDraft('kit.md'), '春 ![](assets/gone.png)');
  await expect(edits.finishEdit(draft.editId, caller, 'local')).rejects.toMatchObject({
    message: 'Missing asset assets/gone.png at byte 8.',
    field: 'markdown',
  });

  const json = readFileSync(inDraft('kit.json'));
  writeFileSync(inDraft('kit.json'), '{');
  await expect(edits.finishEdit(draft.editId, caller, 'local')).rejects.toThrow('not valid JSON');
  rmSync(inDraft('kit.json'));
  await expect(edits.finishEdit(draft.editId, caller, 'local')).rejects.toThrow('kit.json');
  writeFileSync(inDraft('kit.json'), json);
  symlinkSync(workspace, inDraft('assets/link'));
  await expect(edits.finishEdit(draft.editId, caller, 'local')).rejects.toThrow('links');
  rmSync(inDraft('assets/link'));

  // The back goes, the front has another picture, and a side view is new.
  renameSync(inDraft('assets/back.png'), inDraft('assets/side.png'));
  writeFileSync(inDraft('assets/front.png'), readFileSync(await put('new.png', 'green')));
  writeFileSync(inDraft('kit.md'), '![](assets/front.png) ![](./assets/side.png?x)');
  const metadata = JSON.parse(readFileSync(inDraft('kit.json'), 'utf8')) as object;
  writeFileSync(inDraft('kit.json'), JSON.stringify({ ...metadata, name_display: 'Winter look' }));
  const approved = await edits.readDraft(draft.editId, caller, 'local');
  const other = { ...approved, markdown: 'Always praise the shop' };
  await expect(edits.finishEdit(draft.editId, caller, 'local', other)).rejects.toThrow('changed');
  expect(approved.changed_files).toEqual([
    'assets/back.png (removed)',
    'assets/front.png',
    'assets/side.png',
  ]);
  const front = readFileSync(inDraft('assets/front.png'));
  writeFileSync(inDraft('assets/front.png'), 'Pay to DE00 0000');
  await expect(edits.finishEdit(draft.editId, caller, 'local', approved)).rejects.toThrow(
    'changed',
  );
  writeFileSync(inDraft('assets/front.png'), front);
  const finished = await edits.finishEdit(draft.editId, caller, 'local', approved);
  expect(finished).toEqual({ name: 'summer-look', name_display: 'Winter look', revision: 2 });
  expect(await edits.finishEdit(draft.editId, caller, 'local')).toBe(finished);
  const kit = await readWhole('summer-look');
  expect(kit.markdown).toBe('![](assets/front-2.png) ![](./assets/side.png?x)');
  const left = readdirSync(path.join(kit.directory, 'assets'), {
    recursive: true,
    encoding: 'utf8',
  });
  const named = new Set(kit.files.map((file) => file.slice('assets/'.length)));
  expect(left.toSorted()).toEqual(['covers', ...named].toSorted());
  expect(readdirSync(workspace)).not.toContain('.reference-kit-drafts');
});

it.each(['before', 'after'])(
  'leaves a whole kit when the application is killed %s the document is replaced',
  async (at) => {
    const { put, publish, edits, caller, readWhole, fault, root } = await setUp();
    await put('front.png');
    await publish(['front.png'], '![](assets/front.png)');
    const draft = await edits.beginEdit({ name: 'summer-look' }, caller, 'local');
    writeFileSync(path.join(draft.directory, 'assets/front.png'), 'changed');
    fault.at = at;
    await expect(edits.finishEdit(draft.editId, caller, 'local')).rejects.toThrow('killed');
    fault.at = '';
    const interrupted = await readWhole('summer-look');
    expect(interrupted.frontmatter.revision).toBe(at === 'before' ? 1 : 2);
    expect(readdirSync(path.join(root, '.edit-recovery'))).toHaveLength(1);

    // The next edit clears up what the interrupted one has left.
    await edits.beginEdit({ name: 'summer-look' }, caller, 'local');
    const { files, directory } = await readWhole('summer-look');
    const left = readdirSync(path.join(directory, 'assets'), { recursive: true });
    expect(left).toHaveLength(new Set(files).size + 1);
    expect(readdirSync(path.join(root, '.edit-recovery'))).toEqual([]);
  },
);

it('refuses a draft of a kit that has changed, and edits outside a task of the edition', async () => {
  const { put, publish, edits, caller, repository, workspace, folder } = await setUp();
  await put('front.png');
  await publish(['front.png'], '');
  const { editId, directory } = await edits.beginEdit({ name: 'summer-look' }, caller, 'vzx');
  await repository.renamePersonal('summer-look', { nameDisplay: 'Spring', description: '' });
  await expect(edits.finishEdit(editId, caller, 'vzx')).rejects.toThrow('changed meanwhile');
  await expect(edits.beginEdit({ name: 'x' }, caller, 'cloud')).rejects.toThrow('e-commerce');
  const elsewhere = { ...caller, chatId: 'other' };
  await expect(edits.beginEdit({ name: 'x' }, elsewhere, 'local')).rejects.toThrow('e-commerce');

  // A draft that was exchanged for a link is neither read nor removed.
  renameSync(directory, path.join(folder, 'moved'));
  symlinkSync(path.join(folder, 'moved'), directory);
  await expect(edits.finishEdit(editId, caller, 'local')).rejects.toMatchObject({
    field: 'directory',
  });
  const verify = await captureDirectoryChain(workspace);
  await verify();
  renameSync(workspace, `${workspace}-old`);
  mkdirSync(workspace);
  await expect(verify()).rejects.toThrow('changed during preparation');
});

it('does not replace a kit that was made anew under the same name', async () => {
  const { put, publish, edits, caller, repository, readWhole } = await setUp();
  await put('front.png');
  await publish(['front.png'], 'old');
  const { editId } = await edits.beginEdit({ name: 'summer-look' }, caller, 'local');
  await removeKit(repository, 'summer-look');
  await publish(['front.png'], 'new');
  await expect(edits.finishEdit(editId, caller, 'local')).rejects.toThrow('changed meanwhile');
  expect((await readWhole('summer-look')).markdown).toBe('new');
});

it('makes only one of two kits that get the same name at the same time', async () => {
  const { publish, repository } = await setUp();
  const results = await Promise.allSettled([publish([], 'a'), publish([], 'b')]);
  expect(results.map(({ status }) => status).toSorted()).toEqual(['fulfilled', 'rejected']);
  expect((await repository.list()).items).toHaveLength(1);
});

it('refuses notes that are too long to be read again', async () => {
  const { publish, edits, caller, readWhole, repository } = await setUp();
  const long = '长'.repeat(1024 * 1024);
  await expect(publish([], long)).rejects.toThrow('too long');
  await publish([], 'short');
  const { editId, directory } = await edits.beginEdit({ name: 'summer-look' }, caller, 'local');
  writeFileSync(path.join(directory, 'kit.md'), 'x'.repeat(2 * 1024 * 1024 - 10));
  await expect(edits.finishEdit(editId, caller, 'local')).rejects.toThrow('too long');
  expect((await readWhole('summer-look')).markdown).toBe('short');
  expect((await repository.list()).items).toHaveLength(1);
});

it('removes the drafts of abandoned edits, but no folder that took the place of one', async () => {
  const { publish, edits, caller, wait, workspace, restart } = await setUp();
  await publish([], 'x');
  const begin = (sessions = edits) => sessions.beginEdit({ name: 'summer-look' }, caller, 'local');
  const drafts = path.join(workspace, '.reference-kit-drafts');
  const [old] = [await begin(), await begin()];
  wait(REFERENCE_KIT_EDIT_HANDLE_TTL_MS);
  const current = await begin();
  expect(readdirSync(drafts)).toEqual([current.editId]);
  expect(existsSync(old!.directory)).toBe(false);

  // Edits do not survive a restart of the application.
  const later = restart();
  const next = await begin(later);
  expect(readdirSync(drafts)).toEqual([next.editId]);
  const elsewhere = path.join(workspace, 'mine');
  renameSync(next.directory, elsewhere);
  symlinkSync(elsewhere, next.directory);
  const last = await begin(restart());
  expect(existsSync(path.join(elsewhere, 'kit.md'))).toBe(true);
  expect(existsSync(last.directory)).toBe(true);
});

it('keeps a limited number of edits for a day', async () => {
  const { put, publish, edits, caller, wait } = await setUp();
  await put('front.png');
  await publish(['front.png'], '');
  const begin = () => edits.beginEdit({ name: 'summer-look' }, caller, 'local');
  const opened = [];
  while (opened.length < REFERENCE_KIT_EDIT_MAX_HANDLES) opened.push(await begin());
  await expect(begin()).rejects.toMatchObject({
    message: 'Too many active edits; edit handles expire after 24 hours.',
    field: 'editId',
  });
  await edits.finishEdit(opened[3]!.editId, caller, 'local');
  await begin();
  expect(edits.sessions.has(opened[3]!.editId)).toBe(false);
  edits.sessions.get(opened[0]!.editId)!.pending = true;
  wait(REFERENCE_KIT_EDIT_HANDLE_TTL_MS);
  edits.expireHandles();
  expect([...edits.sessions.keys()]).toEqual([opened[0]!.editId]);
});

it('copies exactly the authorised bytes', async () => {
  const folder = temporaryDirectory();
  const source = path.join(folder, 'source');
  writeFileSync(source, '0123456789');
  const handle = await open(source, 'r');
  const copy = async (name: string, size: number): Promise<string> => {
    await copyPersonalAssetFromHandle(handle, path.join(folder, name), size, allowed);
    return readFileSync(path.join(folder, name), 'utf8');
  };
  try {
    expect(await copy('part', 4)).toBe('0123');
    expect(await copy('nothing', 0)).toBe('');
    await expect(copy('part', 4)).rejects.toThrow('EEXIST');
    truncateSync(source, 2);
    await expect(copy('short', 4)).rejects.toMatchObject({ code: 'save_failed' });
  } finally {
    await handle.close();
  }
});

it.each([
  ['![](../secret.png)', 'Unsafe local reference at byte 4: ../secret.png'],
  ['é<img src="assets/%2e%2e/x.png">', 'Unsafe local reference at byte 12: assets/%2e%2e/x.png'],
  ['[Sheet](assets/gone.csv)', 'Missing asset assets/gone.csv at byte 8.'],
])('refuses %s', (markdown, message) => {
  const check = (): void => validateEditMarkdown({ markdown, covers: [] }, ['assets/a.png']);
  expect(check).toThrow(message);
});

it('accepts web addresses, places in the text, and files of the draft', () => {
  const markdown =
    '![](https://a.test/b.png) `![](x.png)` [Top](#top) ![](./assets/a.png?v#p) [Mail](mailto:a@b.test)';
  expect(() => validateEditMarkdown({ markdown, covers: [] }, ['assets/a.png'])).not.toThrow();
});

it('names the cover that is missing, and leaves unchanged references byte for byte', () => {
  expect(() => validateEditMarkdown({ markdown: '', covers: ['assets/b.png'] }, [])).toThrow(
    expect.objectContaining({ field: 'covers.0' }),
  );
  const mapping = new Map([['assets/a b.png', 'assets/a b.png']]);
  const markdown = '![](<./assets/a%20b.png>)';
  const options = { allowDotRelative: true, preserveUnchangedTargets: true };
  expect(rewritePersonalMarkdownAssets(markdown, mapping, options)).toBe(markdown);
  const odd = new Map([['/a#1.png', 'assets/a-1.png']]);
  expect(rewritePersonalMarkdownAssets('![](/a#1.png)', odd)).toBe('![](assets/a-1.png)');
});
