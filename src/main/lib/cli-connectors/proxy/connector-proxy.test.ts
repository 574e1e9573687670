import { type IncomingMessage, request, Server } from 'node:http';
import { text } from 'node:stream/consumers';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { CliServerConfig } from '#main/lib/mcp/connector-service/cli/cli-config.ts';
import { parseHttpPolicy } from '#main/lib/mcp/connector-service/cli/http-policy.ts';
import {
  disposeCliIdentityTicketOwner,
  openCliIdentityTicketOwner,
} from '#main/lib/mcp/oauth/cli-identity-tickets.ts';
import type { ManagedCli } from '#main/lib/mcp/connector-service/extensions.ts';
import { startHttpEchoServer } from '#main/lib/mcp/test/http-echo-server.ts';
import { startTestRuntime } from '#main/lib/mcp/test/runtime.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { silentLogger } from '#shared/logger.ts';
import { testIdentityScope } from '#test/identity.ts';
import { CliConnectorProxyService } from './connector-proxy.ts';
import { McpSessions } from './mcp-sessions.ts';
import { requestHeaders } from './proxy-request.ts';

const target = 'https://api.example/v1/items';
const sourceIdentity = 'crm-tool';
const mcpTool: CliServerConfig = {
  serverName: 'crm',
  executionMode: 'managed_mcp_proxy',
  command: 'crm',
  sourceIdentity,
  allowedTargetOrigins: ['https://api.example'],
  allowedTargetPathPrefixes: ['/v1'],
};

const refusal = (status: number, code: string) => ({ status, body: { error: { code } } });

async function openProxy(config: CliServerConfig, entry: object) {
  const sent: Request[] = [];
  const fetch: typeof globalThis.fetch = async (input, init) => {
    const outgoing = new Request(input, init);
    if (new URL(outgoing.url).hostname === '127.0.0.1') return globalThis.fetch(outgoing);
    sent.push(outgoing);
    return Response.json({ path: new URL(outgoing.url).pathname }, { status: 201 });
  };
  const mcp = await startTestRuntime({ fetch, policyIdentity: { organizationId: null } });
  const { service, runtime } = mcp;
  const scope = mcp.scope!;
  const managedCli: Partial<ManagedCli> = {
    buildInstanceConfig: () => config,
    resolveInstalledHttpCliRuntimeConfig: (request) => request,
    onChanged: () => () => {},
  };
  service.extensions.register({ managedCli: managedCli as ManagedCli });
  const { identityConnectorConfigOwner: store, authorizations } = runtime;
  store.createCustom(scope, 'crm', { url: 'https://api.example/v1' });
  store.mutateSync(scope, ({ connectors: [record] }) => {
    Object.assign(record!, { configBucket: 'cliConnectors', source: 'market' });
    Object.assign(record!.config, entry, { _source: 'market' });
  });
  const resumed = new Emitter();
  onTestFinished(disposeCliIdentityTicketOwner);
  const traces = new Map<string, { traceId: string; traceparent: string }>();
  const proxy = new CliConnectorProxyService({
    store,
    authorizations,
    bindings: service.cliBindings,
    tickets: openCliIdentityTicketOwner({ onResumed: resumed.on }),
    getDisabledTools: (owner) => service.disabledTools.getDisabledConnectorTools(owner),
    findTrace: ({ conversationId, turnId }) => traces.get(`${conversationId}/${turnId}`),
    fetch,
    log: silentLogger,
  });
  const openLease = () => proxy.openLease(config, scope, { subChatId: 'sub', turnId: 'turn-1' });
  const lease = await openLease();
  const { NKWORK_CONNECTOR_URL: url = '', NKWORK_CONNECTOR_CAPABILITY: ticket = '' } = lease.env;
  /** Sends a request as the tool does. */
  const send = async (body?: object | string, headers: Record<string, string> = {}, path = url) => {
    const outgoing = request(path, {
      method: body === undefined ? 'GET' : 'POST',
      headers: {
        'content-type': 'application/json',
        'accept-language': 'tool',
        'x-nkwork-source-identity': sourceIdentity,
        'x-nkwork-capability': ticket,
        'x-nkwork-target-url': target,
        ...headers,
      },
    });
    const response = await new Promise<IncomingMessage>((resolve, reject) => {
      outgoing.once('response', resolve).once('error', reject);
      outgoing.end(typeof body === 'object' ? JSON.stringify(body) : body);
    });
    return { status: response.statusCode, body: JSON.parse((await text(response)) || 'null') };
  };
  return { ...mcp, proxy, traces, scope, store, openLease, lease, url, sent, send, resumed };
}

test('a port that could not be opened is asked for again with the next tool', async () => {
  const proxy = new CliConnectorProxyService({
    store: { byName: () => ({ config: { url: 'https://api.example' } }) },
    bindings: { captureCliIdentityBinding: () => ({}), assertCliIdentityBinding() {} },
    tickets: { issue: () => 'ticket', revoke() {} },
  } as unknown as ConstructorParameters<typeof CliConnectorProxyService>[0]);
  const open = () => proxy.openLease(mcpTool, testIdentityScope(), { subChatId: 's', turnId: 't' });
  vi.spyOn(Server.prototype, 'listen').mockImplementationOnce(() => {
    throw new Error('EMFILE');
  });
  await expect(open()).rejects.toThrow('EMFILE');
  expect((await open()).env).toMatchObject({ NKWORK_CONNECTOR_CAPABILITY: 'ticket' });
});

const echoCall = {
  jsonrpc: '2.0',
  id: 1,
  method: 'tools/call',
  params: { name: 'echo', arguments: { text: 'hello' } },
};

test('a tool calls the server of its connector with credentials that it never sees', async () => {
  const server = await startHttpEchoServer();
  const headers = { Authorization: 'Bearer open' };
  const { lease, send, service, scope } = await openProxy(mcpTool, { url: server.url, headers });
  expect(JSON.stringify(lease.env)).not.toContain('open');
  const answer = { status: 200, body: { result: { content: [{ text: 'hello' }] } } };
  expect(await send(echoCall)).toMatchObject(answer);
  expect(await send(echoCall)).toMatchObject(answer);
  // The client pool uses the same server.
  const own = server.requests.filter(({ headers: sent }) => sent['accept-language'] === 'tool');
  const methods = ['initialize', 'notifications/initialized', 'tools/call', 'tools/call'];
  expect(own.map(({ method }) => method)).toEqual(methods);
  expect(Object.keys(own[0]!.headers).filter((name) => name.startsWith('x-'))).toEqual([]);

  server.forgetSessions();
  const info = vi.spyOn(silentLogger, 'info');
  const warn = vi.spyOn(silentLogger, 'warn');
  onTestFinished(() => void vi.restoreAllMocks());
  expect((await send(echoCall)).status).toBe(404);
  expect(await send(echoCall)).toMatchObject(answer);
  const logged = { serverName: 'crm', target: 'https://api.example' };
  const failure = expect.objectContaining({ ...logged, status: 404, error: expect.any(String) });
  expect(warn).toHaveBeenCalledWith(expect.stringContaining('error'), failure);
  const success = expect.objectContaining({ ...logged, status: 200 });
  expect(info).toHaveBeenCalledWith(expect.stringContaining('forwarded'), success);
  expect(JSON.stringify(info.mock.calls)).not.toContain('hello');
  service.disabledTools.setDisabledConnectorTools(scope, 'crm', ['echo']);
  expect(await send(echoCall)).toMatchObject(refusal(403, 'connector_tool_disabled'));
  const marked = `\uFEFF${JSON.stringify(echoCall)}`;
  expect(await send(marked)).toMatchObject(refusal(400, 'invalid_request_body'));
  expect(server.executed).toHaveLength(3);
});

test('a server that has refused a handshake gets another one with the next call', async () => {
  const sessions = new McpSessions();
  let isBusy = true;
  const post = async (body: string, session: string | null) => {
    if (isBusy) return new Response('', { status: 503 });
    const isHandshake = body.includes('initialize"');
    if (isHandshake) return new Response('', { headers: { 'mcp-session-id': 'one' } });
    return new Response('', { status: session === 'one' ? 200 : 400 });
  };
  expect((await sessions.send('key', '{}', post)).status).toBe(503);
  isBusy = false;
  expect((await sessions.send('key', '{}', post)).status).toBe(200);
});

test('a tool of an HTTP service is limited to what the market has published', async () => {
  const policy = {
    allowed_methods: ['GET', 'POST'],
    credential_mode: 'provider_token_bearer',
    timeout_ms: 5000,
    max_request_bytes: 10,
    max_response_bytes: 30,
  };
  const url = 'https://api.example/v1';
  const httpPolicy = parseHttpPolicy(policy, url)!;
  const other = 'https://other.example';
  const config: CliServerConfig = {
    ...mcpTool,
    executionMode: 'managed_http_proxy',
    httpPolicy,
    allowedTargetOrigins: ['https://api.example', other],
  };
  const execution_contract = { execution_mode: 'managed_http_proxy' };
  const { send, sent } = await openProxy(config, {
    url,
    gatewayProtocol: 'http',
    cli: { execution_contract },
  });
  expect(await send()).toEqual({ status: 201, body: { path: '/v1/items' } });
  expect(await send('{"a":1}')).toMatchObject({ status: 201 });
  expect(sent.map(({ method }) => method)).toEqual(['GET', 'POST']);
  expect(await sent[1]!.text()).toBe('{"a":1}');

  expect(await send('{"a":12345}')).toMatchObject(refusal(413, 'request_body_too_large'));
  const reach = (address: string) => send(undefined, { 'x-nkwork-target-url': address });
  expect(await reach(`${url}/${'x'.repeat(30)}`)).toMatchObject(
    refusal(502, 'response_body_too_large'),
  );
  // The user's credentials are for the connector's own server.
  for (const address of ['https://api.example/v2', `${other}/v1`]) {
    expect(await reach(address)).toMatchObject(refusal(403, 'target_url_not_allowed'));
  }
  expect(sent).toHaveLength(3);
});

test('a gateway learns the target of a request and the turn that it belongs to', async () => {
  const url = 'https://gateway.example/crm';
  const { send, sent, runtime, traces } = await openProxy(mcpTool, {
    url,
    authType: 'gateway-oauth',
  });
  runtime.authorizations.register({
    handles: () => true,
    prepare: async (_scope, _record, fetch) => ({ config: { url }, fetch }),
  });
  expect((await send(echoCall)).status).toBe(201);
  const { headers, url: address } = sent.at(-1)!;
  expect(address).toBe(url);
  expect(Object.fromEntries(headers)).toMatchObject({
    'x-nkwork-target-url': target,
    'x-nkwork-source-identity': sourceIdentity,
    baggage: expect.stringMatching(/^nuvikwork\.turn_id=turn-1,nuvikwork\.request_id=[\w-]+$/),
  });
  expect(headers.has('x-nkwork-capability')).toBe(false);
  expect(headers.has('traceparent')).toBe(false);

  const traceId = 'a'.repeat(32);
  const sendTraced = async (parentId: string): Promise<Headers> => {
    const traceparent = `00-${traceId}-${parentId}-01`;
    traces.set('sub/turn-1', { traceId, traceparent });
    await send(echoCall);
    return sent.at(-1)!.headers;
  };
  const traced = await sendTraced('b'.repeat(16));
  expect(traced.get('traceparent')).toContain(traceId);
  expect(traced.get('baggage')).toMatch(new RegExp(`,nuvikwork\\.trace_id=${traceId}$`));
  const untraced = await sendTraced('0'.repeat(16));
  expect([untraced.has('traceparent'), untraced.get('baggage')]).toEqual([
    false,
    expect.not.stringContaining('trace_id'),
  ]);
});

test('only the run that has got the lease can use it, and only while the connector stays the same', async () => {
  const server = await startHttpEchoServer();
  const entry = { url: server.url, headers: { Authorization: 'Bearer open' } };
  const { send, url, resumed, openLease, proxy, store, scope } = await openProxy(mcpTool, entry);
  const expectRefusal = async (code: string, ...request: Parameters<typeof send>) =>
    expect((await send(...request)).body).toMatchObject({ error: { code } });
  const notFound = 'connector_invocation_not_found';
  await expectRefusal(notFound, echoCall, {}, `${url}/`);
  await expectRefusal(
    notFound,
    echoCall,
    {},
    url.replace(/[0-9a-f]{32}/, (id) => id.toUpperCase()),
  );
  await expectRefusal(notFound, echoCall, { 'x-nkwork-source-identity': 'other' });
  await expectRefusal('connector_capability_rejected', echoCall, { 'x-nkwork-capability': 'x' });
  await expectRefusal('reserved_or_duplicate_header', echoCall, { authorization: 'Bearer mine' });
  await expectRefusal('target_url_required', echoCall, { 'x-nkwork-target-url': '' });
  resumed.emit();
  await expectRefusal('connector_capability_rejected', echoCall);

  const next = await openLease();
  const own = { 'x-nkwork-capability': next.env.NKWORK_CONNECTOR_CAPABILITY! };
  const request = [echoCall, own, next.env.NKWORK_CONNECTOR_URL!] as const;
  store.mutateSync(scope, ({ connectors }) => void (connectors[0]!.config.timeout = 5));
  await expectRefusal('authorization_changed', ...request);
  proxy.closeServerLeases('crm');
  await expectRefusal(notFound, ...request);
  expect(server.executed).toEqual([]);
});

test('a closed lease ends the request that is running', async () => {
  const server = await startHttpEchoServer();
  const entry = { url: server.url, headers: { Authorization: 'Bearer open' } };
  const { send, lease } = await openProxy(mcpTool, entry);
  await send(echoCall);
  server.holdNextCall(new Promise(() => {}));
  const running = send(echoCall);
  await vi.waitFor(() => expect(server.requests.at(-1)?.method).toBe('tools/call'));
  setTimeout(lease.close, 50);
  expect((await running).body).toMatchObject({
    error: { message: 'Connector invocation revoked' },
  });
});

test('a tool can send a header only once', () => {
  const headers = [
    'X-NkWork-Source-Identity',
    'crm',
    'X-NkWork-Target-Url',
    target,
    'Accept',
    '*/*',
  ];
  expect(requestHeaders([...headers, 'Host', 'here']).get('accept')).toBe('*/*');
  expect(() => requestHeaders([...headers, 'accept', 'text/html'])).toThrow('was sent twice');
  expect(() => requestHeaders(['X-NkWork-Source-Identity', 'x'.repeat(257)])).toThrow('invalid');
});
