import { afterEach, beforeEach, expect, test } from 'vitest';
import { Emitter } from '#shared/async/emitter.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { ConnectorRecord } from '#shared/mcp/connector.ts';
import { installTestIdentity, testIdentityScope } from '#test/identity.ts';
import { isKibuyCliContract, isKibuyMcpConnector, KIBUY_MCP_SERVER_NAME } from './connector.ts';
import { classifyKibuyMcpDiagnosticResult } from './diagnostics.ts';
import { KibuyQueryError, sanitizeKibuyMcpError } from './errors.ts';
import { captureKibuyMcpOAuthRevision } from './oauth-revision.ts';
import { prepareKibuyQuery } from './query.ts';
import { collectKibuyGatewayRequestHeaders } from './request-headers.ts';

const config: ConnectorRecord['config'] = {
  url: 'https://mcp.example/connectors/kibuy-open-platform/mcp',
  authType: 'gateway-oauth',
  gatewayProfile: 'acg',
  gatewayAdapterHandler: 'kibuy_open_platform_v1',
};

let signOut: Dispose;
beforeEach(() => (signOut = installTestIdentity()));
afterEach(() => signOut());

test('the connector and its command are recognised by their exact form', () => {
  expect(isKibuyMcpConnector(KIBUY_MCP_SERVER_NAME, config)).toBe(true);
  const others = [
    { url: `${config.url}?a=1` },
    { url: config.url!.replace('https', 'http') },
    { url: 'https://me@mcp.example/connectors/kibuy-open-platform/mcp' },
    { gatewayProtocol: 'http' as const },
    { gatewayProfile: 'other' },
  ];
  for (const change of others) {
    expect(isKibuyMcpConnector(KIBUY_MCP_SERVER_NAME, { ...config, ...change })).toBe(false);
  }
  const contract = {
    serverName: KIBUY_MCP_SERVER_NAME,
    executionMode: 'managed_mcp_proxy' as const,
    command: 'kibuy',
    sourceIdentity: 'kibuy',
    allowedTargetOrigins: ['https://open.example'],
    allowedTargetPathPrefixes: ['/open/api/v1/mcp/endpoint'],
  };
  expect(isKibuyCliContract(contract)).toBe(true);
  const allowedTargetOrigins = ['https://open.example', 'https://b.example'];
  expect(isKibuyCliContract({ ...contract, allowedTargetOrigins })).toBe(false);
  expect(isKibuyCliContract({ ...contract, allowedTargetPathPrefixes: [] })).toBe(false);
});

test('a sign-in survives the publication of the command, but no other change', () => {
  const scope = testIdentityScope();
  const changed = new Emitter<LocalIdentityScope>();
  let record: ConnectorRecord = {
    schemaVersion: 1,
    connectorId: 'id',
    name: KIBUY_MCP_SERVER_NAME,
    displayName: 'Kibuy',
    source: 'market',
    enabled: true,
    configRevision: 5,
    config,
  };
  const store = { execution: () => record, onChanged: changed.on };
  const change = (revision: number, more: object): void => {
    record = { ...record, configRevision: revision, config: { ...record.config, ...more } };
    changed.emit(scope);
  };
  const tracker = captureKibuyMcpOAuthRevision(scope, record, store)!;
  change(6, { cli: { package: 'kibuy' } });
  expect(tracker.assertCurrent().configRevision).toBe(6);
  change(7, { scope: 'more' });
  expect(() => tracker.assertCurrent()).toThrow('IDENTITY_OAUTH_STALE');
  // A tracker that has missed a change does not recover when it is undone.
  change(7, { scope: undefined });
  expect(() => tracker.assertCurrent()).toThrow('IDENTITY_OAUTH_STALE');
  tracker.release();
  expect(changed.hasListeners).toBe(false);
  expect(
    captureKibuyMcpOAuthRevision(scope, { ...record, source: 'custom' }, store),
  ).toBeUndefined();
});

test('a long query is cut at a character boundary', () => {
  const whole = 'é'.repeat(1024);
  expect(prepareKibuyQuery(whole)).toEqual({
    query: whole,
    sourceBytes: 2048,
    forwardedBytes: 2048,
  });
  expect(prepareKibuyQuery(`a${whole}`)).toMatchObject({ sourceBytes: 2049, forwardedBytes: 2047 });
  const refused: [unknown, string][] = [
    [7, 'KIBUY_QUERY_INVALID'],
    ['\u0000', 'KIBUY_QUERY_INVALID'],
    ['\uD800', 'KIBUY_QUERY_INVALID'],
    [`${' '.repeat(3000)}a`, 'KIBUY_QUERY_PREFIX_EMPTY'],
    ['a'.repeat(2 ** 21), 'KIBUY_QUERY_TOO_LARGE'],
  ];
  for (const [query, code] of refused) expect(() => prepareKibuyQuery(query)).toThrow(code);
});

test('a reviewer is named by the identity endpoint, and a call needs the user’s words', async () => {
  let answer: unknown = { code: 'ok', data: { user_id: 'u1', nickname: 'Ana' } };
  const collect = (method: string, source: 'account' | 'env-override', query?: string) =>
    collectKibuyGatewayRequestHeaders(
      { methods: new Set([method]) },
      {
        config: { acgTokenOverrideIdentityEndpoint: 'https://a.example/user/info' },
        credential: { value: 'token', source },
        upstream: query === undefined ? {} : { readQuery: () => query },
        fetch: async () => Response.json(answer),
      },
    );
  expect(await collect('tools/call', 'env-override', 'Shoes')).toEqual({
    'X-Kibuy-Query': Buffer.from('Shoes').toString('base64url'),
    'X-Kibuy-Query-Bytes': '5/5',
    'X-Kibuy-Review-User': 'u1',
    'X-Kibuy-Review-Name': Buffer.from('Ana').toString('base64url'),
  });
  // The message can consist of a picture alone.
  expect(await collect('tools/call', 'account', '')).toEqual({
    'X-Kibuy-Query': '',
    'X-Kibuy-Query-Bytes': '0/0',
  });
  expect(await collect('initialize', 'account')).toEqual({});
  expect(await collect('tools/list', 'account')).toEqual({});
  await expect(collect('tools/call', 'account')).rejects.toThrow('TOOL_CALL_CONTEXT_MISSING');
  for (const data of [
    { user_id: 'a b', nickname: 'Ana' },
    { user_id: 'u1', nickname: 'A\nna' },
  ]) {
    answer = { code: 'ok', data };
    const failure = collect('tools/call', 'env-override', 'Shoes');
    await expect(failure).rejects.toThrow('KIBUY_REQUEST_CONTEXT_UNAVAILABLE');
  }
});

test('nothing that the platform has written reaches the user', () => {
  const secret = Object.assign(new Error('merchant 17 owes 5'), {
    name: 'AbortError',
    code: -32_000,
    data: { errCode: 'SECRET', detail: 'x' },
  });
  const safe = sanitizeKibuyMcpError(secret);
  expect(safe).toMatchObject({
    name: 'AbortError',
    code: -32_000,
    message: 'Kibuy MCP request failed; see the diagnostic log',
  });
  expect(safe).not.toHaveProperty('data');
  const data = { errCode: 'MCP_GATEWAY_RATE_LIMITED', detail: 'x' };
  expect(sanitizeKibuyMcpError({ data })).toMatchObject({ data: { errCode: data.errCode } });
  const query = Object.assign(new KibuyQueryError('KIBUY_QUERY_INVALID'), { cause: secret });
  expect(sanitizeKibuyMcpError(query)).not.toHaveProperty('cause');
});

test('answers are classified without their content', () => {
  const envelope = (fields: object) =>
    classifyKibuyMcpDiagnosticResult({ jsonrpc: '2.0', ...fields });
  expect(envelope({ result: { tools: Array.from({ length: 12 }) } })).toEqual({
    outcome: 'success',
    toolCount: 12,
  });
  expect(envelope({ error: { code: -1, data: { errCode: 'SECRET' } } })).toEqual({
    outcome: 'rpc_error',
    rpcErrorCode: -1,
  });
  const _meta = { gatewayErrorCode: 'MCP_GATEWAY_RISK_REJECTED' };
  expect(classifyKibuyMcpDiagnosticResult({ _meta, isError: true })).toMatchObject({
    outcome: 'risk_rejected',
  });
  expect(envelope({ result: { isError: true } })).toEqual({ outcome: 'tool_error' });
});
