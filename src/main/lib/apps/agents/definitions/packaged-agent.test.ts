import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import type { AppMainAgent } from '#shared/apps/manifest.ts';
import type { InstalledApp } from '../../host/installed-app.ts';
import { normalizeAgentSpec } from './agent-spec.ts';
import { buildVersion2MainAgent } from './packaged-agent.ts';

const subagent = {
  id: 'checker',
  version: '1.0.0',
  description: 'Checks letters',
  instructions: 'resources/agent/checker.md',
  hostTools: ['Read'],
};

function createPackage() {
  const packageRoot = temporaryDirectory();
  const write = (file: string, text: string): void => {
    const target = path.join(packageRoot, file);
    mkdirSync(path.dirname(target), { recursive: true });
    writeFileSync(target, text);
  };
  const writeSkill = (folder: string, name = folder): void =>
    write(
      `resources/agent/skills/${folder}/SKILL.md`,
      `---\nname: ${name}\ndescription: d\n---\nDo it.`,
    );
  write('resources/agent/main.md', 'Write letters.');
  write('resources/agent/checker.md', 'Check them.');
  writeSkill('tone');
  writeSkill('address');
  const mainAgent: AppMainAgent = {
    id: 'writer',
    version: '2.0.0',
    instructions: 'resources/agent/main.md',
    skills: { directory: 'resources/agent/skills' },
    subagents: [subagent],
  };
  const build = (change: Partial<AppMainAgent> | null = {}) => {
    const manifest = change && { mainAgent: { ...mainAgent, ...change } };
    const app = { packageRoot, manifest: manifest ?? {} } as InstalledApp;
    return buildVersion2MainAgent(app, { tools: [{ name: 'list' }] });
  };
  return { packageRoot, write, writeSkill, build };
}

it('reads the agent that a package describes in its files', async () => {
  const { write, build } = createPackage();
  write('resources/agent/skills/.cache/notes', '');
  expect(await build(null)).toBeUndefined();
  const agent = await build();
  expect(normalizeAgentSpec(agent).capabilities).toEqual(agent!.capabilities);
  expect(agent).toEqual({
    id: 'writer',
    version: '2.0.0',
    instructions: 'Write letters.',
    capabilities: {
      tools: [{ name: 'list' }],
      skills: ['address', 'tone'],
      subagents: [{ ...subagent, instructions: 'Check them.', tools: ['list'] }],
    },
  });
});

it('refuses files that lie elsewhere, say nothing or say too much, and folders that are no skills', async () => {
  const { packageRoot, write, writeSkill, build } = createPackage();
  const outside = path.join(temporaryDirectory(), 'secret.md');
  writeFileSync(outside, 'A secret');
  symlinkSync(outside, path.join(packageRoot, 'link.md'));
  write('blank.md', ' \n');
  write('long.md', 'x'.repeat(65_537));
  await expect(build({ instructions: 'link.md' })).rejects.toThrow('escapes package root: link.md');
  await expect(build({ instructions: 'blank.md' })).rejects.toThrow('empty or too large: blank.md');
  await expect(build({ instructions: 'long.md' })).rejects.toThrow('empty or too large: long.md');
  const skills = { directory: 'resources/agent/none' };
  await expect(build({ skills })).rejects.toThrow('contains no valid Skill');
  writeSkill('letters', 'other');
  await expect(build()).rejects.toThrow('contains an invalid Skill');
});
