import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { createAppSkillAliasResolver, resolveAppSkillMentionText } from './app-skill-alias.ts';
import { listVadavorComponentSkills } from './component-skills.ts';
import { projectRegisteredAgentComposerCapabilities } from './registered-agent-skills.ts';
import { resolveMainSessionSkillReference } from './skill-references.ts';

it("prefers an application's own skills to those of the product", () => {
  const allowed = ['nkapp-crm:pdf', 'pdf'];
  const resolve = (name: string) => resolveMainSessionSkillReference(name, allowed);
  expect(['pdf', 'host:pdf', 'nkapp:pdf'].map(resolve)).toEqual([
    'nkapp-crm:pdf',
    'pdf',
    'nkapp-crm:pdf',
  ]);
  const host = { label: 'PDF', description: '', visibleInUi: true };
  const { skills } = projectRegisteredAgentComposerCapabilities({
    applicationSkills: [
      {
        reference: 'nkapp:pdf',
        qualifiedRuntimeName: 'nkapp-crm:pdf',
        source: { title: 'Export', description: '' },
      },
    ],
    hostSkills: [
      { ...host, id: 'host:pdf', runtimeName: 'pdf' },
      { ...host, id: 'host:aid', runtimeName: 'aid', visibleInUi: false },
    ],
    subagents: [],
  });
  expect(skills.map(({ label }) => label)).toEqual(['Export', 'PDF']);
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
