import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { describe, expect, it, vi } from 'vitest';
import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import { businessAdmission } from '#main/lib/system/lifecycle/business-admission.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { buildPersonalReferenceKitDocument, readReferenceKitDocument } from './document.ts';
import { createReferenceKitMemorySource } from './memory-source.ts';
import { ReferenceKitFolderRepository } from './repository.ts';
import { STAGING_MAX_AGE_MS } from './staging.ts';
import {
  REFERENCE_KIT_DETAIL_MAX_RESPONSE_BYTES,
  REFERENCE_KIT_DOCUMENT_FILENAME,
} from './types.ts';

const now = new Date('2026-06-01T10:00:00.000Z');

type Options = Partial<ConstructorParameters<typeof ReferenceKitFolderRepository>[0]>;

function createKits(options: Options = {}) {
  const root = path.join(temporaryDirectory(), 'reference-kits');
  const onChanged = vi.fn<() => void>();
  const repository = new ReferenceKitFolderRepository({
    root,
    now: () => now,
    onChanged,
    ...options,
  });
  const fileOf = (name: string): string => path.join(root, name, REFERENCE_KIT_DOCUMENT_FILENAME);
  const addKit = (name: string, { day = 1, change = (raw: string) => raw } = {}): string => {
    const raw = buildPersonalReferenceKitDocument(
      { name_display: `Kit ${name}`, version: '1.0.0', description: 'Pictures', markdown: '# Hi' },
      { name, publishedAt: `2026-05-0${day}T08:00:00.000Z`, resources: [], covers: [] },
    );
    mkdirSync(path.join(root, name), { recursive: true });
    writeFileSync(fileOf(name), change(raw));
    return change(raw);
  };
  const toMarket = (raw: string): string =>
    raw.replace('source: "personal"', 'source: "market"\n  market:\n    id: "m-1"');
  return { root, repository, onChanged, fileOf, addKit, toMarket };
}

describe('the list', () => {
  it('is empty without a folder', async () => {
    const { repository } = createKits();
    expect(await repository.scan()).toEqual({ entries: [], documents: [], unreadable: [] });
    expect(await repository.list()).toEqual({ items: [], adding: [] });
  });

  it('shows the newest kits first, whatever else the folder holds', async () => {
    const { root, repository, addKit, toMarket, fileOf } = createKits();
    addKit('old', { day: 1 });
    addKit('new', { day: 3, change: toMarket });
    addKit('renamed', { day: 2, change: (raw) => raw.replace('"renamed"', '"before"') });
    addKit('huge', {
      change: (raw) => raw + 'x'.repeat(REFERENCE_KIT_DETAIL_MAX_RESPONSE_BYTES),
    });
    addKit('broken', { change: () => 'no document' });
    addKit('linked');
    renameSync(fileOf('linked'), path.join(root, 'file'));
    symlinkSync(path.join(root, 'file'), fileOf('linked'));
    mkdirSync(path.join(root, '.edit-recovery'));
    repository.adding.set('m-2', { done: 1, total: 4 });

    const { items, adding } = await repository.list();
    expect(items.map(({ id }) => id)).toEqual(['new', 'renamed', 'old']);
    expect(adding).toEqual([{ marketId: 'm-2', progress: { done: 1, total: 4 } }]);
    const { entries, unreadable } = await repository.scan();
    const names = ['broken', 'file', 'huge', 'linked', 'new', 'old', 'renamed'];
    expect(entries.map(({ name }) => name).toSorted()).toEqual(names);
    expect(entries.filter(({ marketId }) => marketId)).toEqual([{ name: 'new', marketId: 'm-1' }]);
    expect(unreadable.map(({ name }) => name).toSorted()).toEqual(['broken', 'huge', 'linked']);
  });

  it('is never returned to another user', async () => {
    const assertActive = vi.fn<() => void>();
    const { repository, addKit } = createKits({ assertActive });
    addKit('mine');
    assertActive
      .mockImplementationOnce(() => {})
      .mockImplementation(() => {
        throw new LocalIdentityError('IDENTITY_SCOPE_STALE');
      });
    await expect(repository.list()).rejects.toThrow('IDENTITY_SCOPE_STALE');
  });
});

it('reads kits by their names only', async () => {
  const { root, repository, addKit } = createKits();
  const raw = addKit('kit');
  expect(await repository.readReference('kit')).toMatchObject({ raw, doc: { dirName: 'kit' } });
  for (const name of ['../kit', 'kit/', '.', '', '.staging', 'a/b']) {
    await expect(repository.readReference(name)).rejects.toThrow('invalidInput');
    await expect(repository.readDetail(name)).rejects.toThrow('invalidInput');
  }
  await expect(repository.readReference('missing')).rejects.toThrow('not_found');
  await expect(repository.readDocument('missing')).rejects.toThrow('readFailed');
  symlinkSync(path.join(root, 'kit'), path.join(root, 'link'));
  await expect(repository.readReference('link')).rejects.toThrow('denied');
  await expect(repository.readDocument('link')).rejects.toThrow('readFailed');
});

it('records the last use, unless the turn is over', async () => {
  const { repository, addKit, fileOf, onChanged } = createKits();
  const raw = addKit('kit');
  const isCurrent = () => false;
  await expect(repository.markUsed('kit', { isCurrent })).rejects.toThrow('unsupported');
  expect(readFileSync(fileOf('kit'), 'utf8')).toBe(raw);
  expect(await repository.markUsed('kit')).toEqual({ ok: true });
  expect(readFileSync(fileOf('kit'), 'utf8')).toBe(
    raw.replace('last_used_at: null', `last_used_at: "${now.toISOString()}"`),
  );
  expect(await repository.markUsed('missing')).toEqual({ ok: false, code: 'notFound' });
  expect(await createKits().repository.markUsed('kit')).toEqual({ ok: false, code: 'notFound' });
  expect(onChanged).not.toHaveBeenCalled();
});

it('understands a document that another editor has saved, and loses nothing of it', async () => {
  const { repository, addKit, fileOf } = createKits();
  // "暖光灯具" in the encoding of older Chinese programs.
  const chinese = Buffer.from('c5afb9e2b5c6bedf', 'hex');
  const [before, after] = addKit('lamp').split('Pictures');
  writeFileSync(
    fileOf('lamp'),
    Buffer.concat([Buffer.from(before!), chinese, Buffer.from(after!)]),
  );
  addKit('marked', { change: (raw) => `\uFEFF${raw}` });
  await repository.markUsed('lamp');
  const { items } = await repository.list();
  expect(items.map(({ description }) => description).sort()).toEqual(['Pictures', '暖光灯具']);
});

it('renames a personal kit to a name that no other shows', async () => {
  const { repository, addKit, toMarket, fileOf, onChanged } = createKits();
  addKit('kit');
  addKit('other', { change: toMarket });
  const rename = (name: string, nameDisplay: string) =>
    repository.renamePersonal(name, { nameDisplay, description: 'Later' });
  await expect(rename('other', 'Mine')).rejects.toThrow('invalidInput');
  await expect(rename('kit', 'ｋｉｔ OTHER ')).rejects.toThrow('conflict');
  await expect(rename('kit', ' ')).rejects.toThrow('invalidInput');
  expect(onChanged).not.toHaveBeenCalled();

  const { items } = await rename('kit', 'Kit Kit');
  expect(items.find(({ id }) => id === 'kit')).toMatchObject({ nameDisplay: 'Kit Kit' });
  const { frontmatter } = readReferenceKitDocument(readFileSync(fileOf('kit'), 'utf8'), 'kit');
  expect(frontmatter).toMatchObject({ revision: 2, name: 'kit', updated_at: now.toISOString() });
  expect(onChanged).toHaveBeenCalledOnce();
});

it('loses no change when several come at once', async () => {
  const { repository, addKit, fileOf } = createKits();
  addKit('kit');
  await Promise.all([
    ...Array.from({ length: 5 }, (_, index) =>
      repository.renamePersonal('kit', { nameDisplay: `Name ${index}`, description: '' }),
    ),
    repository.markUsed('kit'),
  ]);
  const { frontmatter } = readReferenceKitDocument(readFileSync(fileOf('kit'), 'utf8'), 'kit');
  expect(frontmatter).toMatchObject({ revision: 6, ext: { last_used_at: now.toISOString() } });
});

describe('staging', () => {
  it('belongs to one publication, and is gone afterwards', async () => {
    const { root, repository, onChanged } = createKits();
    const published = await repository.withPublication(async (_root, allocate) => {
      const staging = await allocate();
      expect(path.dirname(staging)).toBe(path.join(root, '.staging'));
      writeFileSync(path.join(staging, 'left'), '');
      await expect(allocate()).rejects.toThrow('staging already prepared');
      expect(businessAdmission.listRunning()).toEqual(['profile.reference-kits']);
      return 'done';
    });
    expect(published).toBe('done');
    expect(onChanged).toHaveBeenCalledOnce();
    const failing = repository.withPublication(async (_root, allocate) => {
      await allocate();
      throw new Error('full');
    });
    await expect(failing).rejects.toThrow('full');
    expect(onChanged).toHaveBeenCalledOnce();
    await repository.withEditStaging(async (directory) => {
      expect(readdirSync(directory)).toEqual([]);
    });
    expect(readdirSync(path.join(root, '.staging'))).toEqual([]);
  });

  it('is cleaned of what a killed process has left, but not during a migration', async () => {
    const { root, repository } = createKits();
    const staging = path.join(root, '.staging');
    const age = (name: string, ms: number): void => {
      const time = new Date(now.getTime() - ms);
      utimesSync(path.join(staging, name), time, time);
    };
    for (const name of ['profile-old', 'profile-young', 'other']) {
      mkdirSync(path.join(staging, name, 'assets'), { recursive: true });
      age(name, name === 'profile-young' ? STAGING_MAX_AGE_MS : STAGING_MAX_AGE_MS + 1000);
    }
    const reopen = businessAdmission.close('tasks');
    await repository.cleanupStaleStaging();
    reopen();
    expect(existsSync(path.join(staging, 'profile-old'))).toBe(true);

    await repository.withEditStaging(async (active) => {
      age(path.basename(active), 2 * STAGING_MAX_AGE_MS);
      await repository.cleanupStaleStaging();
      const left = ['other', path.basename(active), 'profile-young'].toSorted();
      expect(readdirSync(staging).toSorted()).toEqual(left);
    });
  });

  it('never follows a link', async () => {
    const { root, repository, addKit } = createKits();
    addKit('kit');
    symlinkSync(temporaryDirectory(), path.join(root, '.staging'));
    await expect(repository.cleanupStaleStaging()).rejects.toThrow('is not a directory');
    await expect(repository.withEditStaging(async () => {})).rejects.toThrow('saveFailed');
    expect((await repository.list()).items).toHaveLength(1);
  });
});

it('recovers interrupted edits before the next one', async () => {
  const recoverEdits = vi.fn<(root: string, first: boolean) => Promise<void>>(async () => {});
  const { root, repository, addKit, fileOf } = createKits({ recoverEdits });
  addKit('kit');
  const edit = () => repository.withEditSource('kit', async ({ file }) => file);
  expect(await edit()).toBe(fileOf('kit'));
  const reopen = businessAdmission.close('tasks');
  await edit();
  reopen();
  await edit();
  expect(recoverEdits.mock.calls).toEqual([
    [root, true],
    [root, false],
  ]);
  const missing = repository.withEditSource('none', edit, () => new Error('No such kit'));
  await expect(missing).rejects.toThrow('No such kit');
});

it('tells the brand memory about each kit, also about those that cannot be read now', async () => {
  const { repository, addKit } = createKits();
  addKit('b', {
    change: (raw) => raw.replace('\next:\n', '\nrecommended_prompt: "Write"\next:\n'),
  });
  addKit('a');
  addKit('c', { change: () => '' });
  const source = createReferenceKitMemorySource(() => repository);
  const { entries, presentNames, unreadable } = await source.scanEntries();
  expect(presentNames.toSorted()).toEqual(['a', 'b', 'c']);
  expect(unreadable).toEqual(['c']);
  expect(entries.map(({ name }) => name)).toEqual(['a', 'b']);
  expect(entries[1]).toMatchObject({
    title: 'Kit b',
    kind: 'personal',
    sizeBytes: 4,
    content: '名称：Kit b\n英文标识：b\n描述：Pictures\n推荐用法：Write',
  });
});
