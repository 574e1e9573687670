import { once } from 'node:events';
import { connect } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import { textResult } from '#main/lib/host-tools/registry/tool-results.ts';
import { vmInfoToolName } from '#main/lib/host-tools/vm/vm-info-tool.ts';
import { createTestTurn } from '#main/lib/permissions/test/test-permissions.ts';
import { startTestRuntime } from '../test/runtime.ts';
import { McpRuntimeCapabilities } from './runtime-capabilities.ts';
import { createIdentityVmToolCall } from './vm-tool-call.ts';

test('the guest reaches the info tool over the socket, and no other, while the binding runs', async () => {
  const { runtime } = await startTestRuntime();
  const socket = connect(await runtime.startVmBinding(async () => textResult('noted')));
  onTestFinished(() => void socket.destroy());
  const call = async (name: string): Promise<string> => {
    const message = { jsonrpc: '2.0', id: 1, method: 'tools/call', params: { name } };
    socket.write(`${JSON.stringify(message)}\n`);
    return String(await once(socket, 'data'));
  };
  expect(await call(vmInfoToolName)).toContain('noted');
  expect(await call('host_shell')).toContain('MCP_CAPABILITY_DENIED');
  runtime.stopVmBinding();
  expect(await call(vmInfoToolName)).toContain('Method not found');
});

test('the workspace CLI runs only for its own conversation and turn in the machine', async () => {
  const { scope } = await startTestRuntime();
  const turn = { ...createTestTurn(), hostTurnId: 'turn' };
  const { chatId, subChatId } = turn;
  const sessions = new McpRuntimeCapabilities();
  const agent = { chatId, subChatId, cwd: '/', policy: turn.policy, getRunningTurn: () => turn };
  const context = sessions.open(scope, agent);
  const handle = createIdentityVmToolCall(async () => textResult(''), {
    sessions,
    tools: { callTool: async (_context, { callId }) => textResult(String(callId)) },
  });
  const call = (sourceChatId = chatId) => {
    const _meta = { sessionId: context.token, sourceChatId, sourceSubChatId: subChatId };
    return handle({ name: 'kpw_bash', _meta }, new AbortController().signal);
  };
  await expect(call()).rejects.toThrow('MCP_RUNTIME_BINDING_MISMATCH');
  context.kpwVmInvocation = { hostTurnGeneration: 'turn', toolCallId: 'call', invocation: {} };
  await expect(call()).rejects.toThrow('MCP_CAPABILITY_DENIED');
  agent.policy = { ...turn.policy, executionEnvironment: 'vm' };
  expect(await call()).toEqual(textResult('call'));
  await expect(call('other')).rejects.toThrow('MCP_RUNTIME_BINDING_MISMATCH');
  turn.hostTurnId = 'next';
  await expect(call()).rejects.toThrow('MCP_CAPABILITY_DENIED');
});
