import { symlinkSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import path from 'node:path';
import { expect, test } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import { markdown, salesKit, writeTree } from '../test/plugins.ts';
import {
  autoDiscoverConnectorsFromMcpJson,
  collectConnectorPreview,
  parseConnectors,
  readPluginMcpFile,
} from './connectors.ts';
import {
  listPluginCommands,
  validateAndCollectCommands,
  validateAndCollectSkills,
} from './declared-content.ts';
import {
  normalizePluginContentPathsForSdk,
  resolveDeclaredPluginPath,
  resolveSafePluginRelativePath,
} from './declared-paths.ts';
import { resolvePluginDocumentCandidatePath } from './document-links.ts';
import { buildPluginFileTree } from './file-tree.ts';
import { parsePluginFrontmatter, parseSkillMd } from './frontmatter.ts';
import { readPluginManifest } from './manifest.ts';
import { mergePluginMcpJsonWithUserConfig } from './merge-mcp-file.ts';
import { scanPluginCommands, scanPluginSkills } from './package-content.ts';
import { isSharedExtensionPackage } from './shared-package.ts';
import { readPluginPackageSkillDetail } from './skill-detail.ts';

const plugin = (files: Record<string, string | object> = salesKit()): string =>
  writeTree(temporaryDirectory(), files);

test('reads our manifest before the legacy one, and says what is wrong with an invalid one', async () => {
  const both = plugin({
    '.dovri-plugin/plugin.json': { name: 'ours' },
    '.claude-plugin/plugin.json': { name: 'legacy' },
  });
  expect(await readPluginManifest(both)).toEqual({ name: 'ours' });
  const failures: [Record<string, string | object>, string][] = [
    [{ 'README.md': '' }, 'Plugin package is missing plugin.json'],
    [{ '.claude-plugin/plugin.json': { name: '' } }, "plugin.json must contain a 'name' field"],
    [{ '.claude-plugin/plugin.json': '{"name":' }, 'Invalid plugin.json format'],
    [{ '.claude-plugin/plugin.json': '["name"]' }, 'Invalid plugin.json format'],
  ];
  for (const [files, message] of failures) {
    await expect(readPluginManifest(plugin(files))).rejects.toThrow(message);
  }
});

test.each([
  'skills/a/',
  '../a',
  'a/../../b',
  'C:\\a',
  'C:a',
  '/a',
  'a//b',
  '\\\\host\\a',
  ' ',
  'a\0b',
])('refuses the declared path %j', (declared) => {
  expect(() => resolveDeclaredPluginPath('/kit', declared, 'skills')).toThrow(
    `Invalid declared plugin skills path: ${declared}`,
  );
});

test('accepts declared paths in the forms that manifests use', () => {
  const resolve = (declared: string) => resolveDeclaredPluginPath('/kit', declared, 'skills');
  expect(resolve('.\\skills\\a')).toEqual({ fullPath: '/kit/skills/a', relativePath: 'skills/a' });
  expect(resolve('skills/./a')).toMatchObject({ fullPath: '/kit/skills/a' });
  const list = ['a', 'skills/a', './skills/a', 'other/a', './beside-the-folder', 7];
  const explicit = ['./skills/a', './skills/a', './skills/a', 'other/a', './beside-the-folder', 7];
  expect(normalizePluginContentPathsForSdk(list, 'skills')).toEqual({
    value: explicit,
    changed: true,
  });
  expect(normalizePluginContentPathsForSdk(explicit, 'skills').changed).toBe(false);
  expect(normalizePluginContentPathsForSdk('./skills/', 'skills').changed).toBe(false);
  expect(() => resolveSafePluginRelativePath('/kit', '../x')).toThrow('Invalid file path');
});

test('collects the declared content, and stops at the first entry that is missing', async () => {
  const kit = plugin({ ...salesKit(), 'extra/tool.md': markdown({ name: '"Tool"' }) });
  expect(await validateAndCollectSkills(kit, { skills: ['quotes', ' ', 3] })).toEqual([
    { name: 'quotes' },
  ]);
  const commands = { commands: ['follow-up.md', './extra/tool.md'] };
  expect(await validateAndCollectCommands(kit, commands)).toEqual([
    { name: 'follow-up' },
    { name: 'Tool' },
  ]);
  const forms = { commands: ['./commands/', './extra/tool.md', './extra/gone.md', '../x'] };
  const listed = await listPluginCommands(kit, forms);
  expect(listed.map(({ fileName }) => fileName)).toEqual(['follow-up.md', 'tool.md']);
  const failures: [unknown, string][] = [
    ['nothing', 'Plugin skill path not found: nothing'],
    ['./README.md', 'Plugin skill path is not a directory: ./README.md'],
    ['./commands', 'Plugin skill SKILL.md not found: ./commands'],
    ['../kit', 'Plugin package contains invalid declared path'],
  ];
  for (const [entry, message] of failures) {
    await expect(validateAndCollectSkills(kit, { skills: [entry] })).rejects.toThrow(message);
  }
  await expect(validateAndCollectCommands(kit, { commands: ['./skills'] })).rejects.toThrow(
    'Plugin command path is not a file: ./skills',
  );
});

test('reads frontmatter that is not valid YAML', () => {
  const text = [
    '---',
    'name: "a: b"',
    'description: |-',
    '  one',
    '    two',
    '',
    '  nested: no',
    'folded: >',
    '  one',
    '  two',
    "user-invocable: 'FALSE'",
    'argument-hint:',
    'argument_hint: ignored',
    '---',
    'body: no',
  ];
  for (const lineEnd of ['\n', '\r\n']) {
    expect(Object.fromEntries(parsePluginFrontmatter(text.join(lineEnd)))).toEqual({
      name: 'a: b',
      description: 'one\ntwo',
      folded: 'one two',
      'user-invocable': 'FALSE',
      'argument-hint': '',
      argument_hint: 'ignored',
    });
  }
  expect(parseSkillMd(text.join('\n'))).toMatchObject({ userInvocable: false, argumentHint: '' });
  expect(parseSkillMd(markdown({ 'user-invocable': 'no' })).userInvocable).toBe(true);
  expect(parseSkillMd('---\n---\nname: x').name).toBe('');
  expect(parsePluginFrontmatter('\n---\nname: x\n---').size).toBe(0);
});

test('lists the content of a package and leaves out what cannot be read', async () => {
  const kit = plugin({
    ...salesKit(),
    'skills/empty/notes.md': '',
    'skills/archive/SKILL.md': markdown({ description: 'Files things' }),
    'commands/notes.txt': '',
    '__MACOSX/x': '',
    '.DS_Store': '',
  });
  symlinkSync(path.join(kit, 'skills/quotes'), path.join(kit, 'skills/linked'));
  const skills = await scanPluginSkills(kit);
  expect(skills.map(({ name }) => name)).toEqual(['archive', 'quotes']);
  expect(await scanPluginSkills(kit, { followLinks: true })).toHaveLength(3);
  const [command, ...others] = await scanPluginCommands(kit);
  expect(command).toMatchObject({ name: 'follow-up', description: 'Writes a follow-up' });
  expect(others).toEqual([]);
  expect(await scanPluginSkills(path.join(kit, 'commands'))).toEqual([]);
  const tree = await buildPluginFileTree(kit);
  expect(tree).toContainEqual({ path: 'skills/quotes/SKILL.md', type: 'file' });
  expect(tree.some((entry) => /MACOSX|DS_Store|linked/.test(entry.path))).toBe(false);
});

test('finds connectors in the manifest or in the server file', async () => {
  expect(parseConnectors([{ id: 'crm', name: ' ' }, { name: 'x' }, 'y'])).toEqual([
    { id: 'crm', name: 'crm', required: false },
  ]);
  expect(parseConnectors([{ name: 'x' }])).toBeUndefined();
  for (const mcpServers of [{}, ['a'], undefined]) {
    const kit = plugin({ '.mcp.json': { mcpServers } });
    expect(await autoDiscoverConnectorsFromMcpJson(kit)).toBeUndefined();
  }
  const [crm, mail] = [{ command: 'crm' }, { url: 'https://mail' }];
  const packages: Record<string, object>[] = [
    { '.mcp.json': { crm, mail } },
    {
      '.mcp.json': { mcpServers: { mail } },
      '.claude-plugin/plugin.json': { mcpServers: { crm } },
    },
    {
      'servers.json': { crm, mail },
      '.claude-plugin/plugin.json': { mcpServers: './servers.json' },
    },
  ];
  for (const files of packages) {
    expect(await readPluginMcpFile(plugin(files))).toEqual({ mcpServers: { crm, mail } });
  }
  const connectors = [
    { id: 'mail', requiresSetup: true },
    { id: '0123456789abcdef0123' },
    { id: 'x', name: ' Calendar ' },
  ];
  expect(collectConnectorPreview({ connectors })).toEqual([
    { name: 'mail', requiresSetup: true },
    { name: 'Calendar', requiresSetup: false },
  ]);
});

test('resolves links in documents without leaving the plugin or the computer', () => {
  const resolve = (link: string, document = 'docs/guide.md', platform: NodeJS.Platform = 'linux') =>
    resolvePluginDocumentCandidatePath('/kit', document, link, { platform, homeDirectory: '/me' });
  expect(resolve('next%20step.md#top')).toBe('/kit/docs/next step.md');
  expect(resolve('~/notes.md')).toBe('/me/notes.md');
  expect(resolve('file:///etc/hosts')).toBe('/etc/hosts');
  expect(resolve('C:\\a\\..\\b.md')).toBe('C:\\b.md');
  expect(() => resolve('../../x.md')).toThrow('Plugin document path escapes plugin root');
  const invalid = ['', '#top', 'https://example.com/x', '\\\\host\\share\\x', '%zz', 'a%00b'];
  for (const link of invalid) {
    expect(() => resolve(link)).toThrow('Invalid plugin document path');
  }
  expect(() => resolve('file://host/share/x', 'a.md', 'win32')).toThrow('Invalid plugin document');
  expect(() => resolve('x.md', '/docs/a.md')).toThrow('Invalid plugin document path');
});

test("tells an organisation's packages from the user's", async () => {
  const cases: [Parameters<typeof isSharedExtensionPackage>[1], object, boolean][] = [
    ['skills', { 'notes.md': '' }, true],
    ['skills', { 'SKILL.md': markdown({ name: 'a' }) }, true],
    ['skills', { 'SKILL.md': markdown({ name: 'a', enterprise_id: '1' }) }, false],
    ['skills', { 'SKILL.md': markdown({ install_source: 'enterprise-market' }) }, false],
    ['plugins', salesKit(), true],
    ['plugins', salesKit({ dovriEnterprise: null }), false],
    ['plugins', { '.dovri-plugin/plugin.json': '{' }, false],
    ['plugins', { 'README.md': '' }, true],
  ];
  for (const [kind, files, isShared] of cases) {
    const directory = plugin(files as Record<string, string>);
    expect(await isSharedExtensionPackage(directory, kind, true)).toBe(isShared);
    expect(await isSharedExtensionPackage(directory, kind, false)).toBe(true);
  }
});

test('reads one skill of a package', async () => {
  const readText = async (file: string) =>
    file === 'skills/quotes/SKILL.md' ? markdown({ description: 'x' }, 'Body') : undefined;
  expect(await readPluginPackageSkillDetail({ readText }, 'quotes')).toMatchObject({
    name: 'quotes',
    markdown: 'Body\n',
  });
  await expect(readPluginPackageSkillDetail({ readText }, '../x')).rejects.toThrow(
    'Invalid skill folder name',
  );
  await expect(readPluginPackageSkillDetail({ readText }, 'x')).rejects.toThrow(
    'Skill not found: x',
  );
});

test("keeps the user's server entries and the plugin's guided setup", async () => {
  const kit = plugin({
    '.mcp.json': {
      other: 1,
      mcpServers: { crm: { command: 'new', _setup: { step: 1 } }, mail: {} },
    },
  });
  const own = {
    crm: { command: 'own', _setup: { step: 0 } },
    mail: { url: 'u', _setup: {} },
    x: {},
  };
  await mergePluginMcpJsonWithUserConfig(kit, own);
  const file = JSON.parse(await readFile(path.join(kit, '.mcp.json'), 'utf8')) as unknown;
  expect(file).toEqual({
    other: 1,
    mcpServers: { crm: { command: 'own', _setup: { step: 1 } }, mail: { url: 'u' } },
  });
});
