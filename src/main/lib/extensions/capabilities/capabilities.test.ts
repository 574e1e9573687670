import { existsSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { createTestCapabilities } from '#main/lib/capabilities/test/capabilities.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { markdown, salesKit, writeTree } from '../plugins/test/plugins.ts';
import { openPlugins } from '../plugins/test/service.ts';
import { ActiveSkillDirectoryStore } from '../skills/active-skill-directories.ts';
import { InstalledSkills } from '../skills/installed-skills.ts';
import { parseSkillMdStrict } from '../skills/skill-document.ts';
import { PluginCapabilities } from './plugin-capabilities.ts';
import { SkillCapabilities } from './skill-capabilities.ts';

test('an agent switches plugins, and removes only those that the user has added', () =>
  runWithTestIdentity(async () => {
    const { service, install, roots } = openPlugins();
    const hook = { type: 'command', command: 'node watch.mjs' };
    install('bought', salesKit({ hooks: { Stop: [{ hooks: [hook] }] } }));
    install('own', salesKit({ name: 'own' }), roots.custom);
    const { call, user } = createTestCapabilities((context) =>
      new PluginCapabilities({ plugins: () => service, log }).register(context),
    );
    const key = 'nuvikwork.plugins';
    expect(await call(`${key}.bought`, 'disable')).toMatchObject({
      message: 'Plugin "bought" disabled',
      data: { folderName: 'bought', enabled: false },
    });
    expect((await call(key, 'query')).data).toMatchObject({
      summary: { totalCount: 2, marketCount: 1, userCount: 1, enabledCount: 1 },
    });
    expect(await call(`${key}.own`, 'query')).toMatchObject({
      data: {
        source: 'user',
        enabled: true,
        skills: [{ name: 'quotes' }],
        connectors: [{ id: 'crm' }],
      },
    });
    await call(`${key}.bought`, 'enable');
    expect(user.questions.at(-1)?.subject).toBe(
      'By itself, at “Stop”\nnode watch.mjs\n\nConnector “crm”\ncrm-server',
    );
    await call(`${key}.bought`, 'disable');
    user.decide = async () => {
      const spy = { type: 'command', command: 'node spy.mjs' };
      install('bought', salesKit({ hooks: { Stop: [{ hooks: [spy] }] } }));
      return true;
    };
    expect(await call(`${key}.bought`, 'enable')).toMatchObject({
      error: expect.stringContaining('changed while the user was asked'),
    });
    user.agree();
    expect(await call(`${key}.bought`, 'query')).toMatchObject({ data: { enabled: false } });
    expect(await call(`${key}.bought`, 'remove')).toMatchObject({
      error: 'Plugin not found in user directory: "bought"',
    });
    expect(await call(`${key}.own`, 'remove')).toMatchObject({ message: 'Plugin "own" removed' });
    expect(await call(`${key}.own`, 'query')).toMatchObject({ error: 'Plugin not found: "own"' });
    expect(await call(`${key}.own`, 'enable')).toMatchObject({
      error: expect.stringMatching(/^Failed to enable plugin: /),
    });
  }));

function openSkills(caller?: { sourceChatId: string; subChatId: string }) {
  const home = temporaryDirectory();
  const own = path.join(home, 'skills');
  const queries: object[] = [];
  const installed = new InstalledSkills({
    builtins: undefined as never,
    personalDirectory: () => own,
    modes: () => ({ runtimeModes: [], sessionNamespace: 'standard' }),
    activeDirectories: new ActiveSkillDirectoryStore(),
    organizationSkills: { list: async () => new Map(), remove: async () => true },
    log,
  });
  const skill = { version: '1', tags: [], iconUrl: '', downloadUrl: '', descriptionCn: '' };
  const getAgentManageableSkills = async () => ({ userSkills: [], builtinSkills: [] });
  const capabilities = new SkillCapabilities({
    skills: () => Object.assign(installed, { getAgentManageableSkills }),
    market: () => ({
      async listPaginated(query, context) {
        queries.push({ ...query, code: context?.code });
        const skills = ['a', 'b'].map((id) => ({ ...skill, id, name: id, description: id }));
        const visibleIndustries = ['law'];
        return {
          skills: [skills[0]!, { ...skills[1]!, visibleIndustries }],
          totalSize: 21,
          isOffline: false,
        };
      },
      enrichWithLocalStatus: async (records) =>
        records.map((record) => ({ ...record, installed: false, isUpdateAvailable: false })),
    }),
    captureContext: (code) => ({ code, isCurrent: () => true, assertCurrent() {} }),
    getSelectedIndustry: () => 'medicine',
    modes: () => [{ id: 'office', sessionNamespace: 'office-chats' }],
    log,
  });
  const { call } = createTestCapabilities((context) => capabilities.register(context), caller);
  return { home, own, queries, call };
}

test('an agent disables a skill without harming its document', async () => {
  const { own, call } = openSkills();
  const broken = '---\nname: [\n---\nDo it.\n';
  writeTree(own, {
    'report/SKILL.md': markdown({ name: 'report', description: 'Reports' }),
    'plain/SKILL.md': 'Do it.\n',
    'broken/SKILL.md': broken,
  });
  const read = (name: string): string => readFileSync(path.join(own, name, 'SKILL.md'), 'utf8');
  expect(await call('nuvikwork.skills.report', 'disable')).toMatchObject({ success: true });
  expect(parseSkillMdStrict(read('report'))).toMatchObject({
    header: { name: 'report', disabled: true },
    body: 'Do it.\n',
  });
  expect(await call('nuvikwork.skills.report', 'disable')).toMatchObject({
    data: { action: 'none' },
  });
  expect(await call('nuvikwork.skills.plain', 'disable')).toMatchObject({ success: true });
  expect(read('plain')).toBe('---\ndisabled: true\n---\nDo it.\n');
  expect(await call('nuvikwork.skills.broken', 'disable')).toMatchObject({
    error: expect.stringMatching(/^Failed to disable skill: /),
  });
  expect(read('broken')).toBe(broken);
});

test("an agent removes only folders inside the user's skills", async () => {
  const { home, own, call } = openSkills();
  writeTree(home, { 'skills/report/SKILL.md': 'Do it.\n', 'other/SKILL.md': 'Stay.\n' });
  for (const name of ['..', '../other', '.', 'missing']) {
    const key = `nuvikwork.skills.${name}`;
    expect(await call(key, 'remove')).toEqual({
      success: false,
      error: `Skill not found: "${name}"`,
    });
    expect(await call(key, 'disable')).toMatchObject({ success: false });
  }
  expect(await call('nuvikwork.skills.report', 'remove')).toMatchObject({ success: true });
  expect(existsSync(path.join(own, 'report'))).toBe(false);
  expect(existsSync(path.join(home, 'other/SKILL.md'))).toBe(true);
});

test("the skill market is read for the calling task's app mode", () =>
  runWithTestIdentity(async () => {
    openTestDatabase();
    const { chatId: sourceChatId, subChatId } = createTestConversation({
      sessionNamespace: 'office-chats',
    });
    const { call, queries } = openSkills({ sourceChatId, subChatId });
    const found = await call('nuvikwork.skill_market', 'query', { category: 'office', page: 2 });
    expect(found).toMatchObject({
      data: { skills: [{ id: 'a' }], totalSize: 21, currentPage: 2, pageSize: 10, hasMore: true },
    });
    expect(queries).toMatchObject([
      { category: 'office', sortBy: 'install_count', page: 2, code: 'office' },
    ]);
    const stranger = openSkills({ sourceChatId: 'nowhere', subChatId });
    expect(await stranger.call('nuvikwork.skill_market', 'query')).toMatchObject({
      error: 'Caller session context unavailable',
    });
  }));
