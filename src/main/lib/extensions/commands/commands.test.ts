import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { LocalIdentityPhaseRestrictionError } from '#main/auth/identity/phase-restriction.ts';
import { silentLogger } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { listAgentDefinitions } from './agent-definitions.ts';
import { BuiltinCommands, commandsEnabledByDefault } from './builtin-commands.ts';
import { expandCommandTemplate, parseCommandDocument } from './command-document.ts';

function createCommands(files: Record<string, string>) {
  const home = temporaryDirectory();
  const builtinDirectory = path.join(home, 'builtin');
  const userDirectory = path.join(home, 'user');
  mkdirSync(path.join(builtinDirectory, 'folder.md'), { recursive: true });
  for (const [name, text] of Object.entries(files)) {
    writeFileSync(path.join(builtinDirectory, name), text);
  }
  const open = (getDirectory = () => userDirectory) =>
    new BuiltinCommands({
      builtinDirectory,
      userDirectory: getDirectory,
      enabledByDefault: ['a.md'],
      log: silentLogger,
    });
  return { builtinDirectory, userDirectory, open };
}

test('a command shows its frontmatter, and its file name where that names nothing', async () => {
  const { open } = createCommands({
    'a.md': 'Do it.',
    'b.md': '---\nname: Z\ndescription: Does it\ndescription_zh: 做\n---\nDo it.',
    'c.md': '---\nname: 7\ndescription: [x]\n---\nDo it.',
    'broken.md': '---\nname: [\n---\nDo it.',
    'notes.txt': '',
  });
  await open().enable('a.md');
  const commands = await open().scanBuiltinCommands();
  expect(commands).toEqual([
    { name: 'a', description: '', fileName: 'a.md', enabled: true },
    { name: 'broken', description: '', fileName: 'broken.md', enabled: false },
    { name: 'c', description: '', fileName: 'c.md', enabled: false },
    { name: 'Z', description: 'Does it', descriptionZh: '做', fileName: 'b.md', enabled: false },
  ]);
  await expect(open().enable('../b.md')).rejects.toThrow('Invalid command file name');
});

test('new commands are enabled once, and never where identities are isolated', async () => {
  const { open, userDirectory, builtinDirectory } = createCommands({ 'a.md': 'A', 'b.md': 'B' });
  const closed = open(() => {
    throw new LocalIdentityPhaseRestrictionError('commands.legacySharedStorage');
  });
  const state = { initializedBuiltinCommands: [] as string[] };
  expect(await closed.enableBuiltinCommands(state)).toEqual([]);
  expect(await closed.scanBuiltinCommands()).toEqual([]);

  const added = await open().enableBuiltinCommands(state);
  expect(added.toSorted()).toEqual(['a.md', 'b.md']);
  expect(readdirSync(userDirectory)).toEqual(['a.md']);
  rmSync(path.join(userDirectory, 'a.md'));
  writeFileSync(path.join(builtinDirectory, 'c.md'), 'C');
  const later = await open().enableBuiltinCommands({ initializedBuiltinCommands: added });
  expect(later).toEqual(['c.md']);
  expect(readdirSync(userDirectory)).toEqual([]);
});

test.for([
  ['Translate $ARGUMENTS.', ' "a b" $1 ', 'Translate "a b" $1.'],
  ['Flag invoices above $5,000.', 'march.xlsx', 'Flag invoices above $5,000.\n\nmarch.xlsx'],
  ['Summarise.', 'report.md', 'Summarise.\n\nreport.md'],
  ['Summarise.', ' ', 'Summarise.'],
  ['$ARGUMENTSX $&', 'x', '$ARGUMENTSX $&\n\nx'],
] as const)('%j with %j becomes %j', ([body, words, prompt]) => {
  expect(expandCommandTemplate(body, words)).toBe(prompt);
});

test('the shipped commands are complete', () => {
  const directory = path.resolve('resources/commands');
  const names = readdirSync(directory);
  expect(names).toEqual(expect.arrayContaining([...commandsEnabledByDefault]));
  for (const name of names) {
    const command = parseCommandDocument(readFileSync(path.join(directory, name), 'utf8'));
    expect(`${command.name}.md`).toBe(name);
    expect(command).toMatchObject({
      description: expect.any(String),
      descriptionZh: expect.any(String),
      argumentHint: expect.any(String),
      body: expect.stringContaining('$ARGUMENTS'),
    });
  }
});

test('agent definitions are listed without the invalid ones', async () => {
  const directory = temporaryDirectory();
  expect(await listAgentDefinitions(path.join(directory, 'missing'))).toEqual([]);
  writeFileSync(
    path.join(directory, 'b.md'),
    '---\ndescription: Audits\ntools: Read, Bash\n---\nGo',
  );
  writeFileSync(path.join(directory, 'a.md'), '---\nname: A\n---\nNo description');
  expect(await listAgentDefinitions(directory)).toEqual([
    { name: 'b', description: 'Audits', tools: ['Read', 'Bash'], prompt: 'Go', source: 'user' },
  ]);
});
