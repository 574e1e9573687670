import { once } from 'node:events';
import { type IncomingMessage, request } from 'node:http';
import { existsSync, readFileSync, statSync } from 'node:fs';
import path from 'node:path';
import { text } from 'node:stream/consumers';
import { expect, onTestFinished, test, vi } from 'vitest';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import { businessAdmission } from '#main/lib/system/lifecycle/business-admission.ts';
import { silentLogger } from '#shared/logger.ts';
import type { ConnectorPreferences } from '#shared/mcp/connector.ts';
import { eventually } from '#test/eventually.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { echoProgram, startTestRuntime } from '../test/runtime.ts';
import type { PoolClient } from '../servers/pool-client.ts';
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
import { generateAdaptorToolName, parseAdaptorToolName, ToolRegistry } from './tool-registry.ts';
import { isToolVisibleToMcpApp } from './tool-visibility.ts';

async function openGateway() {
  const running = await startTestRuntime();
  const { runtime, scope } = running;
  let isRunning = true;
  const turn = { hostTurnId: 'turn-1', signal: new AbortController().signal };
  const agent = {
    chatId: 'chat-1',
    subChatId: 'sub-1',
    getRunningTurn: () => (isRunning ? turn : undefined),
  };
  const load = runWithChatIdentityScope(scope!, () => runtime.openAgentTools(agent));
  const entry = (await load()).mcpServers?.['nk-builtin'];
  if (entry?.type !== 'http') throw new Error('No server over HTTP');
  const headers: Record<string, string> = {
    ...entry.headers,
    'content-type': 'application/json',
    accept: 'application/json, text/event-stream',
  };
  return { ...running, url: entry.url, headers, endTurn: () => (isRunning = false) };
}

/** Node's `fetch` would refuse to send some of these headers. */
async function send(
  url: string,
  headers: Record<string, string>,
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

test('only programs with the key get in, and only sessions with their capability see tools', async () => {
  const { url, headers, service, scope, waitFor, endTurn, signInAs } = await openGateway();
  const { origin } = new URL(url);
  service.createCustomMcpServer(scope!, 'echo', echoProgram());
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
  // The capability is of no use at another conversation's address.
  for (const address of [origin, `${origin}/chat/other?subChatId=sub-1`]) {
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
  endTurn();
  expect(await ask(greeting)).toContain('MCP_CAPABILITY_DENIED');
  signInAs('bob');
  expect(await ask(list)).toContain('"tools":[]');
});

test('the tools of a service that can do very much are looked up', async () => {
  const { url, headers, service, scope, waitFor } = await openGateway();
  service.createCustomMcpServer(scope!, 'much', echoProgram('versatile'));
  service.createCustomMcpServer(scope!, 'echo', { ...echoProgram(), lazyLoadable: false });
  await Promise.all([waitFor('much', 'connected'), waitFor('echo', 'connected')]);
  const ask = async (body: unknown) => (await send(url, headers, body)).text;
  const use = (tool: string, input: object) => ask(call(`nuvikwork_mcp_tool_${tool}`, input));
  const listed = await ask(list);
  expect(listed).toContain('"name":"echo__echo"');
  expect(listed).not.toContain('"name":"much__echo"');
  expect(listed).toContain('\\nmuch__do_49');

  expect(await use('list', { keyword: 'DO_4' })).toContain('\\"total\\":11');
  expect(await use('get', { toolName: 'much__echo' })).toContain('inputSchema');
  const greeting = { toolName: 'much__echo', arguments: { text: 'hello' } };
  expect(await use('call', greeting)).toContain('You said: hello');
  expect(await use('call', { toolName: 'nuvikwork_mcp_tool_call' })).toContain('There is no tool');
  service.setConnectorToolEnabled(scope!, 'much', 'echo', false);
  expect(await use('call', greeting)).toContain('There is no tool');
  service.removeServer(scope!, 'much');
  expect(await ask(list)).not.toContain('nuvikwork_mcp_tool');
});

test('a call ends with its request, and when the agent takes it back', async () => {
  const { url, headers, builtinTools } = await openGateway();
  const ended = vi.fn<(callId: string) => void>();
  builtinTools.registerTool({
    name: 'wait',
    inputSchema: { type: 'object' },
    run: (_input, { signal, callId }) =>
      new Promise((_resolve, reject) => {
        signal.addEventListener('abort', () => {
          ended(callId);
          reject(new Error('Stopped'));
        });
      }),
  });
  const withdrawn = send(url, headers, call('wait', {}, 10));
  const leaving = request(url, { method: 'POST', headers, agent: false });
  leaving.on('error', () => {});
  leaving.on('response', () => leaving.destroy());
  leaving.end(JSON.stringify(call('wait', {}, 11)));
  await eventually(() => ended).toHaveBeenCalledWith('11');
  const notice = { jsonrpc: '2.0', method: 'notifications/cancelled', params: { requestId: 10 } };
  await send(url, headers, notice);
  expect((await withdrawn).text).toContain('Stopped');
  expect(ended.mock.calls.flat()).toEqual(['11', '10']);
});

test('programs of the user find the gateway as long as it runs, and nobody else does', async () => {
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

test('only who moves the data of the user hears that something did not end', async () => {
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
  await gateway.stop();
  await gateway.ensureMcpAdaptorReady();
  onTestFinished(businessAdmission.close('business'));
  await expect(gateway.stop()).rejects.toThrow('Still at work');
});

test('an address speaks for a conversation, or for nobody', () => {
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

test('names that models accept, each for one tool only', () => {
  const generate = (name: string, tool: string) => generateAdaptorToolName({ name }, tool);
  expect(generate('github', 'create_issue')).toBe('github__create_issue');
  expect(parseAdaptorToolName('github__create__issue')).toEqual({
    serverName: 'github',
    toolName: 'create__issue',
  });
  expect(parseAdaptorToolName('host_safe_delete')).toBeNull();
  const names = [
    ['My notes', 'a'],
    ['My-notes', 'a'],
    ['日程', 'list'],
    ['日历', 'list'],
    ['x', 'y'.repeat(200)],
    ['x', `${'y'.repeat(200)}z`],
  ].map(([server, tool]) => generate(server!, tool!));
  expect(new Set(names).size).toBe(names.length);
  for (const name of names) expect(`mcp__nk-builtin__${name}`).toMatch(/^[\w-]{1,128}$/);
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

test('agents see the tools that are meant for them, wherever a server fails', async () => {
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
  // What only views get cannot be called by its name either.
  expect(toolRegistry.lookup('views__app')).toBeUndefined();
  const disabledMap = new Map([['mail', ['send']]]);
  const request = { upstreams, toolRegistry, disabledMap };
  const names = ({ entries }: { entries: { adaptorToolName: string }[] }) =>
    entries.map(({ adaptorToolName }) => adaptorToolName);
  const catalog = await resolveAgentMcpToolCatalog(request);
  expect(names(catalog)).toEqual(['views__both', 'views__unsaid', 'mail__read']);
  expect(catalog.unavailableSources).toMatchObject([{ upstream: { name: 'gone' } }]);
  expect(names(await resolveAgentMcpDiscoveryCatalog(request))).toEqual([
    'views__both',
    'views__unsaid',
  ]);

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

test('without word of what the user has switched off, connectors stay away', () => {
  const upstreams = [
    upstream('mail', ['send'], { identityBinding: { connectorId: 'one', configRevision: 1 } }),
    upstream('paint', ['draw'], { runtimeOwner: 'app-runtime' }),
  ];
  const read = (readPreferences: () => ConnectorPreferences) => {
    const policy = readConnectorToolPolicy(upstreams, readPreferences, silentLogger);
    return [policy.upstreams.map(({ name }) => name), policy.disabledMap.get('mail')];
  };
  const preferences = { connectorDisabledTools: { one: ['send'] } };
  expect(read(() => preferences)).toEqual([['mail', 'paint'], ['send']]);
  const fail = (error: Error) => () => {
    throw error;
  };
  expect(read(fail(new Error('Damaged')))).toEqual([['paint'], undefined]);
  const stale = new LocalIdentityError('IDENTITY_SCOPE_STALE');
  expect(() => read(fail(stale))).toThrow(stale);
});

test('a refusal tells the model what to do, and a confirmation is asked for once at a time', () => {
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

test('a hook may put another text in the place of what a tool has said', () => {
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
