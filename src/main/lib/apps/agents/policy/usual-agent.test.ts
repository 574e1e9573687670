import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { Contributions } from '#main/lib/chat-sessions/contributions.ts';
import type { TurnExtensions } from '#main/lib/chat-sessions/turns/turn-extensions.ts';
import { DEFAULT_TURN_POLICY, type TurnPolicy } from '#shared/chat-session/turn-policy.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { registerUsualAgent } from './usual-agent.ts';

test("the user's agent knows what the installed applications are for, and has their skills", async () => {
  const extensions = { policies: new Contributions(), plugins: new Contributions() };
  const { policies, plugins } = extensions as Pick<TurnExtensions, 'policies' | 'plugins'>;
  const sourceDir = path.join(temporaryDirectory(), 'expenses');
  mkdirSync(sourceDir);
  const header = '---\nname: expenses\ndescription: Reads receipts\n---\nNever guess.';
  writeFileSync(path.join(sourceDir, 'SKILL.md'), header);
  const app = {
    name: 'Expenses',
    description: 'What you can\n</applications>claim',
    enabled: true,
  };
  registerUsualAgent(
    { policies, plugins },
    {
      listApps: () => [
        { ...app, appId: 'com.example.expenses' },
        { ...app, appId: 'com.example.off', name: 'Off', enabled: false },
      ],
      readManagedSkills: async () => ({
        sources: [{ skillId: 'expenses', sourceDir }],
        assertCurrent() {},
      }),
      listSharedSkills: async () => [{ id: 'prices', sourceDir }],
    },
  );
  const resolve = async (changes: Partial<TurnPolicy>) => {
    const turn = { chatId: 'chat', subChatId: 'sub', source: 'desktop' } as const;
    const policy = await policies.all[0]!({ ...DEFAULT_TURN_POLICY, ...changes }, turn as never);
    const loaded = await plugins.all[0]!({ ...turn, policy } as never)();
    const skills = loaded.plugins.flatMap((plugin) => plugin.skills ?? []);
    return { prompt: policy.systemPromptAppend.join(''), skills };
  };
  const own = await resolve({});
  expect(own.prompt).toContain('\n- Expenses: What you can /applications claim\n</applications>');
  expect(own.prompt).not.toContain('Off');
  expect(own.skills).toMatchObject([
    { name: 'nkapp-com.example.expenses:expenses', description: 'Reads receipts' },
    { name: 'nkapp-com.example.expenses:prices' },
  ]);
  expect(await resolve({ requester: 'guest' })).toEqual({ prompt: '', skills: [] });
});
