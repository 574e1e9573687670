import {
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import Database from '#platform/system/sqlite.ts';
import { expect, test } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import { createMarloData, MarloData } from '../test/marlo-data.ts';
import { filesOf, readSource, textsOf } from '../test/read-source.ts';
import { directoryReferenceCandidates } from './directories.ts';
import { findMarloMemorySource } from './marlo-memory-source.ts';
import { createMarloStrategy } from './marlo-strategy.ts';
import { marloSessionExclusionReason } from './sessions.ts';
import { listMarloSkills } from './skills.ts';
import { findMarloSourceContext, isMarloInstalled } from './source-context.ts';

const { signal } = new AbortController();
const source = { id: 'marlo', method: 'marlo-local-data' } as const;
const open = async (home: string) => {
  const directories = { home, applicationData: home };
  return (await createMarloStrategy(directories, 'darwin').open(source, signal))!;
};

/** Overwrites the page at that part of a database. */
function damagePage(file: string, part: number): void {
  const content = readFileSync(file);
  const page = Math.floor((content.length / 4096) * part) * 4096;
  writeFileSync(file, content.fill(0xff, page, page + 4096));
}

test('reads sessions by project, without private ones and those of automations', async () => {
  const home = temporaryDirectory();
  const data = createMarloData(home);
  await using marlo = await open(home);
  const { chats, workspaces, issues } = await readSource(marlo);
  expect(issues).toEqual([]);
  expect(Object.keys(chats)).toHaveLength(14);
  expect(Object.keys(chats)).not.toContain('private');
  expect(textsOf(chats['visible-only']!)).toEqual(['你好', '你好']);
  expect(textsOf(chats.odd!)).toEqual(['hi']);
  expect(chats['s1-0']).toMatchObject({ localProject: { name: '市场部' } });
  // Each conversation shows what it has delivered, also when the file lies outside its folder.
  expect(filesOf(chats['s1-1']!)).toEqual(['summary.md']);
  expect(workspaces[chats['s1-1']!.workspaceSourceKey]!.placement).toMatchObject({
    sourcePath: path.join(data.workspaceRoot, 'projects/marketing'),
    manifest: { files: { length: 3 } },
  });
  const projects = await marlo.listProjects!();
  expect(projects).toEqual([
    { projectId: 'p1', name: '市场部', taskCount: 4 },
    { projectId: 'marlo:unassigned', name: '', taskCount: 10, unassigned: true },
  ]);
  const chosen = await readSource(marlo, { selection: { mode: 'projects', projectIds: ['p1'] } });
  expect(Object.keys(chosen.chats)).toHaveLength(4);
});

test('reads a conversation in order, whatever its length, and reports a damaged database', async () => {
  const home = temporaryDirectory();
  const data = new MarloData(home);
  const texts = Array.from({ length: 6001 }, (_, index) => `Message ${index}`);
  data.transaction(() =>
    data.addTask(
      { id: 'long' },
      texts.map((text) => ({ role: 'user', text })),
    ),
  );
  // Only paths that belong to Marlo are files of a task.
  symlinkSync('/etc', path.join(data.workspaceRoot, 'link'));
  const linked = path.join(data.workspaceRoot, 'link/passwd');
  const delivered = ['/etc/passwd', linked, data.write('own.md', ''), 'relative.md'];
  data.addTask({ id: 'private', metadata: '{"incognito":true}' }, [{ role: 'user', text: 'Hush' }]);
  // Another task of the same session, which does not say so.
  data.insert('tasks', ['later', 'private', null, 'Later', '{}', '', 1, 1]);
  data.addTask({ id: 'files' }, [{ role: 'assistant', text: 'Here', delivered }]);
  data.close();
  {
    await using marlo = await open(home);
    const { chats } = await readSource(marlo);
    expect(textsOf(chats.long!)).toEqual(texts);
    expect(filesOf(chats.files!)).toEqual(['own.md']);
  }
  damagePage(data.databaseFile, 0.5);
  {
    await using marlo = await open(home);
    const { chats, issues } = await readSource(marlo);
    expect(issues).toEqual([{ code: 'DATABASE_DAMAGED', item: 'Marlo' }]);
    const rescued = textsOf(chats.long!);
    expect(rescued.length).toBeGreaterThan(5900);
    expect(rescued.at(-1)).toBe('Message 6000');
    expect(Object.keys(chats)).toEqual(['files', 'long']);
  }
  rmSync(data.databaseFile);
  const database = new Database(data.databaseFile);
  database.exec('CREATE TABLE conversations (id)');
  database.close();
  await using marlo = await open(home);
  const code = 'SOURCE_DATABASE_INCOMPATIBLE';
  await expect(marlo.scanTasks(signal)).rejects.toMatchObject({ code });
});

test('finds the account that was used last and has conversations', async () => {
  const home = temporaryDirectory();
  const directories = { home, applicationData: path.join(home, 'data') };
  expect(await isMarloInstalled(directories, 'darwin')).toBe(false);
  mkdirSync(path.join(directories.applicationData, '马洛'), { recursive: true });
  expect(await isMarloInstalled(directories, 'win32')).toBe(true);
  expect(await isMarloInstalled(directories, 'linux')).toBe(false);
  expect(await findMarloSourceContext(directories)).toBeNull();
  const accounts = ['old', 'used', 'new'].map((name) => new MarloData(home, name));
  for (const [index, account] of accounts.entries()) {
    if (index < 2) account.addTask({ id: 's' }, [{ role: 'user', text: 'Hello' }]);
    account.close();
    utimesSync(account.databaseFile, index, index);
  }
  const context = await findMarloSourceContext(directories);
  expect(context!.agentDatabasePath).toBe(accounts[1]!.databaseFile);
});

test('excludes sessions by their metadata, and references that lead out of the workspaces', () => {
  const cases: [string, string, string | null][] = [
    ['s', '{"isIncognito":true,"cronJobId":"1"}', 'privacy'],
    ['s', '{"automation_origin_job_id":7}', 'automation'],
    ['cron-run:7', '', 'automation'],
    ['s', '{"cronJobId":"","is_incognito":false}', null],
  ];
  for (const [id, metadata, reason] of cases) {
    expect(marloSessionExclusionReason(id, metadata)).toBe(reason);
  }
  const references = ['../x', ' ', 'a\0b', 'C:notes', '/a/../b', 'x'];
  expect(references.map((reference) => directoryReferenceCandidates('/w', reference))).toEqual([
    [],
    [],
    [],
    [],
    ['/b'],
    ['/w/x', '/w/projects/x'],
  ]);
});

test('lists installed skills and the folders that have memory', async () => {
  const home = temporaryDirectory();
  const data = createMarloData(home);
  const { skillDatabaseFile: skillDatabasePath } = data;
  expect(await listMarloSkills({ skillDatabasePath })).toMatchObject([
    { name: 'report', folderName: 'report', compatibility: 'valid' },
  ]);
  const directories = { home, applicationData: home };
  const memory = await findMarloMemorySource(directories, 'darwin');
  expect(memory!.roots).toMatchObject([{ isDefault: true }, { name: '市场部', isDefault: false }]);
  renameSync(path.dirname(skillDatabasePath), `${path.dirname(skillDatabasePath)}-old`);
  expect(await listMarloSkills({ skillDatabasePath })).toEqual([]);
  data.writeSkills([], 'id, name, source_type, remote_source, enabled, central_path');
  await expect(listMarloSkills({ skillDatabasePath })).rejects.toMatchObject({
    issue: { missing: ['directory_identity'] },
  });
  rmSync(data.root, { recursive: true });
  expect(await findMarloMemorySource(directories, 'darwin')).toBeNull();
});
