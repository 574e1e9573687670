import { existsSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import type { ModelExecutionHarness } from '#shared/models/session-route.ts';
import { eventually } from '#test/eventually.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import type { PreparedPlugins } from './plugin-runtime.ts';
import { createTestPluginRuntime, kitFiles, skillText, writeFiles } from './test/plugin-fixture.ts';

function listSkills({ contributions }: Pick<PreparedPlugins, 'contributions'>) {
  return contributions.plugins.flatMap(({ skills = [] }) => skills);
}

function start() {
  const fixture = createTestPluginRuntime();
  const prepare = (harness: ModelExecutionHarness) =>
    runWithTestIdentity(() => fixture.runtime.prepare(harness));
  writeFiles(path.join(fixture.pluginsDir, 'kit'), kitFiles);
  writeFiles(path.join(fixture.skillsDir, 'minutes'), {
    'SKILL.md': skillText('minutes', 'Writes minutes'),
  });
  return { ...fixture, prepare };
}

test('each engine gets the skills, commands and agents of a plugin, and none of its connectors', async () => {
  const { prepare, pluginsDir } = start();
  const native = await prepare('dovri-cli');
  const [kit] = native.contributions.plugins.slice(1);
  expect(kit).toMatchObject({ name: 'kit', agents: { 'kit:critic': { prompt: 'Be strict.' } } });
  expect(kit).not.toHaveProperty('mcpServers');
  expect(kit?.commands?.[0]?.expand('Ada')).toBe('Greet the customer "Ada" by name.');
  expect(native.preparation.commandTransport).toBe('harness-native');
  expect(listSkills(native)).toMatchObject([
    { name: 'minutes' },
    { name: 'kit:letters', pluginRoot: path.join(pluginsDir, 'kit') },
  ]);
  const { skillId } = native.preparation.launchPlan!.snapshot.skills[0]!;
  expect(native.describeSkills([skillId])).toContain('"runtimeName":"kit:letters"');
  expect(() => native.describeSkills(['gone'])).toThrow('binding is unavailable: gone');
  const receipts = native.preparation.launchPlan?.receipts;
  expect(receipts?.filter(({ state }) => state === 'excluded')).toHaveLength(2);

  const projected = await prepare('opencode');
  const [, letters] = listSkills(projected);
  expect(letters).toMatchObject({ name: 'kit-letters', aliases: ['kit:letters'] });
  expect(readFileSync(letters!.file, 'utf8')).toContain('name: kit-letters');
  expect(existsSync(path.join(letters!.pluginRoot!, 'template.txt'))).toBe(true);
  expect(existsSync(path.join(letters!.pluginRoot!, '.mcp.json'))).toBe(false);
  const manifest = path.join(letters!.pluginRoot!, '.claude-plugin/plugin.json');
  expect(readFileSync(manifest, 'utf8')).not.toContain('crm');
  expect(projected.compileCommand('/kit:cmd  Ada and Bob ')).toBe(
    'Greet the customer "Ada and Bob" by name.',
  );
});

test('an edit is there for the next turn, and without one nothing is read again', async () => {
  const { prepare, pluginsDir, skillsDir, visibility, countSkillReads } = start();
  const first = await prepare('dovri-cli');
  const second = await prepare('dovri-cli');
  expect(second.signature).toBe(first.signature);
  expect(countSkillReads()).toBe(1);
  visibility.key = 'a lease has ended';
  await prepare('dovri-cli');
  expect(countSkillReads()).toBe(2);

  writeFileSync(path.join(skillsDir, 'minutes/SKILL.md'), skillText('minutes', 'Writes protocols'));
  const edited = await prepare('dovri-cli');
  expect(listSkills(edited)[0]?.description).toBe('Writes protocols');
  expect(edited.signature).not.toBe(first.signature);

  const before = await prepare('codex');
  const letters = path.join(pluginsDir, 'kit/skills/letters/SKILL.md');
  writeFileSync(letters, skillText('letters', 'Writes letters', 'Be polite.'));
  const after = await prepare('codex');
  expect(readFileSync(listSkills(after)[1]!.file, 'utf8')).toContain('Be polite.');
  // The turn that began before the edit keeps what it has.
  expect(readFileSync(listSkills(before)[1]!.file, 'utf8')).toContain('Use the template');
});

test('what could not be read is read again in the next turn', async () => {
  const { prepare, failures } = start();
  failures.skills = true;
  expect((await prepare('dovri-cli')).contributions.errorCount).toBe(1);
  failures.skills = false;
  expect(listSkills(await prepare('dovri-cli'))[0]?.name).toBe('minutes');
});

test('documents that are not valid YAML are read as other applications read them', async () => {
  const { prepare, pluginsDir } = start();
  writeFiles(path.join(pluginsDir, 'published'), {
    '.claude-plugin/plugin.json': {
      name: 'published',
      skills: './skills/',
      commands: ['./more/b.md'],
    },
    'commands/a.md': '---\nargument-hint: [number] [urgency]\n---\nReview $ARGUMENTS',
    'more/b.md': 'Close $ARGUMENTS',
    'agents/critic.md':
      '---\ndescription: Reviews. Example: user: "Check"\ntools: Read\n---\nBe strict.',
    'skills/audit/SKILL.md': skillText('audit', 'Audits. Use when: asked to'),
  });
  for (const harness of ['dovri-cli', 'opencode'] as const) {
    const { contributions } = await prepare(harness);
    expect(contributions.errorCount).toBe(0);
    const published = contributions.plugins.find(({ name }) => name === 'published');
    expect(published?.commands?.map(({ expand }) => expand('7'))).toEqual(['Review 7', 'Close 7']);
    expect(published?.agents).toMatchObject({ 'published:critic': { tools: ['Read'] } });
    expect(published?.skills?.[0]?.description).toBe('Audits. Use when: asked to');
  }
});

test('commands and agents can have any encoding', async () => {
  const { prepare, pluginsDir } = start();
  const [command, agent] = ['commands/cmd.md', 'agents/critic.md'].map((file) =>
    path.join(pluginsDir, 'kit', file),
  ) as [string, string];
  writeFileSync(command, '\uFEFF---\ndescription: Prüft\n---\nPrüfe $ARGUMENTS', 'utf16le');
  // "请严格审查合同条款" in GB18030.
  const prompt = Buffer.from('c7ebd1cfb8f1c9f3b2e9bacfcdacccf5bfee', 'hex');
  writeFileSync(agent, Buffer.concat([Buffer.from('---\ndescription: Reviews\n---\n'), prompt]));
  const { contributions } = await prepare('dovri-cli');
  const kit = contributions.plugins.find(({ name }) => name === 'kit');
  expect(kit?.commands?.[0]?.expand('alles')).toBe('Prüfe alles');
  expect(kit?.agents).toMatchObject({ 'kit:critic': { prompt: '请严格审查合同条款' } });
});

test('a broken plugin is counted, and the others stay', async () => {
  const { prepare, pluginsDir } = start();
  writeFiles(path.join(pluginsDir, 'broken'), { '.claude-plugin/plugin.json': '[]' });
  writeFiles(path.join(pluginsDir, 'climbing'), {
    '.claude-plugin/plugin.json': { name: 'climbing', mcpServers: '../kit/template.txt' },
    'skills/up/SKILL.md': skillText('up', 'Climbs'),
  });
  const native = await prepare('dovri-cli');
  expect(native.contributions.errorCount).toBe(1);
  const projected = await prepare('opencode');
  expect(projected.contributions.errorCount).toBe(2);
  expect(listSkills(projected).map(({ name }) => name)).toContain('kit-letters');
  expect(existsSync(path.join(pluginsDir, 'kit/template.txt'))).toBe(true);
});

test('a selected skill is not mistaken for that of a plugin with a similar name', async () => {
  const { prepare, pluginsDir } = start();
  for (const [plugin, skill] of [
    ['sales', 'kit-offers'],
    ['sales-kit', 'offers'],
  ] as const) {
    writeFiles(path.join(pluginsDir, plugin), {
      '.claude-plugin/plugin.json': { name: plugin },
      [`skills/${skill}/SKILL.md`]: skillText(skill, 'Writes offers'),
    });
  }
  const { preparation } = await prepare('dovri-cli');
  for (const harness of ['dovri-cli', 'opencode'] as const) {
    const prepared = await prepare(harness);
    const offered = listSkills(prepared);
    for (const { skillId, publicName } of preparation.launchPlan!.snapshot.skills) {
      const [name = ''] =
        /(?<="runtimeName":")[^"]+/.exec(prepared.describeSkills([skillId])) ?? [];
      const skill = offered.find((known) => known.name === name);
      expect([skill?.name, ...(skill?.aliases ?? [])]).toContain(publicName);
    }
  }
});

test("a plugin's own folder can be a skill", async () => {
  const { prepare, pluginsDir } = start();
  writeFiles(path.join(pluginsDir, 'solo'), {
    '.claude-plugin/plugin.json': { name: 'solo', skills: ['./.'] },
    'SKILL.md': skillText('solo', 'Works alone'),
  });
  const solo = listSkills(await prepare('opencode')).find(({ name }) => name.startsWith('solo'));
  expect(readFileSync(solo!.file, 'utf8')).toContain('Works alone');
});

test('the copies of a removed plugin go when the last turn with it ends', async () => {
  const { prepare, pluginsDir, runtime } = start();
  const turn = await prepare('opencode');
  const { pluginRoot } = listSkills(turn)[1]!;
  rmSync(path.join(pluginsDir, 'kit'), { recursive: true });
  expect(listSkills(await prepare('opencode'))).toHaveLength(1);
  await runtime.removeUnusedCopies(runtime.artifactCacheRoot);
  expect(existsSync(pluginRoot!)).toBe(true);
  await turn.preparation.snapshotLease.release();
  expect(existsSync(pluginRoot!)).toBe(false);
});

test('the copies of a removed plugin go even if no engine needs copies any more', async () => {
  const { prepare, pluginsDir, runtime } = start();
  writeFiles(path.join(pluginsDir, 'other'), { '.claude-plugin/plugin.json': { name: 'other' } });
  const { contributions, preparation } = await prepare('opencode');
  await preparation.snapshotLease.release();
  const copies = () => readdirSync(path.join(runtime.artifactCacheRoot, 'objects'));
  expect(listSkills({ contributions })).toHaveLength(2);
  expect(copies()).toHaveLength(2);
  rmSync(path.join(pluginsDir, 'kit'), { recursive: true });
  await runtime.removeUnusedCopies(runtime.artifactCacheRoot);
  await prepare('dovri-cli');
  await eventually(copies).toHaveLength(1);
});
