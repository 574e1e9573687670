import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { Emitter } from '#shared/async/emitter.ts';
import { silentLogger } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { type BuiltinSkillLists, builtinSkillLists } from '../builtin-lists.ts';
import { BuiltinSkills } from '../builtin-skills.ts';
import { parseFrontmatter } from '../skill-document.ts';
import type { BuiltinMcpServer } from './builtin-mcp-servers.ts';
import { canRetireDevelopmentOfflinePptx } from './builtin-migrations.ts';
import type { FindSkillsMode } from './find-skills-removal.ts';
import { startBuiltinFindSkillsProvisioning } from './find-skills-provisioning.ts';
import { saveBuiltinSkillSnapshot, validEnvelope } from './skill-snapshot.ts';
import { readSkillVersion } from './skill-version.ts';
import { digestSkillDirectory } from './tree-digest.ts';

const skill = (name: string, more = ''): string =>
  `---\nname: ${name}\ndescription: About ${name}\n${more}---\nDo it.\n`;

function createHome() {
  const home = temporaryDirectory();
  const write = (file: string, text: string): void => {
    mkdirSync(path.dirname(path.join(home, file)), { recursive: true });
    writeFileSync(path.join(home, file), text);
  };
  const read = (file: string): string => readFileSync(path.join(home, file), 'utf8');
  const list = (folder: string): string[] =>
    existsSync(path.join(home, folder)) ? readdirSync(path.join(home, folder)) : [];
  const state = () => JSON.parse(read('state.json')) as Record<string, unknown>;
  /** Runs the provisioning as at a start of the application. */
  const start = async (
    lists: Partial<BuiltinSkillLists> = {},
    { mode = 'keep' as FindSkillsMode, mcpServers = [] as BuiltinMcpServer[] } = {},
  ): Promise<BuiltinSkills> => {
    const builtins = new BuiltinSkills({
      sourceDirectory: path.join(home, 'shipped/skills'),
      managedDirectory: path.join(home, 'managed'),
      stateFile: path.join(home, 'state.json'),
      backupDirectory: path.join(home, 'backups'),
      findSkillsStateFile: path.join(home, 'find-skills.json'),
      snapshot: { file: path.join(home, 'snapshot.json'), appVersion: '1' },
      excluded: () => (mode === 'remove' ? ['find-skills'] : []),
      lists: { ...builtinSkillLists, ...lists },
      platform: 'linux',
      mcpServers,
      log: silentLogger,
    });
    expect(await builtins.initializeBuiltinDefaults(() => mode)).toBe(true);
    return builtins;
  };
  return { home, write, read, list, state, start };
}

test('a release retires skills without losing what the user has changed, and only once', async () => {
  const { home, write, list, state, start } = createHome();
  const shipped = ['old', 'gone', 'mac', 'mac-edited', 'computer-use-guidance-macos'];
  for (const name of shipped) write(`shipped/skills/${name}/SKILL.md`, skill(name));
  await start();
  expect(list('managed').toSorted()).toEqual(shipped.toSorted());

  rmSync(path.join(home, 'shipped'), { recursive: true });
  write('shipped/skills/new/SKILL.md', skill('new'));
  write('managed/mac-edited/notes.txt', 'mine');
  const lists: Partial<BuiltinSkillLists> = {
    renamed: [{ legacyFolder: 'old', replacementFolder: 'new' }],
    removed: ['gone', 'never-there'],
    platformSpecific: { mac: 'darwin', 'mac-edited': 'darwin', '../new': 'darwin' },
  };
  await start(lists);
  // The connector for computer use manages its guidance itself.
  expect(list('managed')).toEqual(['computer-use-guidance-macos', 'new']);
  expect(list('backups/renamed-builtins')).toEqual([expect.stringMatching(/^old-\d+$/)]);
  expect(list('backups/removed-builtins')).toEqual([
    expect.stringMatching(/^gone-/),
    expect.stringMatching(/^mac-edited-/),
  ]);
  expect(state()).toMatchObject({
    initializedBuiltinSkills: ['new'],
    migratedRenamedBuiltinSkills: ['old'],
    migratedRemovedBuiltinSkills: ['gone', 'never-there'],
  });

  write('managed/old/SKILL.md', skill('old'));
  await start(lists);
  expect(list('managed')).toContain('old');
});

test('"agent-browser" is switched off once, and only where it was installed', async () => {
  const { write, read, list, state, start } = createHome();
  await start();
  expect(state()).toMatchObject({ migratedSkillsToDisabled: ['agent-browser'] });
  expect(list('managed')).toEqual([]);

  write('managed/agent-browser/SKILL.md', skill('agent-browser'));
  const isDisabled = () => parseFrontmatter(read('managed/agent-browser/SKILL.md')).data.disabled;
  const initial = { initializedBuiltinSkills: ['agent-browser'] };
  write('state.json', JSON.stringify(initial));
  await start();
  expect(isDisabled()).toBe(true);
  write('managed/agent-browser/SKILL.md', skill('agent-browser'));
  await start();
  expect(isDisabled()).toBeUndefined();
});

test('with damaged state, nothing that the user has removed comes back', async () => {
  const { home, write, list, start } = createHome();
  const server = { id: 'maps', defaultEnabled: true, defaultConfig: {} };
  write('shipped/skills/a/SKILL.md', skill('a'));
  const builtins = await start({}, { mcpServers: [server] });
  expect(builtins.readDefaultsStateSync().enabledBuiltinMcpServers).toEqual(['maps']);
  await builtins.disable('a');

  write('state.json', '{"initialized');
  const repaired = await start({}, { mcpServers: [server] });
  expect(repaired.readDefaultsStateSync().enabledBuiltinMcpServers).toEqual(['maps']);
  expect(list('managed')).toEqual([]);

  for (const file of ['state.json', 'state.json.last-good']) write(file, '');
  const assumed = await start({}, { mcpServers: [server] });
  expect(assumed.readDefaultsStateSync().enabledBuiltinMcpServers).toEqual([]);
  expect(list('managed')).toEqual([]);

  rmSync(path.join(home, 'state.json'));
  await start();
  expect(list('managed')).toEqual(['a']);
});

test("a new shipped skill never replaces the user's folder of the same name", async () => {
  const { home, write, read, start } = createHome();
  for (const name of ['linked', 'unnamed']) write(`shipped/skills/${name}/SKILL.md`, skill(name));
  write('managed/linked/SKILL.md', skill('mine'));
  symlinkSync(home, path.join(home, 'managed/linked/data'));
  write('managed/unnamed/SKILL.md', 'My notes');
  await start();
  expect(read('managed/linked/SKILL.md')).toBe(skill('mine'));
  expect(read('managed/unnamed/SKILL.md')).toBe('My notes');
});

test('an update that was cut off leaves the old version, and no rest', async () => {
  const { home, write, list, start } = createHome();
  const id = '00000000-0000-4000-8000-000000000000';
  write('shipped/skills/a-b/SKILL.md', skill('a-b'));
  await start();
  renameSync(path.join(home, 'managed/a-b'), path.join(home, `managed/.old-a-b-${id}`));
  write(`managed/.new-a-b-${id}/SKILL.md`, '---');
  await start();
  expect(list('managed')).toEqual(['a-b']);
});

test('an organisation that does not want "find-skills" has it removed, and gets it back', async () => {
  const { write, read, list, start } = createHome();
  write('shipped/skills/find-skills/SKILL.md', skill('find-skills'));
  await start();
  await start({}, { mode: 'remove' });
  expect(list('managed')).toEqual([]);
  expect(list('backups/find-skills')).toHaveLength(1);
  await start();
  expect(list('managed')).toEqual(['find-skills']);
  expect(list('backups/find-skills')).toEqual([]);

  write('managed/find-skills/SKILL.md', skill('find-skills', 'own: 1\n'));
  await start();
  await start({}, { mode: 'remove' });
  expect(read('managed/find-skills/SKILL.md')).toContain('own: 1');
  expect(JSON.parse(read('find-skills.json'))).toEqual({ migrationCompleted: true });
});

test('a removal of "find-skills" that a crash has cut off is finished or called off', async () => {
  for (const [mode, managed] of [
    ['remove', []],
    ['keep', ['find-skills']],
  ] as const) {
    const { write, read, list, start } = createHome();
    write('shipped/skills/find-skills/SKILL.md', skill('find-skills'));
    await start();
    const { managedDigest: digest, managedDirectoryId: directoryId } = JSON.parse(
      read('find-skills.json'),
    ) as Record<string, string>;
    const backupName = 'find-skills-00000000-0000-4000-8000-000000000000';
    const pendingRemoval = { backupName, digest, directoryId };
    write('find-skills.json', JSON.stringify({ migrationCompleted: false, pendingRemoval }));
    await start({}, { mode });
    expect(list('managed')).toEqual(managed);
    expect(list('backups/find-skills')).toHaveLength(1 - managed.length);
  }
});

test('the provisioning follows the mode, and repeats a failed run at the next change', async () => {
  const changes = new Emitter();
  const runs: string[] = [];
  let mode: FindSkillsMode = 'keep';
  let isWorking = false;
  let waits = 0;
  const stop = startBuiltinFindSkillsProvisioning({
    getBuiltinFindSkillsMode: () => mode,
    initializeBuiltinDefaults: async (getMode) => {
      runs.push(getMode());
      return isWorking;
    },
    waitForBuiltinDefaults: async () => {
      waits += 1;
    },
    onRuntimeChange: changes.on,
    onIdentityCalibrated: () => () => {},
    log: silentLogger,
  });
  await new Promise(setImmediate);
  isWorking = true;
  for (const next of ['keep', 'keep', 'remove'] as const) {
    mode = next;
    changes.emit();
    await new Promise(setImmediate);
  }
  expect([runs, waits]).toEqual([['keep', 'keep', 'remove'], 1]);
  stop();
  expect(changes.hasListeners).toBe(false);
});

test('a shipped skill has the version of its release, or else of its document', async () => {
  const { home, write } = createHome();
  const versionOf = (release?: string, document = skill('s', 'version: "3"\n')) => {
    rmSync(path.join(home, 's'), { recursive: true, force: true });
    write('s/SKILL.md', document);
    if (release !== undefined) write('s/.builtin-release.json', release);
    return readSkillVersion(path.join(home, 's'));
  };
  expect(await versionOf('{"version":"2","sha256":"ab"}')).toBe('2:ab');
  expect(await versionOf('{"version":2,"sha256":"ab"}')).toBe('3');
  expect(await versionOf()).toBe('3');
  expect(await versionOf('{')).toBeUndefined();
  expect(await versionOf(undefined, skill('s', 'version: 3\n'))).toBeUndefined();
});

test('the digest of a skill ignores the installation keys and what file managers and Python write', async () => {
  const { home, write } = createHome();
  const digest = () => digestSkillDirectory(path.join(home, 's'));
  expect(await digest()).toBeUndefined();
  write('s/SKILL.md', skill('s'));
  write('s/data/a.txt', 'a');
  const before = await digest();
  write('s/SKILL.md', skill('s', 'disabled: true\n'));
  write('s/data/.DS_Store', 'x');
  write('s/data/__pycache__/a.pyc', 'x');
  expect(await digest()).toBe(before);
  write('s/data/b.txt', '');
  expect(await digest()).not.toBe(before);
  symlinkSync('a.txt', path.join(home, 's/data/link'));
  expect(await digest()).toBeUndefined();
});

test('a snapshot with a damaged or doubtful record is rejected as a whole', async () => {
  const { home, read } = createHome();
  const file = path.join(home, 'snapshot.json');
  const metadata = { name: 'a', description: '', disabled: false, userInvocable: true };
  const record = {
    source: 'skills' as const,
    folderName: 'a',
    stamp: ['1', '2'] as [string, string],
    metadata,
    contentDigest: 'a'.repeat(64),
  };
  const isValid = async (...records: object[]): Promise<boolean> => {
    const snapshot = { appVersion: '1', sources: [], records: records as (typeof record)[] };
    await saveBuiltinSkillSnapshot(file, snapshot);
    return validEnvelope(JSON.parse(read('snapshot.json')));
  };
  expect(await isValid(record, { ...record, folderName: 'b' })).toBe(true);
  expect(validEnvelope({ ...JSON.parse(read('snapshot.json')), digest: 'x' })).toBe(false);
  expect(await isValid(record, record)).toBe(false);
  for (const change of [
    { stamp: ['1', '2', '3'] },
    { stamp: null },
    { folderName: '..' },
    { contentDigest: 'A'.repeat(64) },
  ]) {
    expect(await isValid({ ...record, ...change })).toBe(false);
  }
});

test('the development version of "pptx" retires only once every mode has the released one', () => {
  const product = {
    isIdentityMode: false,
    isProfileReady: true,
    excludedIds: [],
    runtimeModes: [{ sessionNamespace: 'standard' }],
  };
  const canRetire = (change: Partial<typeof product> | object = {}, main = ['pptx']) =>
    canRetireDevelopmentOfflinePptx({ main }, { ...product, ...change });
  expect(canRetire()).toBe(true);
  expect(canRetire({}, [])).toBe(false);
  for (const change of [
    { isIdentityMode: true },
    { isProfileReady: false },
    { excludedIds: ['pptx'] },
    { runtimeModes: [] },
    {
      runtimeModes: [
        ...product.runtimeModes,
        { sessionNamespace: 'shop', agentCustomization: { builtinSkills: ['pdf'] } },
      ],
    },
  ]) {
    expect(canRetire(change)).toBe(false);
  }
});
