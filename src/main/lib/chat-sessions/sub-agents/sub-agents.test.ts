import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import { createTestChat } from '../test/test-chat.ts';
import { buildAgentsOption, loadAgent } from './agent-files.ts';
import { buildMainSessionSubagentOptions } from './subagent-options.ts';

const auditor = { description: 'Audits', prompt: 'You audit.' };

test.for(['Reads\ntools: ["Bash"]', 'Note: reads # all', 'Reads\n---\nMore', '2024'])(
  'the description %j reads back unchanged and adds no field',
  async (description) => {
    const directory = temporaryDirectory();
    const definition = { ...auditor, description, disallowedTools: ['*', 'Edit'], maxTurns: 3 };
    writeFileSync(
      path.join(directory, 'file.md'),
      `---\nname: other\ndescription: ${JSON.stringify(description)}\ndisallowedTools: "*, Edit"\nmaxTurns: 3\n---\n\n${definition.prompt}`,
    );
    expect(await buildAgentsOption(['file', 'missing', 'file'], directory)).toEqual({
      file: definition,
    });
    expect(await loadAgent('../file', path.join(directory, 'below'))).toBeNull();
  },
);

test("outside the local environment, an exclusive sub-agent's Bash becomes the workspace tools", () => {
  const agents = { auditor: { ...auditor, tools: ['Bash', 'Read'] } };
  const request = { agents, exclusive: true, workspaceBashToolNames: ['shell'], systemPrompt: '' };
  const arrange = (executionEnv: 'vm' | 'local') =>
    buildMainSessionSubagentOptions({ ...request, executionEnv }).agents?.auditor;
  expect(arrange('local')).toMatchObject({
    tools: ['Bash', 'Read'],
    disallowedTools: ['Agent', 'Skill'],
  });
  expect(arrange('vm')?.tools).toEqual(['mcp__nk-builtin__shell', 'Read']);
});

test('an exclusive session starts its own sub-agents and no others', async () => {
  const chat = await createTestChat();
  const policy = { subAgents: { auditor }, exclusiveSubAgents: true };
  chat.extensions.policies.register((given) => ({ ...given, ...policy }));
  const start = (kind?: string) => ({
    toolCalls: [
      { name: 'Agent', input: { description: 'Audit', prompt: 'Go', subagent_type: kind } },
    ],
  });
  chat.account.backend.models.arrange([
    start(),
    start('auditor'),
    { text: 'Sound.' },
    { text: 'Done.' },
  ]);
  await chat.submit('Audit this');
  await chat.idle();
  expect(chat.messages()[1]?.parts.filter(({ type }) => type === 'tool-Agent')).toMatchObject([
    { errorText: expect.stringContaining('Name one of: auditor') },
    { state: 'output-available' },
  ]);
  expect(chat.lastModelRequest()).toMatch(/You are Nuvi/);
});
