import { execFileSync } from 'node:child_process';
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import assert from 'node:assert/strict';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import { identityHash } from '#main/lib/data/paths/path-layout.ts';
import { assertIdentityFileAccess } from '#main/lib/data/workspaces/identity-file-access.ts';
import { silentLogger } from '#shared/logger.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { ActiveSkillDirectoryStore } from './active-skill-directories.ts';
import { type BuiltinSkillLists, builtinSkillLists } from './builtin-lists.ts';
import { BuiltinSkills } from './builtin-skills.ts';
import { listHostSkillCatalog } from './host-skill-catalog.ts';
import type { SkillPolicyMode } from './mode-skill-policy.ts';
import { SkillExtensions } from './market/skill-extensions.ts';
import { moveDirectoryWithLockRetry } from './move-directory.ts';
import { assertResourceTree, getSkillDirectorySignature } from './resource-tree.ts';
import { scanSkillsRoot } from './scan-skills-root.ts';
import {
  injectMetadataToSkillMd,
  parseFrontmatter,
  parseSkillMdStrict,
  stringifyFrontmatter,
  updateSkillMd,
} from './skill-document.ts';
import { SkillService } from '../skill-management/skill-service.ts';

function createHome(lists?: Partial<BuiltinSkillLists>) {
  const home = temporaryDirectory();
  const write = (file: string, text: string): void => {
    mkdirSync(path.dirname(path.join(home, file)), { recursive: true });
    writeFileSync(path.join(home, file), text);
  };
  const read = (file: string): string => readFileSync(path.join(home, file), 'utf8');
  const excluded: string[] = [];
  const modes: SkillPolicyMode[] = [{ sessionNamespace: 'standard' }];
  const activeDirectories = new ActiveSkillDirectoryStore();
  const extensions = new SkillExtensions();
  /** Maps the folders of the organisation's skills to their packages. */
  const organization = new Map<string, string>();
  /** Creates a new service, as after a restart. */
  const open = (): SkillService =>
    new SkillService({
      builtins: new BuiltinSkills({
        sourceDirectory: path.join(home, 'shipped'),
        managedDirectory: path.join(home, 'managed'),
        stateFile: path.join(home, 'state.json'),
        backupDirectory: path.join(home, 'backups'),
        findSkillsStateFile: path.join(home, 'find-skills.json'),
        excluded: () => excluded,
        lists: { ...builtinSkillLists, ...lists },
        platform: 'linux',
        log: silentLogger,
      }),
      personalDirectory: () => path.join(home, 'own'),
      modes: () => ({ runtimeModes: modes, sessionNamespace: modes[0]!.sessionNamespace }),
      activeDirectories,
      organizationSkills: {
        list: async () => organization,
        remove: async (folderName) => organization.delete(folderName),
      },
      extensions,
      hasEnterpriseMedia: () => false,
      shell: () => assert.fail('No dialog expected'),
      log: silentLogger,
    });
  const offered = async (skills = open()): Promise<string[]> =>
    (await skills.loadPlugins()).plugins.flatMap(({ skills: list = [] }) =>
      list.map(({ name }) => name),
    );
  const rest = { excluded, modes, activeDirectories, extensions, organization };
  return { home, write, read, open, offered, ...rest };
}

const skill = (name: string, body = 'Do it.'): string =>
  `---\nname: ${name}\ndescription: About ${name}\n---\n${body}\n`;

test('the strict parse reads the header and reports invalid documents by code', () => {
  const { header, body } = parseSkillMdStrict(
    '\n---\r\nname: "a\\nb"\ndescription: |\n  One\n  - two\nname_zh: 甲\nuser_invocable: FALSE\ndisabled: "true"\r\n---\r\nText\n---\nMore',
  );
  expect(header).toMatchObject({ name: 'a b', description: 'One - two', nameZh: '甲' });
  expect(header).toMatchObject({ userInvocable: false, disabled: false });
  expect(body).toBe('Text\n---\nMore');
  for (const [text, code] of [
    ['name: a', 'SKILL_MD_NO_FRONTMATTER'],
    ['---\nname: a\n', 'SKILL_MD_NO_FRONTMATTER'],
    ['---\n  \n---\n', 'SKILL_MD_NO_FRONTMATTER'],
    ['---\nname: [\n---\n', 'SKILL_MD_YAML_PARSE_ERROR'],
    // These would keep the parser busy for minutes, or end the process.
    [`---\nname: a\nlicense: ${'!a '.repeat(70_000)}\n---\n`, 'SKILL_MD_YAML_PARSE_ERROR'],
    [`---\nname: ${'['.repeat(10_000)}\n---\n`, 'SKILL_MD_YAML_PARSE_ERROR'],
    [`---\n${'- '.repeat(5000)}\n---\n`, 'SKILL_MD_YAML_PARSE_ERROR'],
    ['---\nname: 7\n---\n', 'SKILL_MD_MISSING_NAME'],
    ['---\nname: "  "\n---\n', 'SKILL_MD_MISSING_NAME'],
  ] as const) {
    expect(() => parseSkillMdStrict(text)).toThrow(code);
  }
});

test("a personal skill that links to another identity's skill is left out", async () => {
  const { home, write } = createHome();
  const foreign = `identities/${identityHash('somebody else')}/skills/theirs`;
  write(`${foreign}/SKILL.md`, skill('theirs'));
  write('own/mine/SKILL.md', skill('mine'));
  symlinkSync(path.join(home, foreign), path.join(home, 'own/theirs'));
  const assertFileAccess = (file: string) =>
    assertIdentityFileAccess(file, 'local-artifact', [home]);
  const skills = await runWithTestIdentity(() =>
    scanSkillsRoot(path.join(home, 'own'), { assertFileAccess, log: silentLogger }),
  );
  expect(skills.map(({ name }) => name)).toEqual(['mine']);
});

test('examples are loaded by folder name, and an invalid name gives the generic one', async () => {
  const { write, open } = createHome();
  write('own/mine/SKILL.md', skill('mine'));
  write('own/mine/.skill-metadata.yaml', 'examples: [{ id: a }, { id: b }]');
  const options = { language: 'en', maxExamples: 1 };
  expect(await open().loadSkillExamples('mine', options)).toEqual({
    skillName: 'mine',
    examples: [{ id: 'a', title: 'a', description: '', prompt: '' }],
    isFallback: false,
  });
  expect(await open().loadSkillExamples('../own/mine', options)).toMatchObject({
    isFallback: true,
  });
});

test("a builtin skill's switch leaves the user's own skill of that folder alone", async () => {
  const { write, open } = createHome();
  write('shipped/docx/SKILL.md', skill('docx'));
  write('own/docx/SKILL.md', skill('my-docx'));
  const skills = open();
  await skills.setSkillDisabled('docx', true, 'builtin');
  expect(await skills.list()).toMatchObject([
    { name: 'my-docx', disabled: false },
    { name: 'docx', disabled: true },
  ]);
});

test('switching a skill off and on changes nothing else in its document', async () => {
  const { home, write, read } = createHome();
  const text = `---\n# mine\nname: a\ndescription: ${'long '.repeat(40)}end\nown_key: [1, 2]\n---\n\nText\n`;
  write('SKILL.md', text);
  await updateSkillMd(home, { disabled: true });
  expect(parseSkillMdStrict(read('SKILL.md')).header.disabled).toBe(true);
  await updateSkillMd(home, { disabled: undefined });
  expect(read('SKILL.md')).toBe(text.replace('[1, 2]', '[ 1, 2 ]'));

  const chinese = '---\nname: 周报\n---\n先列出本周完成的工作。\n';
  writeFileSync(path.join(home, 'SKILL.md'), `\uFEFF${chinese}`, 'utf16le');
  await updateSkillMd(home, { disabled: undefined });
  expect(read('SKILL.md')).toBe(chinese);
});

test("the user's changes to builtin skills survive restarts and updates", async () => {
  const { write, read, open, offered, home } = createHome();
  for (const name of ['kept', 'changed', 'off', 'gone'])
    write(`shipped/${name}/SKILL.md`, skill(name));
  expect(await offered()).toEqual(['changed', 'gone', 'kept', 'off']);

  const skills = open();
  await skills.setSkillDisabled('off', true);
  expect(await skills.disableBuiltin('gone')).toBe(true);
  expect(await skills.disableBuiltin('gone')).toBe(false);
  write('managed/changed/SKILL.md', skill('changed', 'My way.'));
  expect(await offered()).toEqual(['changed', 'kept']);

  for (const name of ['kept', 'changed', 'off', 'gone', 'new']) {
    write(`shipped/${name}/SKILL.md`, skill(name, 'Do it better.'));
  }
  expect(await offered()).toEqual(['changed', 'kept', 'new']);
  expect(read('managed/kept/SKILL.md')).toContain('better');
  expect(read('managed/off/SKILL.md')).toContain('better');
  expect(read('managed/changed/SKILL.md')).toContain('My way.');

  const later = open();
  await later.enableBuiltin('gone');
  await later.enableBuiltin('off');
  expect(await offered(later)).toEqual(['changed', 'gone', 'kept', 'new', 'off']);
  expect(readdirSync(path.join(home, 'managed')).filter((name) => name.startsWith('.'))).toEqual(
    [],
  );

  // Without readable state the user's removals are unknown, so nothing is reinstalled.
  await later.disableBuiltin('gone');
  write('state.json', '{');
  expect(await offered()).toEqual(['changed', 'kept', 'new', 'off']);
});

test('a skill whose copy was not recorded before the application ended is still kept up to date', async () => {
  const { home, write, read, offered } = createHome();
  write('shipped/a/SKILL.md', skill('a'));
  await offered();
  rmSync(path.join(home, 'state.json'));
  await offered();
  write('shipped/a/SKILL.md', skill('a', 'Do it better.'));
  await offered();
  expect(read('managed/a/SKILL.md')).toContain('better');
});

test('a skill that was written by hand needs no quotes for its texts', async () => {
  const { write, read, open } = createHome();
  const hints = "argument-hint: [month] [year]\nlicense: 'Ann's'\ntags:\n  - a\n";
  const text = 'Writes reports. Use when: the user\n  wants "numbers"';
  write('own/report/SKILL.md', `---\nname: report\n${hints}description: ${text}\n---\nDo it.\n`);
  const skills = open();
  const description = 'Writes reports. Use when: the user wants "numbers"';
  const expected = { name: 'report', description, argumentHint: '[month] [year]' };
  expect(await skills.list()).toMatchObject([{ ...expected, disabled: false }]);
  await skills.setSkillDisabled('report', true);
  expect(await skills.list()).toMatchObject([{ ...expected, disabled: true }]);
  const { data } = parseFrontmatter(read('own/report/SKILL.md'));
  expect(data).toMatchObject({ license: "Ann's", tags: ['a'] });
});

test('invalid skill folders are skipped without affecting the others', async () => {
  const { home, write, offered, excluded } = createHome();
  write('shipped/docx/SKILL.md', skill('docx'));
  write('shipped/hidden/SKILL.md', skill('hidden'));
  write('own/good/SKILL.md', skill('good'));
  write('own/docx/SKILL.md', skill('docx', 'Mine.'));
  write('own/broken/SKILL.md', '---\nname: [\n---\n');
  write('own/large/SKILL.md', skill('large', 'x'.repeat(1024 * 1024)));
  write('own/bomb/SKILL.md', `---\na: &a [x, x]\n${bomb()}name: bomb\n---\n`);
  write('own/empty/notes.txt', '');
  write('secret/SKILL.md', skill('secret'));
  mkdirSync(path.join(home, 'own/linked'));
  symlinkSync(path.join(home, 'secret/SKILL.md'), path.join(home, 'own/linked/SKILL.md'));
  symlinkSync(path.join(home, 'secret'), path.join(home, 'own/outside'));
  symlinkSync(home, path.join(home, 'own/everything'));
  mkdirSync(path.join(home, 'own/pipe'));
  execFileSync('mkfifo', [path.join(home, 'own/pipe/SKILL.md')]);
  excluded.push('hidden');
  expect(await offered()).toEqual(['docx', 'good', 'secret']);
});

test('a linked skill grants no read access outside the skills root', async () => {
  const { home, write, open, activeDirectories } = createHome();
  write('elsewhere/SKILL.md', skill('linked'));
  mkdirSync(path.join(home, 'own'));
  symlinkSync(path.join(home, 'elsewhere'), path.join(home, 'own/linked'));
  await open().activate('chat', 'linked');
  expect(activeDirectories.getDirectories('chat')).toEqual([]);
});

test('the legacy pages skill is hidden once the app skill has all its workflows', async () => {
  const { write, offered } = createHome();
  for (const name of ['nk-app', 'nk-pages']) write(`shipped/${name}/SKILL.md`, skill(name));
  expect(await offered()).toEqual(['nk-app', 'nk-pages']);
  write('managed/nk-app/flows/nk-pages/WORKFLOW.md', 'Steps');
  for (const file of ['WORKFLOW.md', 'references/app-builder.md', 'references/app-ask.md']) {
    write(`managed/nk-app/flows/ruzidedid-app/${file}`, 'Steps');
  }
  expect(await offered()).toEqual(['nk-app']);
});

test('the legacy pages skill stays for a mode that requires it', async () => {
  const { write, open, modes, excluded } = createHome();
  for (const name of ['nk-app', 'nk-pages']) write(`shipped/${name}/SKILL.md`, skill(name));
  const isHidden = () => open().isSkillHidden('nk-pages', true);
  expect(await isHidden()).toBe(true);
  modes.push({ sessionNamespace: 'shop', agentCustomization: { builtinSkills: ['nk-pages'] } });
  expect(await isHidden()).toBe(false);
  modes.pop();
  excluded.push('nk-app');
  expect(await isHidden()).toBe(false);
});

test('the builtin lists hide skills from everyone, from the screens, or on other platforms', async () => {
  const { write, open, offered } = createHome({
    hidden: ['hidden'],
    uiHidden: ['quiet'],
    platformSpecific: { mac: 'darwin', linux: 'linux' },
  });
  for (const name of ['hidden', 'quiet', 'mac', 'linux'])
    write(`shipped/${name}/SKILL.md`, skill(name));
  expect(await offered()).toEqual(['linux', 'quiet']);
  expect(await open().listVisible()).toMatchObject([{ name: 'linux' }]);
  expect(await open().listBuiltin()).toMatchObject([{ name: 'linux' }]);
  const catalog = await listHostSkillCatalog(await open().list(), undefined, ['quiet']);
  expect(catalog.map((entry) => entry.visibleInUi)).toEqual([true, false]);
});

test('an unreadable skills root counts as empty, unless a complete read is required', async () => {
  const { write, offered, open } = createHome();
  write('shipped/docx/SKILL.md', skill('docx'));
  write('own', 'a file in place of the folder');
  await expect(open().list({ requireCompleteRead: true })).rejects.toThrow('ENOTDIR');
  expect(await offered()).toEqual(['docx']);
});

test('a profile adds builtin skills but cannot replace those of the main source', async () => {
  const { home, write, read } = createHome();
  write('shipped/a/SKILL.md', skill('a', 'Main'));
  for (const name of ['a', 'b']) write(`profile/${name}/SKILL.md`, skill(name, 'Profile'));
  await new BuiltinSkills({
    sourceDirectory: path.join(home, 'shipped'),
    profileSourceDirectories: [path.join(home, 'profile')],
    managedDirectory: path.join(home, 'managed'),
    stateFile: path.join(home, 'state.json'),
    backupDirectory: path.join(home, 'backups'),
    findSkillsStateFile: path.join(home, 'find-skills.json'),
    excluded: () => [],
    log: silentLogger,
  }).waitForBuiltinDefaults();
  expect(read('managed/a/SKILL.md')).toContain('Main');
  expect(read('managed/b/SKILL.md')).toContain('Profile');
});

function bomb(): string {
  const names = 'abcdefghi';
  return Array.from(names.slice(1), (name, index) => {
    const before = `*${names[index]}`;
    return `${name}: &${name} [${Array(9).fill(before).join(', ')}]\n`;
  }).join('');
}

test('a mode that lists its builtin skills gets only those', async () => {
  const { write, offered, modes } = createHome();
  for (const name of ['docx', 'pdf']) write(`shipped/${name}/SKILL.md`, skill(name));
  write('own/mine/SKILL.md', skill('mine'));
  modes.unshift({ sessionNamespace: 'shop', agentCustomization: { builtinSkills: ['pdf', 'x'] } });
  expect(await offered()).toEqual(['mine', 'pdf']);
  modes.shift();
  expect(await offered()).toEqual(['mine', 'docx', 'pdf']);
});

test('deletion removes one user skill and rejects unsafe folder names', async () => {
  const { home, write, open } = createHome();
  write('own/a/SKILL.md', skill('a'));
  write('own/b/SKILL.md', skill('b'));
  write('managed/c/SKILL.md', skill('c'));
  const skills = open();
  for (const name of ['', '.', '..', '../managed', 'a/../b', '/', 'a\\b', 'a\0', 'a.', 'C:']) {
    await expect(skills.deleteUserSkill(name)).rejects.toThrow('Invalid skill folder name');
  }
  await expect(skills.deleteUserSkill('d')).rejects.toThrow('Skill not found: d');
  await skills.deleteUserSkill('a');
  expect((await skills.list()).map(({ name }) => name)).toEqual(['b', 'c']);
  expect(existsSync(path.join(home, 'own/a'))).toBe(false);
  rmSync(path.join(home, 'own'), { recursive: true });
  expect((await skills.list()).map(({ name }) => name)).toEqual(['c']);
});

test("a user's skill in the folder of all accounts can be removed, and stays in the backups", async () => {
  const { home, write, open } = createHome();
  write('shipped/docx/SKILL.md', skill('docx'));
  write('managed/mine/SKILL.md', skill('mine'));
  const skills = open();
  await skills.deleteUserSkill('mine');
  await expect(skills.deleteUserSkill('docx')).rejects.toThrow('Skill not found: docx');
  expect((await skills.list()).map(({ name }) => name)).toEqual(['docx']);
  const [backup = ''] = readdirSync(path.join(home, 'backups/edited-builtins'));
  expect(existsSync(path.join(home, 'backups/edited-builtins', backup, 'SKILL.md'))).toBe(true);
});

test('renaming a skill preserves its other keys and its body', () => {
  const text = '\n---\r\nname: old\nskill_id: "7"\nown: [1]\n---\r\n\nText\n---\nMore';
  const renamed = injectMetadataToSkillMd(text, 'new', 'x: "y" '.repeat(30));
  expect(parseFrontmatter(renamed)).toEqual({
    data: { name: 'new', description: 'x: "y" '.repeat(30), skill_id: '7', own: [1] },
    content: '\nText\n---\nMore',
  });
  expect(parseSkillMdStrict(injectMetadataToSkillMd('Only text', 'a')).body).toBe('\nOnly text');
  const broken = '---\nname: [\n---\nText';
  expect(parseFrontmatter(broken)).toEqual({ data: {}, content: broken });
  expect(() => parseFrontmatter(broken, { throwOnError: true })).toThrow(/flow/i);
  expect(stringifyFrontmatter('Text', {})).toBe('Text');
});

test('loaded skills and their aliases are tracked per conversation', async () => {
  const { home, write, open, activeDirectories } = createHome();
  write('own/a/SKILL.md', skill('first'));
  write('own/b/SKILL.md', skill('second'));
  await open().activate('chat', 'first');
  await open().activate('chat', 'missing');
  const directory = path.join(home, 'own/a');
  expect(activeDirectories.getDirectories('chat')).toEqual([directory]);

  const link = (name: string, target: string): string => {
    symlinkSync(path.join(home, target), path.join(home, name));
    return path.join(home, name);
  };
  const [good, turned] = [link('good', 'own/a'), link('turned', 'own/b')];
  for (const alias of [good, turned, path.join(home, 'missing')]) {
    activeDirectories.registerAlias('chat', alias, directory);
  }
  activeDirectories.registerAlias('chat', path.join(home, 'own/b'), path.join(home, 'own/b'));
  expect(activeDirectories.getReadonlyAliases('chat')).toEqual([good]);
});

test('signatures follow content and execute bits, and bundle limits are enforced', async () => {
  const { home, write } = createHome();
  write('s/SKILL.md', skill('s'));
  write('s/run.sh', 'echo');
  const directory = path.join(home, 's');
  const sign = (overrides?: Map<string, Uint8Array>) =>
    getSkillDirectorySignature(directory, overrides);
  const before = await sign();
  utimesSync(path.join(directory, 'run.sh'), 1, 1);
  expect(await sign()).toBe(before);
  expect(await sign(new Map([['run.sh', Buffer.from('ls')]]))).not.toBe(before);
  chmodSync(path.join(directory, 'run.sh'), 0o755);
  expect(await sign()).not.toBe(before);

  await assertResourceTree(directory);
  write('s/large', '');
  truncateSync(path.join(directory, 'large'), 130 * 1024 * 1024);
  await expect(assertResourceTree(directory)).rejects.toThrow('exceeds limit');
  rmSync(path.join(directory, 'large'));
  symlinkSync(directory, path.join(directory, 'loop'));
  await expect(sign()).rejects.toThrow('directory cycle');
  await expect(assertResourceTree(directory)).rejects.toThrow('symbolic link');
});

test('a move is retried while files are held open', async () => {
  const failures = ['EBUSY', 'EPERM', 'EACCES'];
  const move = vi.fn<() => Promise<void>>(async () => {
    const code = failures.pop();
    if (code) throw Object.assign(new Error(code), { code });
  });
  const retry = { retryDelayMs: 1, move };
  await moveDirectoryWithLockRetry('a', 'b', retry);
  expect(move).toHaveBeenCalledTimes(4);
  failures.push('EBUSY', 'EBUSY', 'EBUSY', 'EBUSY');
  await expect(moveDirectoryWithLockRetry('a', 'b', retry)).rejects.toThrow('EBUSY');
  failures.push('ENOSPC');
  await expect(moveDirectoryWithLockRetry('a', 'b', retry)).rejects.toThrow('ENOSPC');
});

test('the host catalogue lists the enabled builtin skills', async () => {
  const { write, open } = createHome();
  for (const name of ['b', 'a', 'off']) write(`shipped/${name}/SKILL.md`, skill(name));
  write('own/mine/SKILL.md', skill('mine'));
  const skills = open();
  await skills.setSkillDisabled('off', true);
  const installed = await skills.list();
  const catalog = await listHostSkillCatalog(installed);
  expect(catalog.map(({ id }) => id)).toEqual(['host:a', 'host:b']);
  expect(catalog[0]).toMatchObject({ runtimeName: 'a', description: 'About a' });
  expect(await listHostSkillCatalog(installed, () => new Set(['host:b']))).toHaveLength(1);
});

test("the organisation's skills are offered until it takes them away", async () => {
  const { home, write, open, offered, organization } = createHome();
  write('own/mine/SKILL.md', skill('mine'));
  for (const name of ['theirs', 'expired']) write(`organization/${name}/SKILL.md`, skill(name));
  organization.set('theirs', path.join(home, 'organization/theirs'));
  expect(await offered()).toEqual(['mine', 'theirs']);
  await open().deleteUserSkill('theirs');
  expect(await offered()).toEqual(['mine']);

  // A copy that somebody has put among the user's own skills has lost its lease.
  write('own/stray/SKILL.md', skill('stray').replace('\n---', '\nenterprise_id: 7\n---'));
  await expect(open().deleteUserSkill('stray')).rejects.toThrow('managed by an organisation');
});

test('the display list names every skill once, in the language of the interface', async () => {
  const { write, open, extensions } = createHome({ uiHidden: ['quiet'] });
  for (const name of ['a', 'b', 'c', 'quiet']) write(`shipped/${name}/SKILL.md`, skill(name));
  write('own/mine/SKILL.md', skill('mine').replace('\n---', '\ndescription_zh: 我的\n---'));
  const skills = open();
  await skills.disableBuiltin('a');
  await skills.setSkillDisabled('b', true);
  const builtin = { source: 'builtin' };
  expect(await skills.getAllSkillsForDisplay('zh')).toEqual([
    { ...builtin, name: 'a', description: 'About a', status: 'not_enabled' },
    { ...builtin, name: 'b', description: 'About b', status: 'disabled' },
    { ...builtin, name: 'c', description: 'About c', status: 'enabled' },
    { source: 'user', name: 'mine', description: '我的', status: 'enabled' },
  ]);
  expect(await skills.isBuiltinSkillEnabled('a')).toBe(false);
  const stop = extensions.register({
    filterByOrganization: async (list) => list.filter(({ name }) => name !== 'c'),
  });
  expect((await skills.getAllSkillsForDisplay('en')).map(({ name }) => name)).not.toContain('c');
  stop();
  expect((await skills.getAllSkillsForDisplay('en')).map(({ name }) => name)).toContain('c');
});

test('an agent may manage what its mode offers', async () => {
  const { write, open, modes, excluded } = createHome({
    mediaGeneration: { standard: ['images'], enterprise: ['company-images'] },
  });
  for (const name of ['pdf', 'docx', 'images', 'company-images', 'out']) {
    write(`shipped/${name}/SKILL.md`, skill(name));
  }
  write('own/mine/SKILL.md', skill('mine'));
  excluded.push('out');
  const agentCustomization = { builtinSkills: ['pdf', 'images', 'company-images', 'out'] };
  modes.push({ id: 'shop', sessionNamespace: 'shop', agentCustomization });
  const { userSkills, builtinSkills } = await open().getAgentManageableSkills('shop');
  expect(userSkills.map(({ name }) => name)).toEqual(['mine', 'images', 'pdf']);
  expect(builtinSkills.map(({ name }) => name)).toEqual(['images', 'pdf']);
  await expect(open().getAgentManageableSkills('gone')).rejects.toThrow(
    'Caller session app mode unavailable',
  );
});

test('updating or disabling a builtin skill backs up the edited copy', async () => {
  const { home, write, read, open, excluded } = createHome();
  write('shipped/a/SKILL.md', skill('a'));
  const skills = open();
  await skills.list();
  const update = () => runWithTestIdentity(() => skills.updateBuiltin('a'));
  const folder = 'backups/edited-builtins';
  const backups = () =>
    readdirSync(path.join(home, folder)).map((name) => read(`${folder}/${name}/SKILL.md`));
  await update();
  expect(existsSync(path.join(home, folder))).toBe(false);
  write('managed/a/SKILL.md', skill('a', 'My way.'));
  await update();
  expect(read('managed/a/SKILL.md')).toContain('Do it.');
  expect(backups()).toEqual([skill('a', 'My way.')]);
  write('managed/a/SKILL.md', skill('a', 'My other way.'));
  await skills.disableBuiltin('a');
  expect(backups().toSorted()).toEqual([skill('a', 'My other way.'), skill('a', 'My way.')]);
  excluded.push('a');
  await expect(update()).rejects.toThrow(/not available|不提供/);
});
