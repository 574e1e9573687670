import { once } from 'node:events';
import { type IncomingMessage, request } from 'node:http';
import { existsSync, mkdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import path from 'node:path';
import { text } from 'node:stream/consumers';
import { expect, onTestFinished, test, vi } from 'vitest';
import * as z from 'zod';
import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import type { HostToolCall } from '#main/lib/host-tools/registry/host-tool-call.ts';
import { plainTool } from '#main/lib/host-tools/test/plain-tool.ts';
import { businessAdmission } from '#main/lib/system/lifecycle/business-admission.ts';
import { DEFAULT_TURN_POLICY, type TurnPolicy } from '#shared/chat-session/turn-policy.ts';
import { silentLogger } from '#shared/logger.ts';
import type { ConnectorPreferences } from '#shared/mcp/connector.ts';
import { eventually } from '#test/eventually.ts';
import { refuseNextPort } from '#test/reserved-port.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { echoProgram, startTestRuntime } from '../test/runtime.ts';
import type { PoolClient } from '../servers/pool-client.ts';
import { combineAbortSignals } from './abort-scope.ts';
import {
  applyHostMcpHookDecision,
  HostMcpConfirmationLeaseRegistry,
  resolveDisabledDirectToolDenial,
} from './call-control.ts';
import { DevizOvevMcpAdaptor } from './host-gateway.ts';
import { parseMcpAdaptorRequestScope } from './request-scope.ts';
import {
  readConnectorToolPolicy,
  resolveAgentMcpDiscoveryCatalog,
  resolveAgentMcpToolCatalog,
} from './tool-catalog.ts';
import {
  describeServer,
  generateAdaptorToolName,
  ToolRegistry,
  ToolRegistryDedup,
} from './tool-registry.ts';
import { searchTools } from './tool-search.ts';
import { getVisibleToolsForMcpBindingSync, isToolVisibleToMcpApp } from './tool-visibility.ts';

async function openGateway() {
  const running = await startTestRuntime();
  const { tools, endTurn } = running.openSession();
  const entry = await tools.getServerEntry();
  const headers: Record<string, string> = {
    ...entry.headers,
    'content-type': 'application/json',
    accept: 'application/json, text/event-stream',
  };
  return { ...running, url: entry.url, headers, endTurn };
}

/** Node's `fetch` would refuse to send some of these headers. */
async function send(
  url: string,
  headers: Record<string, string | string[]>,
  body: unknown,
  method = 'POST',
): Promise<{ status?: number; text: string }> {
  const sent = request(url, { method, headers, agent: false });
  sent.end(typeof body === 'string' ? body : JSON.stringify(body));
  const [response] = (await once(sent, 'response')) as [IncomingMessage];
  return { status: response.statusCode, text: await text(response) };
}

const list = { jsonrpc: '2.0', id: 1, method: 'tools/list' };
const call = (name: string, input = {}, id = 2) => ({
  jsonrpc: '2.0',
  id,
  method: 'tools/call',
  params: { name, arguments: input },
});

test('requests need the access token, and tools need a capability token', async () => {
  const { url, headers, service, scope, waitFor, endTurn, signInAs } = await openGateway();
  const { origin } = new URL(url);
  await service.createCustomMcpServer(scope!, 'echo', echoProgram());
  await waitFor('echo', 'connected');
  const status = async (change: Record<string, string>, body: unknown = list, method = 'POST') =>
    (await send(url, { ...headers, ...change }, body, method)).status;

  expect(await status({})).toBe(200);
  expect(await status({ 'x-api-key': 'guessed' })).toBe(401);
  expect(await status({ 'x-api-key': '', authorization: `Bearer ${headers['x-api-key']}` })).toBe(
    401,
  );
  expect(await status({ origin: 'https://evil.example' })).toBe(403);
  expect(await status({ origin: url })).toBe(403);
  expect(await status({ 'sec-fetch-site': 'cross-site' })).toBe(403);
  expect(await status({ host: 'evil.example' })).toBe(403);
  expect(await status({}, list, 'OPTIONS')).toBe(403);
  expect(await status({}, '', 'GET')).toBe(405);
  expect(await status({ 'content-type': 'text/plain' })).toBe(415);
  expect(await status({}, 'x'.repeat(5_000_000))).toBe(413);
  expect(await status({}, '{"jsonrpc"')).toBe(400);

  const ask = async (body: unknown, change = {}) =>
    (await send(url, { ...headers, ...change }, body)).text;
  const greeting = call('echo__echo', { text: 'hello' });
  const unknown = { 'x-internal-capability': 'guessed' };
  expect(await ask(list)).toContain('echo__echo');
  expect(await ask(list, unknown)).toContain('"tools":[]');
  expect(await ask(greeting)).toContain('You said: hello');
  expect(await ask(greeting, unknown)).toContain('MCP_CAPABILITY_DENIED');
  // The capability token is not valid at another conversation's URL.
  for (const address of [origin, `${origin}/chat/other?subChatId=sub-chat`]) {
    expect((await send(address, headers, list)).text).toContain('"tools":[]');
  }
  expect(await send(`${origin}/upstream/echo`, headers, list)).toMatchObject({
    status: 400,
    text: expect.stringContaining('MCP route is invalid'),
  });
  const resource = (method: string, uri?: string) => ({ ...list, method, params: { uri } });
  const note = resource('resources/read', 'echo://note');
  expect(await ask(note)).toContain('IDENTITY_CONNECTOR_RESOURCE_NOT_OWNED');
  expect(await ask(resource('resources/list'))).toContain('echo://note');
  expect(await ask(note)).toContain('A note');
  // A new connector of the same name starts at the same revision, but has listed nothing to this session.
  await service.removeServer(scope!, 'echo');
  await service.createCustomMcpServer(scope!, 'echo', echoProgram());
  await waitFor('echo', 'connected');
  expect(await ask(note)).toContain('IDENTITY_CONNECTOR_REVISION_STALE');
  endTurn();
  expect(await ask(greeting)).toContain('MCP_CAPABILITY_DENIED');
  signInAs('bob');
  expect(await ask(list)).toContain('"tools":[]');
});

test.each<[string, Partial<TurnPolicy>]>([
  ['a guest', { requester: 'guest' }],
  ['an application', { application: { appId: 'crm', sessionId: 's', serverName: 'nkapp.crm' } }],
])("the agent of %s reads none of the owner's resources", async (_whose, change) => {
  const { openSession, service, scope, waitFor } = await startTestRuntime();
  await service.createCustomMcpServer(scope!, 'echo', echoProgram());
  await waitFor('echo', 'connected');
  const policy = { ...DEFAULT_TURN_POLICY, ...change };
  const { request: ask } = openSession({ source: 'im', policy });
  expect(await ask('resources/list')).toContain('"resources":[]');
  const note = await ask('resources/read', { uri: 'echo://note' });
  expect(note).toContain('IDENTITY_CONNECTOR_RESOURCE_NOT_OWNED');
});

test('the gateway stops listening even if its configuration file cannot be removed', async () => {
  const { url, headers, configFile, stop } = await openGateway();
  rmSync(configFile);
  mkdirSync(configFile);
  await stop();
  await expect(send(url, headers, list)).rejects.toThrow('ECONNREFUSED');
});

test('a large tool list is replaced by the lookup tools', async () => {
  const { url, headers, service, scope, waitFor } = await openGateway();
  await service.createCustomMcpServer(scope!, 'much', echoProgram('versatile'));
  await service.createCustomMcpServer(scope!, 'echo', { ...echoProgram(), lazyLoadable: false });
  await Promise.all([waitFor('much', 'connected'), waitFor('echo', 'connected')]);
  const ask = async (body: unknown) => (await send(url, headers, body)).text;
  const use = (tool: string, input: object) => ask(call(`nuvikwork_mcp_tool_${tool}`, input));
  const listed = await ask(list);
  expect(listed).toContain('"name":"echo__echo"');
  expect(listed).not.toContain('"name":"much__echo"');
  // A message names the services, so that the list stays the same and can be cached.
  expect(listed).not.toContain('much');

  expect(await use('list', { keyword: 'DO_4' })).toContain('\\"total\\":11');
  expect(await use('get', { toolName: 'much__echo' })).toContain('inputSchema');
  const greeting = { toolName: 'much__echo', arguments: { text: 'hello' } };
  expect(await use('call', greeting)).toContain('You said: hello');
  expect(await use('call', { toolName: 'much__echo', text: 'hello' })).toContain('You said: hello');
  const unreadable = { toolName: 'much__echo', arguments: 'hello' };
  expect(await use('call', unreadable)).toContain('nothing was called');
  expect(await use('call', { toolName: 'much__ecko' })).toContain('Similar names: much__echo');
  expect(await use('call', { toolName: 'nuvikwork_mcp_tool_call' })).toContain('There is no tool');
  service.setConnectorToolEnabled(scope!, 'much', 'echo', false);
  expect(await use('call', greeting)).toContain('[connector.tool-disabled]');
  await service.removeServer(scope!, 'much');
  expect(await ask(list)).not.toContain('nuvikwork_mcp_tool');
});

test('a tool gets each value of a forwarded header, and never the capability token', async () => {
  const { url, headers, builtinTools } = await openGateway();
  const calls: HostToolCall[] = [];
  builtinTools.registerTool({
    ...plainTool,
    name: 'look',
    async run(_input, context) {
      calls.push(context);
      return { content: [] };
    },
  });
  await send(url, { ...headers, 'x-dovri-model': ['one', 'two'] }, call('look'));
  expect(calls[0]?.forwardedHeaders?.get('x-dovri-model')).toEqual(['one', 'two']);
  expect(calls[0]?.headers.has('x-internal-capability')).toBe(false);
});

test('a built-in tool is judged and run with what its schema makes of the call', async () => {
  const { url, headers, builtinTools } = await openGateway();
  const seen: unknown[] = [];
  builtinTools.registerTool({
    ...plainTool,
    name: 'clear',
    input: z.object({ all: z.boolean() }),
    needsApproval: (input) => seen.push(input) < 0,
    run: async (input) => {
      seen.push(input);
      return { content: [] };
    },
  });
  await send(url, headers, call('clear', { all: 'true', other: 1 }));
  expect(seen).toEqual([{ all: true }, { all: true }]);
});

test('a call is aborted on disconnect and on cancellation', async () => {
  const { url, headers, builtinTools } = await openGateway();
  const started = vi.fn<() => void>();
  const ended = vi.fn<(callId: string) => void>();
  builtinTools.registerTool({
    ...plainTool,
    name: 'wait',
    run: (_input, { signal, callId }) =>
      new Promise((_resolve, reject) => {
        started();
        signal.addEventListener('abort', () => {
          ended(callId);
          reject(new Error('Stopped'));
        });
      }),
  });
  const withdrawn = send(url, headers, call('wait', {}, 10));
  const leaving = request(url, { method: 'POST', headers, agent: false });
  leaving.on('error', () => {});
  leaving.end(JSON.stringify(call('wait', {}, 11)));
  await eventually(() => started).toHaveBeenCalledTimes(2);
  leaving.destroy();
  await eventually(() => ended).toHaveBeenCalledWith('11');
  const notice = { jsonrpc: '2.0', method: 'notifications/cancelled', params: { requestId: 10 } };
  await send(url, headers, notice);
  expect((await withdrawn).text).toContain('Stopped');
  expect(ended.mock.calls.flat()).toEqual(['11', '10']);
});

test('the config file is private and exists only while the gateway runs', async () => {
  const { url, headers, configFile, runtime, stop } = await openGateway();
  expect(runtime.getStatus()).toMatchObject({ running: true, port: Number(new URL(url).port) });
  const config = JSON.parse(readFileSync(configFile, 'utf8'));
  const token = headers['x-api-key'];
  expect(config).toEqual({
    url: new URL(url).origin,
    token,
    headers: { 'x-api-key': token },
  });
  expect(statSync(configFile).mode & 0o777).toBe(0o600);
  await stop();
  expect(existsSync(configFile)).toBe(false);
  expect(runtime.getStatus()).toMatchObject({ running: false, upstreamCount: 0 });
});

test('a failed close is thrown only during a data migration', async () => {
  const configFile = path.join(temporaryDirectory(), 'mcp-adaptor.config');
  const close = async (): Promise<never> => {
    throw new Error('Still at work');
  };
  const gateway = new DevizOvevMcpAdaptor({
    createHandler: async () => ({ close }) as never,
    port: 0,
    configFile: () => configFile,
    log: silentLogger,
  });
  await gateway.ensureMcpAdaptorReady();
  gateway.prepareForRequests();
  await gateway.stop();
  await gateway.ensureMcpAdaptorReady();
  gateway.prepareForRequests();
  onTestFinished(businessAdmission.close('business'));
  await expect(gateway.stop()).rejects.toThrow('Still at work');
});

test('the gateway takes another port if the system has reserved its own', async () => {
  refuseNextPort();
  const configFile = path.join(temporaryDirectory(), 'mcp-adaptor.config');
  const gateway = new DevizOvevMcpAdaptor({
    createHandler: async () => ({ close: async () => {} }) as never,
    port: 54_345,
    configFile: () => configFile,
    log: silentLogger,
  });
  await gateway.ensureMcpAdaptorReady();
  expect(existsSync(configFile)).toBe(true);
  await gateway.stop();
});

test('the request scope is parsed from the URL', () => {
  const parse = (address: string) =>
    parseMcpAdaptorRequestScope(new URL(address, 'http://127.0.0.1'));
  for (const [address, scope] of [
    ['/', {}],
    ['/chat/a%2Fb/?subChatId=s', { sourceChatId: 'a/b', subChatId: 's' }],
    ['/chat/a/more', {}],
    [
      '/chat/a?subChatId=s&appUpstream=nkapp.x&executionScope=1:2',
      {
        sourceChatId: 'a',
        subChatId: 's',
        appUpstreamName: 'nkapp.x',
        executionScopeId: '1:2',
      },
    ],
  ] as const) {
    expect(parse(address)).toEqual(scope);
  }
  for (const [address, message] of [
    ['/?executionScope=1', 'MCP execution scope requires its App Agent Session route'],
    ['/chat/a?subChatId=s&executionScope=1', 'requires its App Agent Session route'],
    ['/chat/a?appUpstream=nkapp.', 'App Agent MCP upstream is invalid'],
    ['/chat/a?executionScope=-', 'MCP execution scope is invalid'],
  ] as const) {
    expect(() => parse(address)).toThrow(message);
  }
});

test('tool names are unique and at most 64 characters long', () => {
  const generate = (name: string, tool: string) => generateAdaptorToolName({ name }, tool);
  expect(generate('github', 'create_issue')).toBe('github__create_issue');
  const names = [
    ['My notes', 'a'],
    ['My-notes', 'a'],
    ['日程', 'list'],
    ['日历', 'list'],
    ['Two words', 'list_directory_with_sizes_and_more'],
    ['x', 'y'.repeat(200)],
    ['x', `${'y'.repeat(200)}z`],
  ].map(([server, tool]) => generate(server!, tool!));
  expect(new Set(names).size).toBe(names.length);
  for (const name of names) expect(`mcp__nk-builtin__${name}`).toMatch(/^[\w-]{1,64}$/);
});

const inputSchema = { type: 'object' as const };

function upstream(name: string, tools: string[], more: Partial<PoolClient> = {}): PoolClient {
  return {
    name,
    source: 'custom',
    status: 'connected',
    tools: tools.map((tool) => ({ name: tool, inputSchema })),
    callTool: async () => ({ content: [] }),
    readResource: async () => ({ contents: [] }),
    ...more,
  };
}

test('the catalogue applies the visibility rules and survives a failing upstream', async () => {
  const ui = (name: string, value: unknown) => ({ name, inputSchema, _meta: { ui: value } });
  const shown = [
    ui('both', { visibility: ['model', 'app'] }),
    ui('unsaid', {}),
    ui('app', { visibility: ['app'] }),
    ui('none', { visibility: [] }),
    ui('odd', { visibility: ['model', 'other'] }),
    ui('broken', null),
    ui('twice', { visibility: ['app', 'app'] }),
  ];
  const apps = shown.filter(isToolVisibleToMcpApp).map(({ name }) => name);
  expect(apps).toEqual(['both', 'unsaid', 'app']);

  const upstreams = [
    upstream('views', [], { tools: shown }),
    upstream('mail', ['read', 'send'], { lazyLoadable: false }),
    upstream('gone', ['x'], { getAllowedTools: () => Promise.reject(new Error('Gone')) }),
    upstream('other', ['read'], { displayName: 'mail' }),
    upstream('kit', ['cut'], { runtimePolicy: { toolExposure: 'scoped' } }),
    upstream('app', ['paint', 'erase'], {
      runtimePolicy: { toolExposure: 'scoped', configurationOwner: 'nkapp.x' },
    }),
  ];
  const toolRegistry = new ToolRegistry(upstreams);
  // A tool that is meant only for application views cannot be called by name either.
  expect(toolRegistry.lookup('views__app')).toBeUndefined();
  const disabledMap = new Map([['mail', ['send']]]);
  const request = { upstreams, toolRegistry, disabledMap };
  const names = ({ entries }: { entries: { adaptorToolName: string }[] }) =>
    entries.map(({ adaptorToolName }) => adaptorToolName);
  const catalog = await resolveAgentMcpToolCatalog(request);
  const offered = ['views__both', 'views__unsaid', 'mail__read', 'other__read'];
  expect(names(catalog)).toEqual(offered);
  expect(catalog.unavailableSources).toMatchObject([{ upstream: { name: 'gone' } }]);
  expect(names(await resolveAgentMcpDiscoveryCatalog(request))).toEqual(
    offered.filter((name) => name !== 'mail__read'),
  );

  const running = new AbortController();
  const granted = toolRegistry.lookup('mail__send')!;
  const executionScope = {
    signal: running.signal,
    appUpstreamName: 'nkapp.x',
    tools: [granted, { ...granted, adaptorToolName: 'old__send' }],
  };
  const scoped = { ...request, context: { executionScope } };
  expect(names(await resolveAgentMcpToolCatalog(scoped)).slice(-4)).toEqual([
    'kit__cut',
    'app__paint',
    'app__erase',
    'mail__send',
  ]);
  running.abort(new Error('Over'));
  await expect(resolveAgentMcpToolCatalog(scoped)).rejects.toThrow('Over');
});

test('a call for one account never reaches another one that is displayed under the same name', () => {
  const accounts = ['work', 'home'].map((name) =>
    upstream(name, ['send'], { displayName: 'Mail' }),
  );
  const [work, home] = accounts.map((account) => ({ ...account, tools: [] }));
  for (const upstreams of [accounts, accounts.toReversed(), [work!, accounts[1]!]]) {
    const registry = new ToolRegistry(upstreams);
    expect(registry.lookup('home__send')?.upstreamName).toBe('home');
    expect(registry.lookup('Mail__send')).toBe(undefined);
  }
  expect(new ToolRegistry([accounts[0]!, home!]).lookup('home__send')).toBe(undefined);
  // The user is asked about one of them by a name of its own.
  const others = [...accounts, upstream('calendar', [])];
  const shown = others.map((client) => describeServer(client, others));
  expect(shown).toEqual(['Mail (work)', 'Mail (home)', 'calendar']);
});

test('a name that two tools would share belongs to the first of them', async () => {
  const upstreams = [upstream('mail__home', ['send']), upstream('mail', ['home__send', 'read'])];
  const toolRegistry = new ToolRegistry(upstreams);
  const request = { upstreams, toolRegistry, disabledMap: new Map() };
  expect((await resolveAgentMcpToolCatalog(request)).entries).toMatchObject([
    { adaptorToolName: 'mail__home__send', upstreamName: 'mail__home' },
    { adaptorToolName: 'mail__read' },
  ]);
  expect(toolRegistry.lookup('mail__home__send')?.upstreamName).toBe('mail__home');
});

test('the registry is rebuilt only when the names on offer change', () => {
  const dedup = new ToolRegistryDedup();
  const hidden = { name: 'read', inputSchema, _meta: { ui: { visibility: ['app'] } } };
  const states = [
    upstream('mail', ['read', 'send']),
    upstream('mail', ['read', 'send'], { displayName: 'mail' }),
    upstream('mail', ['send', 'read']),
    upstream('mail', ['send', 'read'], { displayName: 'post' }),
    upstream('mail', ['read']),
    upstream('mail', [], { tools: [hidden] }),
  ];
  const sizes = states.map((state) => dedup.rebuild([state])?.getAll().length);
  expect(sizes).toEqual([2, undefined, 2, 2, 1, 0]);
});

test('an application can keep its tools to its own sessions', () => {
  const app = upstream('nkapp.x', ['draw'], { appRuntimeToolExposure: 'own-sessions' });
  const counts = [undefined, 'nkapp.y', 'nkapp.x'].map(
    (session) => getVisibleToolsForMcpBindingSync(app, new Map(), session).length,
  );
  expect(counts).toEqual([0, 0, 1]);
});

test('reading tools without waiting leaves no rejection unhandled', () => {
  const getAllowedTools = () => Promise.reject(new Error('Gone'));
  const failing = upstream('gone', ['x'], { getAllowedTools });
  expect(getVisibleToolsForMcpBindingSync(failing, new Map())).toHaveLength(1);
});

test('connectors are omitted when the switches cannot be read', () => {
  const upstreams = [
    upstream('mail', ['send'], { identityBinding: { connectorId: 'one', configRevision: 1 } }),
    upstream('paint', ['draw'], { runtimeOwner: 'app-runtime' }),
  ];
  const read = (readPreferences: () => ConnectorPreferences) => {
    const policy = readConnectorToolPolicy(upstreams, readPreferences, silentLogger);
    return [policy.upstreams.map(({ name }) => name), policy.disabledMap.get('mail')];
  };
  const preferences = { connectorDisabledTools: { one: ['send'] }, pluginConnectorEnabledList: [] };
  expect(read(() => preferences)).toEqual([['mail', 'paint'], ['send']]);
  const fail = (error: Error) => () => {
    throw error;
  };
  expect(read(fail(new Error('Damaged')))).toEqual([['paint'], undefined]);
  const stale = new LocalIdentityError('IDENTITY_SCOPE_STALE');
  expect(() => read(fail(stale))).toThrow(stale);
});

test('switched-off tools and concurrent confirmations are denied', () => {
  const route = { adaptorToolName: 'a__b', upstreamName: 'a', originalToolName: 'b' };
  expect(resolveDisabledDirectToolDenial(route, new Map([['a', ['b']]]))).toMatchObject({
    reasonCode: 'connector.tool-disabled',
  });
  expect(resolveDisabledDirectToolDenial(route, new Map([['a', ['c']]]))).toBeUndefined();

  const leases = new HostMcpConfirmationLeaseRegistry({
    resolveWithKey: (name) => (name.endsWith('pay') ? { key: 'pay' } : null),
  });
  const call = { toolName: 'shop__pay', sourceChatId: 'chat', subChatId: 'sub' };
  const first = leases.acquire(call);
  const refused = { denial: { reasonCode: 'host-mcp.confirmation-call-pending' } };
  expect(leases.acquire({ ...call, toolName: 'pay' })).toMatchObject(refused);
  for (const free of [{ subChatId: 'other' }, { subChatId: ' ' }, { toolName: 'look' }]) {
    expect(leases.acquire({ ...call, ...free })).toHaveProperty('release');
  }
  leases.clear();
  leases.acquire(call);
  if ('release' in first) first.release();
  expect(leases.acquire(call)).toMatchObject(refused);
});

test('a hook can replace the text of a result or add context', () => {
  const image = { type: 'image' as const, data: '', mimeType: 'image/png' };
  const result = {
    content: [{ type: 'text' as const, text: 'secret' }, image],
    structuredContent: { secret: true },
  };
  expect(applyHostMcpHookDecision(result, { updatedOutput: '' })).toEqual({
    content: [{ type: 'text', text: '' }, image],
  });
  expect(applyHostMcpHookDecision(result, { additionalContext: 'Note' })).toEqual({
    ...result,
    content: [
      ...result.content,
      { type: 'text', text: 'Note', annotations: { audience: ['assistant'] } },
    ],
  });
});

test.each([
  ['send mail', ['office__send-mail', 'office__reply']],
  ['MEETING', ['office__createEvent']],
  ['create event tomorrow', ['office__createEvent']],
  ['邮件', ['office__reply']],
  ['fax', []],
])('a search for "%s" matches words of names and descriptions', async (query, expected) => {
  const tools = [
    { name: 'reply', description: 'Sends an answer to an email. 回复邮件', inputSchema },
    { name: 'send-mail', inputSchema },
    { name: 'createEvent', description: 'Books a meeting', inputSchema },
  ];
  const upstreams = [upstream('office', [], { tools })];
  const request = { upstreams, toolRegistry: new ToolRegistry(upstreams), disabledMap: new Map() };
  const { entries } = await resolveAgentMcpToolCatalog(request);
  expect(searchTools(entries, query).map(({ adaptorToolName }) => adaptorToolName)).toEqual(
    expected,
  );
});

test('a combined signal remembers which side aborted first', () => {
  const [turn, caller] = [new AbortController(), new AbortController()];
  const combined = combineAbortSignals(turn.signal, caller.signal);
  const released = combineAbortSignals(turn.signal, caller.signal);
  released.cleanup();
  caller.abort('Gone');
  turn.abort('Stopped');
  expect([combined.getAbortSource(), combined.signal.reason]).toEqual(['request', 'Gone']);
  expect(released.signal.aborted).toBe(false);
  expect(combineAbortSignals(turn.signal, caller.signal).getAbortSource()).toBe('turn');
});
