import { expect, onTestFinished, test } from 'vitest';
import { businessAdmission } from '#main/lib/system/lifecycle/business-admission.ts';
import { startModelServer } from '#platform/agent-sdk/test/model-server.ts';
import { openSession } from '#platform/agent-sdk/test/open-session.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { echoProgram, startTestRuntime } from './test/runtime.ts';

test('a server that was added is listed, called, switched off and gone', async () => {
  const { service, scope, openSession: openToolSession } = await startTestRuntime();
  await service.createCustomMcpServer(scope!, 'echo', echoProgram());
  const { tools } = openToolSession();
  const name = 'mcp__nk-builtin__echo__echo';
  const call = { calls: [{ name, input: { text: 'hello' } }] };
  const model = await startModelServer([
    call,
    { text: 'It works.' },
    call,
    { text: 'It is off.' },
    { text: 'It is gone.' },
  ]);
  const session = await openSession(temporaryDirectory(), model.baseUrl, {
    loadPlugins: async () => ({ plugins: [await tools.loadPlugin()], errorCount: 0 }),
  });
  const results = () => JSON.stringify(model.requests.at(-1)?.messages.at(-1)?.content);
  const offered = () => model.requests.at(-1)?.tools?.map((tool) => tool.name) ?? [];

  await session.turn('Say hello');
  expect(offered()).toContain(name);
  expect(results()).toContain('You said: hello');

  service.setConnectorToolEnabled(scope!, 'echo', 'echo', false);
  await session.turn('Say hello again');
  expect(results()).toContain('currently disabled by the user');

  await service.removeServer(scope!, 'echo');
  await session.agent.reloadPlugins();
  await session.turn('What can you do?');
  expect(offered()).not.toContainEqual(expect.stringContaining('nk-builtin'));
  expect(service.getServers(scope!)).toEqual([]);
});

test('servers are connected once the data of the user has moved', async () => {
  const { runtime, service, scope, waitFor } = await startTestRuntime();
  const open = businessAdmission.close('business');
  onTestFinished(open);
  await service.createCustomMcpServer(scope!, 'echo', echoProgram());
  expect(runtime.getStatus().upstreamCount).toBe(0);
  open();
  await waitFor('echo', 'connected');
});

test('what the product does not allow any more ends at once, and can only be removed', async () => {
  const { service, scope, waitFor, blockSources } = await startTestRuntime();
  await service.createCustomMcpServer(scope!, 'echo', echoProgram());
  await waitFor('echo', 'connected');
  blockSources('custom');
  await waitFor('echo', 'disabled');
  const denied = 'IDENTITY_CONNECTOR_ACCESS_DENIED';
  await expect(service.createCustomMcpServer(scope!, 'more', echoProgram())).rejects.toThrow(
    denied,
  );
  await expect(service.updateCustomMcpServer(scope!, 'echo', { command: 'x' })).rejects.toThrow(
    denied,
  );
  await service.setServerEnabled(scope!, 'echo', false);
  await expect(service.setServerEnabled(scope!, 'echo', true)).rejects.toThrow(denied);
  await service.removeServer(scope!, 'echo');
  expect(service.getServers(scope!)).toEqual([]);
});
