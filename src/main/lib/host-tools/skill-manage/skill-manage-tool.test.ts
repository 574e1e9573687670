import { readdirSync, readFileSync, symlinkSync } from 'node:fs';
import path from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import type { ToolConfirmationHandler } from '#main/lib/permissions/interactions/tool-confirmation-registry.ts';
import { callTool } from '#main/lib/host-tools/test/plain-tool.ts';
import { installLocalIdentitySource, runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { UserSkillFiles } from '#main/lib/extensions/skill-management/user-skill-files.ts';
import { scanSkillsRoot } from '#main/lib/extensions/skills/scan-skills-root.ts';
import { updateSkillMd } from '#main/lib/extensions/skills/skill-document.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { createTranslator, type TextKey } from '#shared/locale/translate.ts';
import type { HostToolCall } from '../registry/host-tool-call.ts';
import { displayCall } from '../registry/tool-declaration.ts';
import { firstText } from '../registry/tool-results.ts';
import { createSkillConfirmation, createSkillManageTool } from './skill-manage-tool.ts';

const scope = { identityKey: 'user', identityVersion: 1, activationId: 'first' };

function setUp() {
  onTestFinished(
    installLocalIdentitySource({
      activeScope: scope,
      pausedScope: undefined,
      requireScope: () => scope,
      waitForScope: async () => {},
    }),
  );
  const root = temporaryDirectory();
  const skills = {
    getUserSkillsDir: () => root,
    list: async () =>
      (await scanSkillsRoot(root, { log })).map((skill) => ({ ...skill, source: 'user' as const })),
    announceChange() {},
  };
  const moveToSystemTrash = () => Promise.reject(new Error('No trash'));
  const files = new UserSkillFiles({ skills, moveToSystemTrash, now: () => 5, log });
  const tool = createSkillManageTool({ files, skills, log });
  const call = { signal: new AbortController().signal } as HostToolCall;
  const run = async (action: string, name: unknown, instructions = 'Old') =>
    firstText(
      await runWithChatIdentityScope(scope, () =>
        callTool(tool, { action, name, description: 'Reports', instructions }, call),
      ),
    );
  return { root, files, tool, run };
}

it('creates, updates and deletes a skill, even without a system trash', async () => {
  const { root, files, run } = setUp();
  expect(await run('create', 'weekly')).toContain('has been saved');
  expect(await run('create', 'weekly')).toBe('Skill "weekly" already exists.');
  expect(await files.recognizeCreatedSkill('weekly', 'Other text')).toBe(false);

  await updateSkillMd(path.join(root, 'weekly'), { name: 'Friday report', disabled: true });
  await run('update', 'weekly', 'New');
  expect(readFileSync(path.join(root, 'weekly/SKILL.md'), 'utf8')).toMatch(
    /name: Friday report.*disabled: true.*New/s,
  );

  expect(await run('delete', 'weekly')).toContain('has been moved to Trash.');
  expect(readdirSync(path.join(root, '.trash'))).toEqual(['devizovev-skill-weekly-5']);
  expect(await run('delete', 'weekly')).toBe('Skill "weekly" not found.');
});

it('shows what an update takes out of the skill', async () => {
  const { files, run } = setUp();
  await run('create', 'weekly', 'Count the hours.\nNever name customers.');
  const input = { action: 'update', name: 'weekly', description: 'Reports' };
  const describe = vi.fn<(read: () => Promise<object>) => void>();
  const call = { describe } as unknown as Parameters<ToolConfirmationHandler>[1];
  const instructions = 'Count the hours.';
  const confirm = createSkillConfirmation({ files });
  expect(await confirm({ ...input, instructions }, call)).toBe('ordinary');
  const { subject } = (await describe.mock.calls[0]![0]()) as { subject: string };
  expect(subject).toContain('-Never name customers.');
});

it('writes nothing through a folder that links elsewhere', async () => {
  const { root, run } = setUp();
  const outside = temporaryDirectory();
  symlinkSync(outside, path.join(root, 'linked'));
  await expect(run('update', 'linked')).rejects.toThrow('Skill path escapes');
  expect(readdirSync(outside)).toEqual([]);
});

it.each([
  [undefined, 'at name'],
  ['a'.repeat(65), 'too long'],
  ['../a', 'invalid characters'],
  ['Weekly', 'only lowercase letters'],
])('refuses the name %s', async (name, message) => {
  expect(await setUp().run('delete', name)).toContain(message);
});

it('names the approval of each action after it', () => {
  const { tool } = setUp();
  const t = createTranslator('en');
  const titles = ['create', 'update', 'delete'].map((action) =>
    t(`chat.step.${displayCall(tool, { action }).action}.request` as TextKey),
  );
  expect(titles).toEqual(['Create a skill', 'Update a skill', 'Delete a skill']);
});
