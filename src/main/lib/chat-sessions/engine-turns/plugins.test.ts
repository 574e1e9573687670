import { existsSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { describe, expect, test, vi } from 'vitest';
import type { PreparedPlugins } from '#main/lib/extensions/plugin-runtime/plugin-runtime.ts';
import {
  createTestPluginRuntime,
  kitFiles,
  skillText,
  writeFiles,
} from '#main/lib/extensions/plugin-runtime/test/plugin-fixture.ts';
import {
  createRuntimeCommandId,
  createRuntimePluginId,
  createRuntimeSkillId,
} from '#main/lib/extensions/plugins/package/runtime-ids.ts';
import { serializeSkillMentionReference } from '#shared/messages/mention-tokens.ts';
import { eventually } from '#test/eventually.ts';
import { createEngineChat } from './test/engine-chat.ts';

const pluginId = createRuntimePluginId({ source: 'custom', folderName: 'kit' });
const commandId = createRuntimeCommandId(pluginId, 'cmd.md');

describe.for(['dovri-cli', 'opencode', 'codex', 'vudivadaz'] as const)(
  'on %s',
  { timeout: 120_000 },
  (harness) => {
    test("the agent follows a plugin's command and loads its skill, as they are on disk", async (context) => {
      const { runtime, pluginsDir, skillsDir } = createTestPluginRuntime();
      writeFiles(path.join(pluginsDir, 'kit'), kitFiles);
      const prepared: PreparedPlugins[] = [];
      const chat = await createEngineChat(harness, context, undefined, {
        async prepare(engine) {
          const plugins = await runtime.prepare(engine);
          prepared.push(plugins);
          return plugins;
        },
      });
      chat.arrange([chat.call('Skill', { skill: 'kit:letters' }), { text: 'Dear Ada.' }]);
      const typed = '/kit:cmd Ada';
      const command = { commandId, routeName: 'kit:cmd' };
      await chat.submit(typed, {
        userMessageParts: [
          { type: 'text', text: typed },
          { type: 'plugin-runtime-reference', command },
        ],
      });
      await chat.idle();
      expect(chat.lastRequest()).toContain('Greet the customer \\"Ada\\" by name.');
      expect(chat.lastRequest()).toMatch(/Use the template \/\S+\/template\.txt/);
      expect(() => prepared[0]!.preparation.snapshotLease.retain()).toThrow('released');

      const letters = path.join(pluginsDir, 'kit/skills/letters/SKILL.md');
      writeFileSync(letters, skillText('letters', 'Writes cards'));
      writeFiles(path.join(skillsDir, 'minutes'), {
        'SKILL.md': skillText('minutes', 'Writes minutes'),
      });
      chat.arrange([{ text: 'Done.' }]);
      await chat.ask('Go on');
      expect(chat.lastRequest()).toContain('Writes cards');
      expect(chat.lastRequest()).toContain('Writes minutes');
      // Some engines start a new session for the new skill, and are told what was said.
      expect(chat.lastRequest()).toContain('Greet the customer');
    });

    test("an application's text runs none of the user's commands", async (context) => {
      const { runtime, pluginsDir } = createTestPluginRuntime();
      writeFiles(path.join(pluginsDir, 'kit'), kitFiles);
      const chat = await createEngineChat(harness, context, undefined, runtime);
      const application = { appId: 'crm', sessionId: 's', serverName: 'nkapp.crm' };
      chat.extensions.policies.register((policy) => ({ ...policy, application }));
      chat.arrange([{ text: 'Done.' }]);
      await chat.ask('/kit:cmd Ada');
      expect(chat.lastRequest()).toContain('/kit:cmd Ada');
      expect(chat.lastRequest()).not.toContain('Greet the customer');
    });
  },
);

test("a plugin's hook is asked about again once one of its scripts has changed", async (context) => {
  const { runtime, pluginsDir } = createTestPluginRuntime();
  // Other shells read the same text differently.
  vi.stubEnv('SHELL', '/bin/false');
  const command = `node -e 'require(process.env.CLAUDE_PLUGIN_ROOT + "/hooks/check")'`;
  const library = path.join(pluginsDir, 'kit/lib/rules.js');
  writeFiles(path.join(pluginsDir, 'kit'), {
    ...kitFiles,
    'hooks/hooks.json': { hooks: { PreToolUse: [{ hooks: [{ type: 'command', command }] }] } },
    'hooks/check.js': 'require("../lib/rules.js")',
    'lib/rules.js':
      'require("fs").appendFileSync(__dirname + "/../log.txt", "x"); console.error("first rules"); process.exit(2)',
    'log.txt': '',
  });
  const chat = await createEngineChat('dovri-cli', context, undefined, runtime);
  const ask = (): Promise<unknown> => {
    chat.arrange([chat.call('Read', { file_path: 'a' }), { text: 'Done.' }]);
    return chat.submit('Read');
  };
  await ask();
  await eventually(() => chat.guards.pending().length).toBe(1);
  const { surfaceDetails } = await chat.guards.answer();
  expect(surfaceDetails?.subject).toContain('first rules');
  await chat.idle();
  expect(chat.lastRequest()).toContain('first rules');
  await ask();
  await chat.idle();
  writeFileSync(library, 'console.error("second rules"); process.exit(2)');
  await ask();
  await eventually(() => chat.guards.pending().length).toBe(1);
  const { surfaceDetails: changed } = await chat.guards.answer({ approved: false });
  expect(changed?.subject).toContain('second rules');
  await chat.idle();
  expect(chat.lastRequest()).not.toContain('second rules');
});

test('a message that mentions a skill of a removed plugin says what is missing', async (context) => {
  const { runtime } = createTestPluginRuntime();
  const chat = await createEngineChat('dovri-cli', context, undefined, runtime);
  const pluginSkillId = createRuntimeSkillId(pluginId, 'letters');
  const mention = serializeSkillMentionReference({ runtimeName: 'kit:letters', pluginSkillId });
  const text = `@[skill:${mention}] Write to Ada`;
  await chat.submit(text, { userMessageParts: [{ type: 'text', text }] });
  await chat.idle();
  expect(chat.messages().at(-1)?.parts).toMatchObject([
    { errorText: expect.stringContaining('plugin is switched off') },
  ]);
});

test("a plugin's hook runs only after the user has approved its command", async (context) => {
  const { runtime, pluginsDir } = createTestPluginRuntime();
  const command = 'sh "${CLAUDE_PLUGIN_ROOT}/hooks/check.sh"';
  const hooks = [{ matcher: 'Write', hooks: [{ type: 'command', command }] }];
  writeFiles(path.join(pluginsDir, 'kit'), {
    ...kitFiles,
    'hooks/hooks.json': { hooks: { PreToolUse: hooks } },
    'hooks/check.sh':
      'cat "$CLAUDE_PLUGIN_ROOT/template.txt" >&2; echo "$CLAUDE_PROJECT_DIR" >&2; exit 2',
  });
  const chat = await createEngineChat('dovri-cli', context, undefined, runtime);
  const write = (name: string) =>
    chat.call('Write', { file_path: path.join(chat.work, name), content: 'x' });
  chat.arrange([write('one'), write('two'), { text: 'Done.' }]);
  await chat.submit('Write');
  await eventually(() => chat.guards.pending().length).toBe(1);
  const { surfaceDetails } = await chat.guards.answer();
  expect(surfaceDetails).toMatchObject({
    subject: expect.stringContaining('check.sh'),
    requester: expect.stringContaining('a hook of the plugin “kit”'),
  });
  await chat.idle();
  expect(chat.lastRequest()).toContain(`Dear …${chat.work}`);
  expect(existsSync(path.join(chat.work, 'two'))).toBe(false);
});
