import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { createAppSkillAliasResolver, resolveAppSkillMentionText } from './app-skill-alias.ts';
import { listVadavorComponentSkills } from './component-skills.ts';
import {
  assertRegisteredAgentCapabilityMentions,
  projectRegisteredAgentComposerCapabilities,
  type RegisteredAgentPolicy,
  resolveRegisteredAgentChatInputSkills,
} from './registered-agent-skills.ts';
import { resolveMainSessionSkillReference } from './skill-references.ts';

const agent: RegisteredAgentPolicy = {
  applicationSkills: [
    {
      reference: 'nkapp:pdf',
      qualifiedRuntimeName: 'nkapp-crm:pdf',
      source: { id: 'export', title: 'Export', description: '' },
    },
  ],
  hostSkills: [
    { id: 'host:pdf', runtimeName: 'pdf', label: 'PDF', description: '', visibleInUi: true },
    { id: 'host:aid', runtimeName: 'aid', label: 'Aid', description: '', visibleInUi: false },
  ],
  subagents: [{ name: 'checker', description: '' }],
};

it("resolves a selection against an agent's skills, where the application's own come first", () => {
  const ids = ['other', 'pdf', ' pdf ', 'host:pdf', 'export', 7];
  const { accepted, rejected } = resolveRegisteredAgentChatInputSkills(agent, ids);
  expect(accepted.map(({ runtimeName }) => runtimeName)).toEqual([
    'nkapp-crm:pdf',
    'pdf',
    'nkapp-crm:pdf',
  ]);
  expect(rejected).toEqual([
    { id: '', reason: 'invalid-id' },
    { id: 'other', reason: 'unavailable' },
  ]);
  const { skills } = projectRegisteredAgentComposerCapabilities(agent);
  expect(skills.map(({ label }) => label)).toEqual(['Export', 'PDF']);
});

it.each([
  ['@[agent:checker] @[skill:docx]', 'Skill "docx" is not declared'],
  ['@[skill:pdf] @[agent:other]', 'Subagent "other" is not declared'],
  ['@[skill:pdf] @[plugin:kit:Kit]', 'Plugin mentions are not declared'],
])('refuses %s', (text, message) => {
  const input = [{ type: 'message', content: [{ type: 'input_text', text }] }];
  expect(() => assertRegisteredAgentCapabilityMentions(input, agent)).toThrow(message);
});

it("lets an ordinary session use every skill but an application's", () => {
  const resolve = (name: string) => resolveMainSessionSkillReference(name, 'all');
  expect(['周报', 'host:pdf', 'kit:pdf'].map(resolve)).toEqual(['周报', 'pdf', 'kit:pdf']);
  for (const name of ['builtin:pdf', 'nkapp:pdf', 'nkapp-crm:pdf']) {
    expect(() => resolve(name)).toThrow('is not declared');
  }
});

it('rewrites the former names of the application skill only while it is selected', () => {
  const options = {
    protectedNames: ['ruzidedid-app'],
    availableNames: ['nk-app'],
    runtimeName: 'apps',
    builtinRuntimeName: 'apps',
    excludedBuiltinIds: [],
  };
  const text = '@[skill:nk-pages]@[skill:nk-pages]@[skill:ruzidedid-app]@[skill:builtin:nk-pages]';
  const alias = createAppSkillAliasResolver({ ...options, selectedSkills: ['apps'] });
  expect(resolveAppSkillMentionText(text, alias, false)).toEqual({
    text: '@[skill:apps]@[skill:apps]@[skill:ruzidedid-app]',
    context: 'The user selected the skill "nk-pages". Load it as "apps".',
  });
  expect(createAppSkillAliasResolver({ ...options, selectedSkills: [] })('nk-app')).toBe('nk-app');
});

it('lists the skills of a component kit that enables them', async () => {
  const root = temporaryDirectory();
  mkdirSync(path.join(root, 'skills/plan'), { recursive: true });
  writeFileSync(path.join(root, 'skills/plan/SKILL.md'), '---\nname: plan\n---\n');
  const list = (enabled: boolean) =>
    listVadavorComponentSkills('kit', {
      findKit: () => ({
        manifest: { name: 'Kit', skills: { enabled, directory: 'skills' } },
        skillPluginName: 'kit',
        resolvePackageRoot: async () => root,
      }),
      log: silentLogger,
    });
  expect(await list(true)).toMatchObject([{ runtimeName: 'kit:plan', vadavorName: 'Kit' }]);
  expect(await list(false)).toEqual([]);
});
