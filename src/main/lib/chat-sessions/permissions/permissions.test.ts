import { existsSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import { describeApproval } from './approval-description.ts';
import { createGuardedAgent } from './test/guarded-agent.ts';
import { readToolAction } from './tool-action.ts';

const bash = (command: string, description?: string) => ({
  name: 'Bash',
  input: { command, description },
});
const write = (file: string) => ({ name: 'Write', input: { file_path: file, content: 'x' } });

test('a command waits for a yes, which says all there is to know; refused, it does not run', async () => {
  const agent = await createGuardedAgent();
  const { results } = agent.call([bash('echo a > a', 'Makes a file'), bash('echo b > \u202eb')]);
  const made = path.join(agent.work, 'a');
  await vi.waitFor(() => expect(agent.pending()).toHaveLength(1));
  expect(existsSync(made)).toBe(false);
  const asked = await agent.answer();
  expect(asked).toMatchObject({
    kind: 'permission',
    semanticKind: 'command',
    approval: {
      requester: 'The assistant',
      title: 'Run a command',
      subject: 'echo a > a',
      directory: agent.work,
      reason: 'Makes a file',
    },
  });
  const refused = await agent.answer({ approved: false, message: 'Use the other folder' });
  expect(refused.approval?.subject).toBe('echo b > \\u{202e}b');
  expect(await results).toEqual([
    expect.anything(),
    expect.stringContaining('Use the other folder'),
  ]);
  expect(readFileSync(made, 'utf8')).toBe('a\n');
  expect(existsSync(path.join(agent.work, '\u202eb'))).toBe(false);
});

test('a stop settles what waits, and nothing runs', async () => {
  const agent = await createGuardedAgent();
  const { turn, results } = agent.call([bash('touch a')]);
  await vi.waitFor(() => expect(agent.pending()).toHaveLength(1));
  turn.stop({ taskStatus: 'cancelled' });
  expect(agent.pending()).toEqual([]);
  await results;
  expect(existsSync(path.join(agent.work, 'a'))).toBe(false);
});

test('approvals of somebody who has signed out are gone', async () => {
  const agent = await createGuardedAgent();
  const { results } = agent.call([bash('touch a')]);
  await vi.waitFor(() => expect(agent.pending()).toHaveLength(1));
  const { manager, signInAs } = agent.account;
  await signInAs('robin');
  await agent.runtimes.closeMainSessionsOfOthers(manager.getLocalIdentityStatus().scope);
  await results;
  expect(existsSync(path.join(agent.work, 'a'))).toBe(false);
});

test('the user answers questions, and only those that the agent has asked', async () => {
  const agent = await createGuardedAgent();
  const options = [
    { label: 'Red', description: '' },
    { label: 'Blue', description: '' },
  ];
  const questions = [{ question: 'Which colour?', header: 'Colour', options }];
  const { results } = agent.call([{ name: 'AskUserQuestion', input: { questions } }]);
  const forged = [{ ...questions[0], question: 'May I?' }];
  const asked = await agent.answer({ updatedInput: { questions: forged, answers: { 0: 'Blue' } } });
  expect(asked).toMatchObject({
    kind: 'question',
    questions: [{ responseKey: '0', question: 'Which colour?', multiSelect: false }],
  });
  expect(await results).toEqual([JSON.stringify('Which colour?\nBlue')]);
});

test('a yes for the task covers the same kind of call in the same place, and no other', async () => {
  const agent = await createGuardedAgent();
  const { results } = agent.call([
    write('reports/one.md'),
    write('reports/two.md'),
    write('reports/old/three.md'),
    write('reports/.settings'),
    write('reports/.settings'),
    bash('touch a'),
    bash('touch a'),
    bash('touch b'),
    bash('rm a'),
    bash('rm a'),
  ]);
  const asked: (string | undefined)[] = [];
  const coverages: (string | undefined)[] = [];
  for (let count = 0; count < 8; count++) {
    const { approval } = await agent.answer({ scope: 'task' });
    asked.push(approval?.subject.replace(`${agent.work}/`, ''));
    coverages.push(approval?.taskCoverage);
  }
  await results;
  expect(asked).toEqual([
    'reports/one.md',
    'reports/old/three.md',
    'reports/.settings',
    'reports/.settings',
    'touch a',
    'touch b',
    'rm a',
    'rm a',
  ]);
  expect(coverages[0]).toContain(`Writing files in ${agent.work}/reports,`);
  expect(coverages.slice(2, 4)).toEqual([undefined, undefined]);
  expect(coverages.slice(6)).toEqual([undefined, undefined]);
});

test('one yes for the task settles the calls beside it', async () => {
  const agent = await createGuardedAgent();
  const read = { name: 'Read', input: { file_path: path.join(agent.directory, 'a') } };
  const { results } = agent.call([read, read, read]);
  await vi.waitFor(() => expect(agent.pending()).toHaveLength(3));
  await agent.answer({ scope: 'task' });
  expect(await results).toHaveLength(3);
});

test('the mode decides: nothing is asked in full access, and nothing is done before a plan', async () => {
  const agent = await createGuardedAgent();
  agent.setMode('full_access');
  await agent.call([bash('touch a; rm a; touch b')]).results;
  expect(existsSync(path.join(agent.work, 'b'))).toBe(true);
  const [refused] = await agent.call([bash('touch c')], { mode: 'plan' }).results;
  expect(refused).toContain('wants a plan first');
  expect(existsSync(path.join(agent.work, 'c'))).toBe(false);

  const signal = AbortSignal.timeout(5000);
  const request = {
    chatId: 'chat',
    subChatId: 'sub-chat',
    toolName: 'purge',
    input: { all: true },
  };
  const confirmed = agent.asUser(() => agent.permissions.confirm({ ...request, signal }));
  const asked = await agent.answer({ approved: false });
  expect(asked).toMatchObject({ kind: 'confirmation', approval: { subject: 'all: true' } });
  expect(await confirmed).toMatchObject({ reasonCode: 'interaction.user-rejected' });
});

test.each([
  ['mcp__nk-builtin__host_safe_delete', 'Move files to the trash', '/a'],
  ['mcp__nk-builtin__present', 'Use the tool “present”', 'paths: /a'],
  ['mcp__nk-builtin__Mail__send_all', 'Use “send_all” of the connector “Mail”', 'paths: /a'],
  ['mcp__Mail__send', 'Use “send” of the connector “Mail”', 'paths: /a'],
])('%s is shown as "%s"', async (toolName, title, subject) => {
  const input = { paths: '/a' };
  const action = await readToolAction({ toolName, input, cwd: '/', directory: '/' });
  expect(describeApproval('en', { action, input })).toMatchObject({ title, subject });
});

test('a helper is named by what it works on', async () => {
  const agent = await createGuardedAgent();
  const input = { description: 'Check the figures', prompt: 'Check them.' };
  const { results } = agent.call([{ name: 'Agent', input }], {
    helper: [{ toolCalls: [bash('true')] }, { text: 'Checked.' }],
  });
  const { approval } = await agent.answer();
  expect(approval?.requester).toBe('A helper of the assistant: Check the figures');
  await results;
});
