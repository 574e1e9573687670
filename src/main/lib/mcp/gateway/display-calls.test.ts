import { expect, test } from 'vitest';
import { plainTool } from '#main/lib/host-tools/test/plain-tool.ts';
import { echoProgram, startTestRuntime } from '../test/runtime.ts';

test('a call is shown in the words of its tool, however the engine makes it', async () => {
  const { runtime, service, scope, builtinTools, openSession, waitFor } = await startTestRuntime();
  builtinTools.registerTool({
    ...plainTool,
    name: 'look_up',
    title: ({ isDeep }) => (isDeep ? 'searchWeb' : 'search'),
    icon: 'search',
    subject: ({ query }) => query,
    link: 'sources',
    run: async () => ({ content: [] }),
  });
  await service.createCustomMcpServer(scope!, 'My 日程', echoProgram());
  await waitFor('My 日程', 'connected');
  const { turn, tools } = openSession();
  await tools.getServerEntry();
  const [{ adaptorToolNames: names } = { adaptorToolNames: [] }] = runtime.listConnectorTools([
    'My 日程',
  ]);
  const echo = names.find((name) => name.includes('echo'))!;
  const display = (name: string, input: unknown) =>
    runtime.displayCall(turn.subChatId, `mcp__nk-builtin__${name}`, input);

  const search = { icon: 'search', link: 'sources' };
  expect(display('look_up', undefined)).toEqual({ ...search, action: 'search' });
  const query = { query: 'Lisbon', isDeep: true };
  expect(display('look_up', query)).toEqual({ ...search, action: 'searchWeb', subject: 'Lisbon' });

  const connector = { title: 'Echo', icon: 'plug', subject: 'My 日程' };
  expect(display(echo, {})).toEqual(connector);
  const lazy = { toolName: echo, arguments: {} };
  expect(display('nuvikwork_mcp_tool_call', lazy)).toEqual(connector);
  // Models leave the connector's name out.
  expect(display('nuvikwork_mcp_tool_call', { toolName: 'echo' })).toEqual(connector);
  expect(display('gone', {})).toBeUndefined();
  expect(runtime.displayCall(turn.subChatId, 'Bash', {})).toBeUndefined();
});
