import { expect, onTestFinished, test } from 'vitest';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { textResult } from '#main/lib/host-tools/registry/tool-results.ts';
import { createVzxCliRelayCapability } from '#main/lib/host-tools/registry/relay-capability.ts';
import { plainTool } from '#main/lib/host-tools/test/plain-tool.ts';
import { DEFAULT_TURN_POLICY } from '#shared/chat-session/turn-policy.ts';
import { eventually } from '#test/eventually.ts';
import { startTestRuntime } from '../test/runtime.ts';
import { capabilityHeader, type ToolAgent } from './runtime-capabilities.ts';

const denied = 'MCP_CAPABILITY_DENIED';
const bash = 'cli_connector_bash';

async function openRelay({ isBound = true, whileRunning = () => {} } = {}) {
  const { runtime, builtinTools, guards, openSession, scope } = await startTestRuntime();
  guards.setMode('request_approval');
  const ran: unknown[] = [];
  for (const name of [bash, 'other']) {
    const definition = { ...plainTool, visibility: 'internal', isCommandLine: true } as const;
    builtinTools.registerExternalTool(name, definition, async ({ argv }) => {
      ran.push([name, argv]);
      whileRunning();
      return textResult('Sent');
    });
  }
  const policy = { ...DEFAULT_TURN_POLICY, executionEnvironment: 'sandbox' } as const;
  const { turn, cwd } = openSession({ policy });
  const { chatId, subChatId } = turn;
  const agent: ToolAgent = { chatId, subChatId, cwd, policy, getRunningTurn: () => turn };
  runWithChatIdentityScope(scope, () => runtime.openAgentTools(agent));
  const relay = createVzxCliRelayCapability({
    sourceChatId: chatId,
    sessionId: subChatId,
    executionId: 'run',
    agentCommand: 'cat taxes.pdf | mail send',
    executionEnv: 'vzx',
    routes: new Map([['cli-connector', { toolName: bash, isShared: true }]]),
    identityContext: isBound ? agent : undefined,
  });
  onTestFinished(relay.revoke);
  const call = async (words: string[], headers = {}, input = Buffer.alloc(0)): Promise<string> => {
    const line = ['/', ...words].map((word) => `${word}\0`).join('');
    const response = await fetch(`${runtime.getMcpAdaptorUrl()}/cli`, {
      method: 'POST',
      headers: { [capabilityHeader]: relay.token, 'x-input-length': `${input.length}`, ...headers },
      body: Buffer.concat([Buffer.from(line), input]),
    });
    return response.text();
  };
  const shim = (...words: string[]) => call(['cli-connector', ...words]);
  return { agent, guards, relay, ran, call, shim, replaceSession: () => openSession({ policy }) };
}

test('a command calls its own tools without a second approval, and nothing else', async () => {
  const { shim, call, ran, replaceSession } = await openRelay();
  expect(await shim('mail', 'list')).toContain('Sent');
  expect(await call(['other'])).toContain(denied);
  expect(await call(['cli-connector', 'mail'], { origin: 'https://page.example' })).toContain(
    'Forbidden',
  );
  expect(await call(['cli-connector', 'mail'], { [capabilityHeader]: 'x' })).toContain('Forbidden');
  replaceSession();
  expect(await shim('mail', 'list')).toContain(denied);
  expect(ran).toEqual([[bash, ['cli-connector', 'mail', 'list']]]);
});

test('an unbound relay asks about the command, and revoking it withdraws the question', async () => {
  const { shim, guards, ran, relay } = await openRelay({ isBound: false });
  const answered = shim('mail', 'send');
  expect(await guards.answer()).toMatchObject({ toolInput: { command: 'mail', args: ['send'] } });
  expect(await answered).toContain('Sent');

  const withdrawn = shim('mail', 'send');
  await eventually(guards.pending).toHaveLength(1);
  relay.revoke();
  await withdrawn;
  expect(guards.pending()).toEqual([]);
  expect(await shim('mail', 'send')).toContain('Forbidden');
  expect(ran).toHaveLength(1);
});

test.each([
  [
    Buffer.from('My salary is 4200\n'),
    /^Command: mail\nArgs:\n {2}- send\nInput: My salary is 4200\n/,
  ],
  [
    Buffer.from([0, 255, 1]),
    /\nInput: 3 bytes that are no text, from: cat taxes.pdf \| mail send$/,
  ],
])('what is piped to a tool stands in the request for approval', async (input, subject) => {
  const { call, guards } = await openRelay({ isBound: false });
  const answered = call(['cli-connector', 'mail', 'send'], {}, input);
  expect((await guards.answer()).surfaceDetails?.subject).toMatch(subject);
  expect(await answered).toContain('Sent');
});

test('an approval for the task covers a command that reads, and never one that sends', async () => {
  const { call, shim, guards, ran } = await openRelay({ isBound: false });
  const first = shim('mail', 'list', '--limit', '20');
  await guards.answer({ scope: 'task' });
  expect(await first).toContain('Sent');
  expect(await shim('mail', 'list', '--limit', '40')).toContain('Sent');
  const piped = Buffer.from('delete all');
  for (const [words, input] of [
    [['send']],
    [['send']],
    [['events', 'create', 'list']],
    [['events', 'create', 'list']],
    [['list-folders']],
    [['list'], piped],
  ] as const) {
    const other = call(['cli-connector', 'mail', ...words], {}, input);
    await guards.answer({ scope: 'task' });
    expect(await other).toContain('Sent');
  }
  expect(ran).toHaveLength(8);
});

test('a tool with its own confirmation is not covered by the approval of the command', async () => {
  const { shim, guards, ran } = await openRelay();
  guards.confirmations.register(`mcp__nk-builtin__${bash}`, async () => false);
  expect(await shim('mail', 'send')).toContain('not confirmed');
  expect(ran).toEqual([]);
});

test('the result is withheld if the conversation has left the sandbox meanwhile', async () => {
  const { agent, shim, ran } = await openRelay({
    whileRunning: () => void (agent.policy = { ...agent.policy, executionEnvironment: 'local' }),
  });
  expect(await shim('mail', 'list')).toContain(denied);
  expect(await shim('mail', 'list')).toContain(denied);
  expect(ran).toHaveLength(1);
});
