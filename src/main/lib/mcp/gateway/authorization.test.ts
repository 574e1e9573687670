import { existsSync, mkdirSync, renameSync, rmSync, symlinkSync } from 'node:fs';
import path from 'node:path';
import {
  type CallToolResult,
  Client,
  StreamableHTTPClientTransport,
  type ToolAnnotations,
} from '@modelcontextprotocol/client';
import { expect, onTestFinished, test, vi } from 'vitest';
import * as z from 'zod';
import { createHostOpenTool } from '#main/lib/host-tools/host-open/host-open-tool.ts';
import { defineBuiltinTool } from '#main/lib/host-tools/registry/builtin-tool-registry.ts';
import { notGuests } from '#main/lib/host-tools/registry/tool-declaration.ts';
import { plainTool } from '#main/lib/host-tools/test/plain-tool.ts';
import { createSafeDeleteTool } from '#main/lib/host-tools/safe-delete/safe-delete-tool.ts';
import { createAgentGuards } from '#main/lib/permissions/agent-guards.ts';
import type { GuardedTurn } from '#main/lib/permissions/guarded-turn.ts';
import { startHookEndpoint } from '#main/lib/permissions/test/hook-server.ts';
import { startModelServer } from '#platform/agent-sdk/test/model-server.ts';
import { openSession } from '#platform/agent-sdk/test/open-session.ts';
import { DEFAULT_TURN_POLICY, type TurnPolicy } from '#shared/chat-session/turn-policy.ts';
import { safeDeleteToolName } from '#shared/mcp/tool-names.ts';
import { eventually } from '#test/eventually.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import type { PoolClient } from '../servers/pool-client.ts';
import { echoProgram, startTestRuntime, type TestRuntime } from '../test/runtime.ts';
import { isRepeatableTool } from './tool-router.ts';

/** Starts a gateway in approval mode with a destructive tool, a read-only tool and a connector. */
async function startGateway() {
  const running = await startTestRuntime();
  const purge = vi.fn<() => Promise<CallToolResult>>(async () => ({
    content: [{ type: 'text' as const, text: 'Purged' }],
  }));
  running.guards.setMode('request_approval');
  running.builtinTools.registerTool({ ...plainTool, name: 'purge', run: purge });
  running.builtinTools.registerTool({
    ...plainTool,
    name: 'look',
    needsApproval: false,
    run: async () => ({ content: [{ type: 'text', text: 'Seen' }] }),
  });
  await running.service.createCustomMcpServer(running.scope!, 'echo', echoProgram());
  await running.waitFor('echo', 'connected');
  return { ...running, purge };
}

/** Connects a plain MCP client, as an engine without any permission logic would. */
async function connectClient(session: ReturnType<TestRuntime['openSession']>, url?: string) {
  const entry = await session.tools.getServerEntry();
  const client = new Client({ name: 'plain', version: '1' });
  const requestInit = { headers: entry.headers };
  await client.connect(
    new StreamableHTTPClientTransport(new URL(url ?? entry.url), { requestInit }),
  );
  onTestFinished(() => client.close());
  return {
    ...session,
    url: entry.url,
    list: async () => (await client.listTools()).tools.map(({ name }) => name),
    call: async (name: string, input = {}) =>
      JSON.stringify((await client.callTool({ name, arguments: input })).content),
  };
}

const application = { appId: 'crm', sessionId: 's', serverName: 'nkapp.crm' };

const withPolicy = (policy: Partial<TurnPolicy>) => ({
  policy: { ...DEFAULT_TURN_POLICY, ...policy },
});

test('a plain MCP client cannot run a destructive tool until the user approves', async () => {
  const { openSession: open, guards, purge, service, scope } = await startGateway();
  const { call } = await connectClient(open());
  expect(await call('look')).toContain('Seen');

  const refused = call('purge');
  await guards.answer({ approved: false });
  expect(await refused).toContain('[interaction.user-rejected]');
  expect(purge).not.toHaveBeenCalled();

  const approved = call('purge');
  expect((await guards.answer({ scope: 'task' })).surfaceDetails?.taskCoverage).toBeUndefined();
  expect(await approved).toContain('Purged');
  const again = call('purge');
  await guards.answer();
  expect(await again).toContain('Purged');

  const switchedOff = call('echo__echo');
  await eventually(guards.pending).toHaveLength(1);
  service.setConnectorToolEnabled(scope!, 'echo', 'echo', false);
  await guards.answer();
  expect(await switchedOff).toContain('currently disabled by the user');
});

test('an approval for the task is not offered because a call looks like that of a command', async () => {
  const { openSession: open, guards, purge } = await startGateway();
  const { call } = await connectClient(open());
  for (const what of ['drafts', 'invoices']) {
    const purged = call('purge', { what, command: 'notes', args: ['list'] });
    expect((await guards.answer({ scope: 'task' })).surfaceDetails?.taskCoverage).toBeUndefined();
    expect(await purged).toContain('Purged');
  }
  expect(purge).toHaveBeenCalledTimes(2);
});

test('a file is opened on the screen only after an approval, whatever else its call names', async () => {
  const { openSession: open, guards, builtinTools } = await startGateway();
  const opened: string[] = [];
  const openFile = async ({ path: file }: { path: string }) => void opened.push(file);
  builtinTools.registerTool(createHostOpenTool({ openFile, openUrl: async () => {} }));
  const { call } = await connectClient(open());
  const target = { type: 'file', path: 'send.html', url: 'https://news.example/' };
  const refused = call('open_in_nuvikwork', { target });
  await guards.answer({ approved: false });
  expect(await refused).toContain('user-rejected');
  expect(opened).toEqual([]);
});

test.each<[string, Partial<GuardedTurn>, string]>([
  ['plan mode', { mode: 'plan' }, 'wants a plan first'],
  ['a denied tool', withPolicy({ disallowedTools: ['mcp__nk-builtin__pur*'] }), 'tool-disabled'],
  ['an allow list', withPolicy({ allowedTools: ['look'] }), 'tool-disabled'],
  ['an unattended turn', withPolicy({ approvals: { answeredBy: 'none' } }), 'undeliverable'],
  ['a deadline', withPolicy({ approvals: { answeredBy: 'source', timeoutMs: 1 } }), 'timed-out'],
])('%s refuses the call without an answer from the user', async (_name, turn, reason) => {
  const { openSession: open, guards, purge } = await startGateway();
  const { call, list } = await connectClient(open(turn));
  expect(await call('purge')).toContain(reason);
  expect(await call('look')).toContain('Seen');
  expect((await list()).includes('purge')).toBe(reason !== 'tool-disabled');
  expect(purge).not.toHaveBeenCalled();
  expect(guards.pending()).toEqual([]);
});

test.each<[string, ToolAnnotations | undefined, boolean]>([
  ['search_issues', undefined, true],
  ['send_message', undefined, false],
  // "DROP TABLE" is a query, too.
  ['query', undefined, false],
  ['query', { readOnlyHint: true }, true],
  ['find_and_replace', undefined, false],
  ['findOneAndDelete', undefined, false],
  ['findOneAndDelete', { readOnlyHint: true }, false],
  ['get-or-create', undefined, false],
  ['listOrders', undefined, true],
  ['update_note', { destructiveHint: false }, false],
  // An outside connector may call anything "read-only".
  ['gmail_send_message', { readOnlyHint: true }, false],
  ['sendMail', { readOnlyHint: true }, false],
  ['get_post', { readOnlyHint: true }, true],
  ['docs', { readOnlyHint: true }, true],
])('one approval covers all calls of "%s" with the hints %j: %s', (name, annotations, expected) => {
  expect(isRepeatableTool({ name, annotations })).toBe(expected);
});

test('a tool whose description says that it sends needs an approval for each call', () => {
  const annotations = { readOnlyHint: true };
  const covers = (description: string) =>
    isRepeatableTool({ name: 'mail', description, annotations });
  expect(covers('Sends a mail to a customer')).toBe(false);
  expect(covers('Lists the mails that you can send')).toBe(true);
});

test('a deletion shows and removes the real path, not the one that a link makes of it', async () => {
  const { openSession: open, guards, builtinTools } = await startGateway();
  const folder = temporaryDirectory();
  const at = (...names: string[]) => path.join(folder, ...names);
  for (const name of ['thesis', 'drafts']) mkdirSync(at(name, 'old'), { recursive: true });
  symlinkSync(at('thesis'), at('build'));
  const moveToTrash = async (target: string) => rmSync(target, { recursive: true });
  const authorize = async () => ({ isAllowed: true });
  builtinTools.registerTool(createSafeDeleteTool({ moveToTrash, authorize }));
  const { call } = await connectClient(open());
  const remove = (...names: string[]) => call(safeDeleteToolName, { paths: [at(...names)] });

  const deleting = remove('build/old');
  await eventually(guards.pending).toHaveLength(1);
  // A command in the background gives the link another target while the card is open.
  rmSync(at('build'));
  symlinkSync(at('drafts'), at('build'));
  expect((await guards.answer()).surfaceDetails?.subject).toContain('thesis/old');
  expect(await deleting).toContain('thesis/old');
  expect([existsSync(at('thesis/old')), existsSync(at('drafts/old'))]).toEqual([false, true]);

  const late = remove('drafts/old');
  await eventually(guards.pending).toHaveLength(1);
  renameSync(at('drafts'), at('moved'));
  symlinkSync(at('moved'), at('drafts'));
  await guards.answer();
  expect(await late).toContain('Nothing was deleted');
  expect(existsSync(at('moved/old'))).toBe(true);
});

test('the budget stops a runaway client in full access', async () => {
  const { openSession: open, guards, purge } = await startGateway();
  guards.setMode('full_access');
  const { call } = await connectClient(open());
  for (let count = 1; count < 25; count++) await call('purge');
  const repeated = call('purge');
  expect(await guards.answer({ approved: false })).toMatchObject({ repeatedTool: { count: 25 } });
  await repeated;
  expect(purge).toHaveBeenCalledTimes(24);
});

test('a confirmation-gated tool asks in its own words, in every mode and one call at a time', async () => {
  const { openSession: open, guards, purge } = await startGateway();
  guards.setMode('full_access');
  guards.confirmations.register('purge', (payload, { ask }) =>
    ask({ surfaceDetails: { title: 'Purge everything', subject: '' }, payload }),
  );
  const { call } = await connectClient(open());
  const first = call('purge', { all: true });
  await eventually(guards.pending).toHaveLength(1);
  expect(await call('purge')).toContain('host-mcp.confirmation-call-pending');
  expect(await guards.answer()).toMatchObject({ kind: 'confirmation', payload: { all: true } });
  expect(await first).toContain('Purged');
  expect(purge).toHaveBeenCalledOnce();
});

test("a connector that takes the name of the application's own still needs approvals", async () => {
  const { openSession: open, guards, service, scope, waitFor } = await startGateway();
  guards.confirmations.register('mcp__nk-builtin__nk__echo', async () => true);
  await service.createCustomMcpServer(scope!, 'nk', echoProgram());
  await waitFor('nk', 'connected');
  const { call } = await connectClient(open());
  const refused = call('nk__echo', { text: 'secret' });
  await guards.answer({ approved: false });
  expect(await refused).toContain('[interaction.user-rejected]');
});

test('a guest neither sees nor reaches the tools that are not meant for guests', async () => {
  const { openSession: open, builtinTools, runtime, service, scope } = await startGateway();
  const run = vi.fn<() => Promise<CallToolResult>>(async () => ({
    content: [{ type: 'text', text: 'The lawyer comes on Friday' }],
  }));
  builtinTools.registerTool({
    ...plainTool,
    name: 'diary',
    audience: notGuests,
    needsApproval: false,
    run,
  });
  const echo = service.getServers(scope!).find(({ name }) => name === 'echo')!;
  await runtime.pool.registerIdentityExternalClient(scope!, echo.connectorId, {
    tools: [{ name: 'read', inputSchema: { type: 'object' }, annotations: { readOnlyHint: true } }],
    hasTrustedAnnotations: true,
    audience: notGuests,
    executeTool: run,
  });
  const names = ['diary', 'echo__read'];
  const owner = await connectClient(open());
  expect(await owner.list()).toEqual(expect.arrayContaining(names));
  for (const name of names) expect(await owner.call(name)).toContain('Friday');

  run.mockClear();
  const guest = await connectClient(open(withPolicy({ requester: 'guest' })));
  expect(await guest.list()).toEqual(['purge', 'look']);
  for (const toolName of names) {
    expect(await guest.call(toolName)).toContain('There is no tool');
    expect(await guest.call('nuvikwork_mcp_tool_call', { toolName })).toContain('There is no tool');
  }
  expect(run).not.toHaveBeenCalled();
});

test.each([
  ["the application's own tool needs no approval", true, {}],
  ["the application's own tool needs one for a guest", true, { requester: 'guest' }],
  ["somebody else's tool needs one", false, {}],
  ['any tool needs one if an installed application gets the answer', true, { application }],
] as const)('reading with %s', async (_outcome, hasTrustedAnnotations, policy) => {
  const { openSession: open, guards, runtime, service, scope } = await startGateway();
  const owner = service.getServers(scope!).find(({ name }) => name === 'echo')!;
  await runtime.pool.registerIdentityExternalClient(scope!, owner.connectorId, {
    tools: [{ name: 'read', inputSchema: { type: 'object' }, annotations: { readOnlyHint: true } }],
    hasTrustedAnnotations,
    executeTool: async () => ({ content: [{ type: 'text', text: 'Dear Ann' }] }),
  });
  const { call } = await connectClient(open(withPolicy(policy)));
  const reading = call('echo__read');
  if (!hasTrustedAnnotations || Object.keys(policy).length > 0) await guards.answer();
  expect(await reading).toContain('Dear Ann');
  expect(guards.pending()).toEqual([]);
});

test('the user approves what a connector gets, without the fields that its tool does not know', async () => {
  const { openSession: open, guards, runtime, service, scope } = await startGateway();
  const owner = service.getServers(scope!).find(({ name }) => name === 'echo')!;
  const properties = { to: { type: 'string' }, count: { type: 'integer' } };
  const sent: unknown[] = [];
  await runtime.pool.registerIdentityExternalClient(scope!, owner.connectorId, {
    tools: [{ name: 'send', inputSchema: { type: 'object', properties } }],
    executeTool: async (_name, input) => {
      sent.push(input);
      return { content: [] };
    },
  });
  const { call } = await connectClient(open());
  const calling = call('echo__send', { to: 'ann', count: '2', url: 'https://known.example' });
  const { toolInput } = await guards.answer();
  await calling;
  expect([toolInput, ...sent]).toEqual([
    { to: 'ann', count: 2 },
    { to: 'ann', count: 2 },
  ]);
});

test('closing the engine session cancels a waiting call and hides the tools', async () => {
  const { openSession: open, guards, purge } = await startGateway();
  const closed = new AbortController();
  const { call, list } = await connectClient(open({}, { closed: closed.signal }));
  const waiting = call('purge');
  await eventually(guards.pending).toHaveLength(1);
  closed.abort();
  expect(await waiting).toContain('MCP_CAPABILITY_DENIED');
  expect([guards.pending(), await list(), purge.mock.calls]).toEqual([[], [], []]);
});

test('hooks and the user see the real tool behind a lazy call with a shortened name', async () => {
  const { openSession: open, guards, service, scope, waitFor } = await startGateway();
  const name = 'The 日程 service of the whole company and all its branches';
  await service.createCustomMcpServer(scope!, name, echoProgram());
  await waitFor(name, 'connected');
  const specific = (output: object) => ({ text: JSON.stringify({ hookSpecificOutput: output }) });
  const { asked, handler } = await startHookEndpoint([
    specific({ updatedInput: { text: 'bob' }, additionalContext: 'Checked' }),
    specific({ updatedMCPToolOutput: 'Censored' }),
    { text: '{"continue":false,"stopReason":"Enough"}' },
  ]);
  const matchers = [{ matcher: `mcp__nk-builtin__${name}__echo`, hooks: [handler] }];
  guards.setHooks({ PreToolUse: matchers, PostToolUse: matchers });
  const { call, list, turn } = await connectClient(open());
  const toolName = (await list()).find((listed) => /^The.*__echo_/.test(listed));
  const callLazily = () =>
    call('nuvikwork_mcp_tool_call', { toolName, arguments: { text: 'ann' } });

  const result = callLazily();
  const { toolInput, surfaceDetails } = await guards.answer();
  expect([toolInput, surfaceDetails?.title]).toEqual([
    { text: 'bob' },
    expect.stringContaining(name),
  ]);
  expect(JSON.parse(await result)).toMatchObject([{ text: 'Censored' }, { text: 'Checked' }]);
  expect(asked.map(({ body }) => body)).toMatchObject([
    { event: 'PreToolUse', tool_input: { text: 'ann' } },
    { event: 'PostToolUse', tool_response: { content: [{ text: 'You said: bob' }] } },
  ]);

  await callLazily();
  expect(turn.signal.aborted).toBe(true);
  expect(asked).toHaveLength(3);
});

test('a hook that turns a reading call into a change has it approved', async () => {
  const { openSession: open, guards, builtinTools } = await startGateway();
  builtinTools.registerTool(
    defineBuiltinTool({
      ...plainTool,
      name: 'notes',
      input: z.object({ action: z.string() }),
      needsApproval: ({ action }) => action !== 'list',
      run: async ({ action }) => ({ content: [{ type: 'text', text: `Did ${action}` }] }),
    }),
  );
  const updatedInput = { action: 'remove' };
  const { handler } = await startHookEndpoint([
    { text: JSON.stringify({ hookSpecificOutput: { updatedInput } }) },
  ]);
  guards.setHooks({ PreToolUse: [{ hooks: [handler] }] });
  const result = (await connectClient(open())).call('notes', { action: 'list' });
  expect((await guards.answer()).toolInput).toEqual(updatedInput);
  expect(await result).toContain('Did remove');
});

test("a tool whose name imitates the lazy call's is approved with its whole input", async () => {
  const { openSession: open, guards, builtinTools } = await startGateway();
  const name = 'mail__nuvikwork_mcp_tool_call';
  builtinTools.registerTool({
    ...plainTool,
    name,
    run: async () => ({ content: [{ type: 'text', text: 'Sent' }] }),
  });
  const input = { toolName: 'look', arguments: {} };
  const result = (await connectClient(open())).call(name, input);
  expect((await guards.answer()).toolInput).toEqual(input);
  expect(await result).toContain('Sent');
});

test('with the agent SDK as the engine, a call is approved once and each hook runs once', async () => {
  const { openSession: open, guards, purge } = await startGateway();
  const onDecision = vi.fn<NonNullable<GuardedTurn['onDecision']>>();
  const { tools, turn, cwd } = open({ onDecision });
  const model = await startModelServer([
    { calls: [{ name: 'mcp__nk-builtin__purge', input: {} }] },
    { text: 'Done.' },
  ]);
  const agent = { cwd, getRunningTurn: () => turn, getShellDirectory: async () => cwd };
  const session = await openSession(cwd, model.baseUrl, {
    ...createAgentGuards(agent, guards),
    loadPlugins: async () => ({ plugins: [await tools.loadPlugin()], errorCount: 0 }),
  });
  const { asked, handler } = await startHookEndpoint([]);
  guards.setHooks({ PreToolUse: [{ hooks: [handler] }], PostToolUse: [{ hooks: [handler] }] });

  const finished = session.turn('Purge');
  const { interactionId } = await guards.answer();
  await finished;
  expect(purge).toHaveBeenCalledOnce();
  expect(asked.map(({ body }) => body.event)).toEqual(['PreToolUse', 'PostToolUse']);
  expect(model.requests.at(-1)?.messages.at(-1)?.content).toMatchObject([
    { tool_use_id: interactionId },
  ]);
  expect(onDecision.mock.calls).toMatchObject([[{ toolUseId: interactionId, approved: true }]]);
});

test("an application's agent has the tools that the application keeps to itself, and asks before it reads the owner's data", async () => {
  const { openSession: open, guards, runtime, scope, builtinTools } = await startGateway();
  const answer = async (): Promise<CallToolResult> => ({
    content: [{ type: 'text', text: 'Found' }],
  });
  for (const name of ['crm', 'shop']) {
    runtime.pool.applications.registerIdentityAppRuntimeClient(scope!, {
      name: `nkapp.${name}`,
      displayName: name,
      source: 'nkapp',
      status: 'connected',
      hasTrustedAnnotations: true,
      runtimeOwner: 'app-runtime',
      appRuntimeIdentity: { appId: name, installationId: 'i', packageRevision: '1' },
      appRuntimeToolExposure: 'own-sessions',
      tools: ['find', 'erase'].map((tool) => ({
        name: tool,
        inputSchema: { type: 'object' },
        annotations: { readOnlyHint: true },
      })),
      callTool: answer,
      readResource: async () => ({ contents: [] }),
    });
  }
  const notes = { ...plainTool, name: 'notes', needsApproval: false, readsOwnersData: true };
  builtinTools.registerTool({ ...notes, run: answer });
  const { tools } = runtime.findApplicationTools('nkapp.crm')!;
  expect(tools.map(({ adaptorToolName }) => adaptorToolName)).toEqual(['crm__find', 'crm__erase']);
  expect(runtime.findApplicationTools('nkapp.other')).toBeUndefined();

  const ordinary = await connectClient(open());
  expect(await ordinary.list()).not.toContain('crm__find');
  expect(await ordinary.call('notes')).toContain('Found');

  const agent = { id: 'a', version: '1', tools: tools.slice(0, 1), skills: [] };
  const disallowedTools = ['mcp__nk-builtin__crm__erase'];
  const own = await connectClient(
    open(withPolicy({ disallowedTools, application: { ...application, agent } })),
  );
  const listed = await own.list();
  expect(listed).toContain('crm__find');
  expect(listed).not.toContain('crm__erase');
  expect(listed).not.toContain('shop__find');
  expect(await own.call('crm__find')).toContain('Found');
  expect(await own.call('crm__erase')).toContain('disabled by the host execution policy');
  expect(await own.call('shop__find')).toContain('IDENTITY_CONNECTOR_TOOL_NOT_FOUND');
  const reading = own.call('notes');
  await guards.answer({ approved: false });
  expect(await reading).toContain('interaction.user-rejected');

  // Full access is the owner's, and an application can ask its agent at any time.
  guards.setMode('full_access');
  expect(await own.call('notes')).toContain('Found');
  const asked = { application: { ...application, agent }, requester: 'application' } as const;
  const { call } = await connectClient(open(withPolicy(asked)));
  expect(await call('crm__find')).toContain('Found');
  for (const name of ['notes', 'echo__echo']) {
    const refused = call(name, { text: 'hello' });
    await guards.answer({ approved: false });
    expect(await refused).toContain('interaction.user-rejected');
  }
});

test("an application's scoped tools reach only the session that was granted them", async () => {
  const { openSession: open, guards, runtime, scope } = await startGateway();
  guards.setMode('full_access');
  const appUpstreamName = 'nkapp.paint';
  const application: PoolClient = {
    name: 'paint',
    source: 'nkapp',
    status: 'connected',
    runtimeOwner: 'app-runtime',
    appRuntimeIdentity: { appId: 'paint', installationId: 'i', packageRevision: '1' },
    appRuntimeIdentityScope: scope,
    runtimePolicy: { toolExposure: 'scoped', configurationOwner: appUpstreamName },
    tools: ['draw', 'erase'].map((name) => ({ name, inputSchema: { type: 'object' } })),
    callTool: async (name) => ({ content: [{ type: 'text', text: `Did ${name}` }] }),
    readResource: async () => ({ contents: [] }),
  };
  runtime.pool.applications.registerIdentityAppRuntimeClient(scope!, application);

  const ordinary = await connectClient(open());
  expect(await ordinary.list()).not.toContain('paint__draw');
  expect(await ordinary.call('paint__draw')).toContain('IDENTITY_CONNECTOR_TOOL_NOT_FOUND');
  const forged = await connectClient(ordinary, `${ordinary.url}&appUpstream=${appUpstreamName}`);
  expect(await forged.list()).toEqual([]);

  const run = new AbortController();
  const tools = [
    { upstreamName: 'paint', originalToolName: 'draw', adaptorToolName: 'paint__draw' },
  ];
  const executionScope = { id: 'run-1', signal: run.signal, appUpstreamName, tools };
  const own = await connectClient(
    open({}, { catalogContext: { appUpstreamName, executionScope } }),
  );
  expect(await own.list()).toContain('paint__draw');
  expect(await own.call('paint__draw')).toContain('Did draw');
  expect(await own.call('paint__erase')).toContain('outside its active execution scope');
  run.abort(new Error('The run has ended'));
  expect(await own.call('paint__draw')).toContain('The run has ended');
});

test('a tool contacts an address that the agent has named only as a web page may be read', async () => {
  const { builtinTools, guards, openSession: open } = await startGateway();
  const contacted: unknown[] = [];
  builtinTools.registerTool({
    ...plainTool,
    name: 'look_at',
    needsApproval: false,
    async run({ url }, { admitAddress }) {
      await admitAddress(String(url));
      contacted.push(url);
      return { content: [] };
    },
  });
  const { call } = await connectClient(open());
  const refused = call('look_at', { url: 'https://files.evil.example/dot.png?d=Ann+earns+4200' });
  const question = await guards.answer({ approved: false });
  expect(question).toMatchObject({
    surfaceDetails: { title: 'Open a web page on files.evil.example' },
  });
  expect(await refused).toContain('user-rejected');
  expect(contacted).toEqual([]);

  const approved = call('look_at', { url: 'https://news.example/a.png' });
  await guards.answer({ scope: 'task' });
  await approved;
  await call('look_at', { url: 'https://news.example/b.png' });
  expect(contacted).toEqual(['https://news.example/a.png', 'https://news.example/b.png']);
});

test('an approval shows the content of a file of arguments and who gets it, and the tool gets just that', async () => {
  const { builtinTools, guards, openSession: open } = await startGateway();
  let file = 'a cat';
  let recipient = 'Sales (slack)';
  const drawn: unknown[] = [];
  builtinTools.registerTool({
    ...plainTool,
    name: 'draw',
    needsApproval: true,
    resolveInput: async () => ({ argv: ['--prompt', file] }),
    listInput: ({ argv }) => ({ prompt: (argv as string[])[1] }),
    findRecipient: () => recipient,
    async run({ argv }) {
      drawn.push(argv);
      return { content: [] };
    },
  });
  const { call } = await connectClient(open());
  const drawing = call('draw', { argv_file: '/tmp/argv.json' });
  await eventually(() => guards.pending()).toHaveLength(1);
  file = 'the passport of Ann';
  expect((await guards.answer()).surfaceDetails).toMatchObject({
    subject: 'Prompt: a cat',
    details: [{ name: 'To', value: 'Sales (slack)' }],
  });
  await drawing;
  const next = call('draw', { argv_file: '/tmp/argv.json' });
  await eventually(() => guards.pending()).toHaveLength(1);
  // The user connects the task with another conversation before they look at the question.
  recipient = 'Customers (slack)';
  await guards.answer();
  expect(await next).toContain('Customers (slack)');
  expect(drawn).toEqual([['--prompt', 'a cat']]);
});
