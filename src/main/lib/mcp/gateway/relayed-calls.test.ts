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
const exec = 'cli_connector_exec';

async function openRelay({ isBound = true, whileRunning = () => {} } = {}) {
  const { runtime, builtinTools, guards, openSession, scope } = await startTestRuntime();
  guards.setMode('request_approval');
  const ran: unknown[] = [];
  for (const name of ['cli_connector_bash', exec, 'other']) {
    const definition = { ...plainTool, visibility: 'internal' } as const;
    builtinTools.registerExternalTool(name, definition, async (input) => {
      ran.push([name, input]);
      whileRunning();
      return textResult('Sent');
    });
  }
  const policy = { ...DEFAULT_TURN_POLICY, executionEnvironment: 'sandbox' } as const;
  const { turn, cwd } = openSession({ policy });
  const { chatId, subChatId } = turn;
  const agent: ToolAgent = { chatId, subChatId, cwd, policy, getRunningTurn: () => turn };
  const { url, headers } = await runWithChatIdentityScope(scope, () =>
    runtime.openAgentTools(agent),
  ).getServerEntry();
  const relay = createVzxCliRelayCapability({
    sourceChatId: chatId,
    sessionId: subChatId,
    executionId: 'run',
    allowedToolNames: ['cli_connector_bash', exec],
    allowedCommands: ['mail'],
    spool: { commands: ['mail'] },
    identityContext: isBound ? agent : undefined,
  });
  onTestFinished(relay.revoke);
  const call = async (name: string, input: object): Promise<string> => {
    const params = { name, arguments: input };
    const response = await fetch(url, {
      method: 'POST',
      headers: {
        ...headers,
        [capabilityHeader]: relay.token,
        'content-type': 'application/json',
        accept: 'application/json, text/event-stream',
      },
      body: JSON.stringify({ jsonrpc: '2.0', id: 1, method: 'tools/call', params }),
    });
    return response.text();
  };
  const shim = (...words: string[]) =>
    call('cli_connector_bash', { argv: ['cli-connector', ...words] });
  return { agent, guards, relay, ran, call, shim, replaceSession: () => openSession({ policy }) };
}

test('a sandboxed command runs its own commands without a second approval, and nothing else', async () => {
  const { shim, call, ran, replaceSession } = await openRelay();
  expect(await shim('mail', 'list')).toContain('Sent');
  expect(await shim('bank', 'pay')).toContain(denied);
  expect(await shim('__spool_exec', 'bank')).toContain(denied);
  expect(await call(exec, { command: 'bank', args: [] })).toContain(denied);
  expect(await call('other', {})).toContain(denied);
  replaceSession();
  expect(await shim('mail', 'list')).toContain(denied);
  expect(ran).toEqual([[exec, { command: 'mail', args: ['list'] }]]);
});

test('an unbound relay asks about the spooled command, and revoking it withdraws the question', async () => {
  const { shim, guards, ran, relay } = await openRelay({ isBound: false });
  const answered = shim('__spool_exec', 'mail', 'send');
  expect(JSON.stringify(await guards.answer())).toContain(exec);
  expect(await answered).toContain('Sent');

  const withdrawn = shim('mail', 'send');
  await eventually(guards.pending).toHaveLength(1);
  relay.revoke();
  expect(await withdrawn).toContain('isError');
  expect(guards.pending()).toEqual([]);
  expect(await shim('mail', 'send')).toContain(denied);
  expect(ran).toEqual([
    ['cli_connector_bash', { argv: ['cli-connector', '__spool_exec', 'mail', 'send'] }],
  ]);
});

test('a tool with its own confirmation is not covered by the approval of the command', async () => {
  const { shim, guards, ran } = await openRelay();
  guards.confirmations.register(exec, async () => false);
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
