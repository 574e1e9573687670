import type { CallToolResult, Tool } from '@modelcontextprotocol/client';
import { parse } from 'lossless-json';
import { beforeEach, expect, test } from 'vitest';
import { captureLocalIdentityScope, runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { Emitter } from '#shared/async/emitter.ts';
import type { MarketServer } from '#shared/mcp/market.ts';
import type { StoredServerConfig } from '#shared/mcp/server-config.ts';
import { installTestIdentity } from '#test/identity.ts';
import type { PoolClient } from '../../servers/pool-client.ts';
import { PublishedGatewayBindings } from './gateway-binding.ts';
import { reviveLosslessJsonValue } from './lossless-values.ts';
import { McpAppService, type PresentationContext } from './mcp-app-service.ts';
import { type McpAppRequest, RevocableMcpAppRequests } from './revocable-requests.ts';
import { assertMcpAppToolResult } from './tool-result-check.ts';

const resourceUri = 'ui://shop/basket.html';
const request = (toolCallId = 'call'): McpAppRequest => ({
  subChatId: 'sub-chat',
  toolCallId,
  presentationKey: 'basket',
});

beforeEach(() => installTestIdentity());

function createRequests() {
  const generationChanged = new Emitter();
  const poolChanged = new Emitter();
  const state = { generation: 1, artifact: 'hash' as string | undefined, connected: 'hash' };
  const requests = new RevocableMcpAppRequests({
    getGeneration: () => state.generation,
    onGenerationChanged: generationChanged.on,
    onPoolChanged: poolChanged.on,
    findArtifact: () =>
      state.artifact === undefined
        ? undefined
        : { serverName: 'shop', contentHash: state.artifact },
    getConnectedContentHash: () => state.connected,
  });
  const change = (changes: Partial<typeof state>): void => {
    Object.assign(state, changes);
    generationChanged.emit();
    poolChanged.emit();
  };
  return { requests, change };
}

const untilAborted = (signal: AbortSignal): Promise<never> =>
  new Promise((_resolve, reject) => {
    signal.addEventListener('abort', () => reject(signal.reason as Error));
  });

test.each([{ generation: 2 }, { artifact: undefined }, { connected: 'other' }])(
  'aborts a request when %o changes',
  async (changes) => {
    const { requests, change } = createRequests();
    const running = requests.runRevocableMcpAppRequest(request(), untilAborted);
    change({});
    change(changes);
    await expect(running).rejects.toThrow('REVOKED');
  },
);

test('runs 64 different requests at once', async () => {
  const { requests, change } = createRequests();
  const run = (id: number) => requests.runRevocableMcpAppRequest(request(String(id)), untilAborted);
  const running = Array.from({ length: 64 }, (_, id) => run(id));
  await expect(run(64)).rejects.toThrow('REVOKED');
  requests.revoke(request('0'));
  await expect(running[0]).rejects.toThrow('REVOKED');
  await expect(run(0)).rejects.toThrow('REVOKED');
  await expect(run(1)).rejects.toThrow('REVOKED');
  change({ generation: 2 });
  for (const each of await Promise.allSettled(running)) expect(each.status).toBe('rejected');
  expect(await requests.runRevocableMcpAppRequest(request('1'), async () => 'done')).toBe('done');
});

test('keeps large integers as text and refuses other numbers that would lose digits', () => {
  const flags = { isUnsafe: false };
  const revive = (text: string, given?: typeof flags) =>
    reviveLosslessJsonValue(parse(text), given);
  expect(revive('{"a":[1,2.5,null,"x"]}', flags)).toEqual({ a: [1, 2.5, null, 'x'] });
  expect(flags.isUnsafe).toBe(false);
  expect(revive('[-9007199254740993]', flags)).toEqual(['-9007199254740993']);
  expect(flags.isUnsafe).toBe(true);
  expect(() => revive('9007199254740993')).toThrow('Unsafe MCP Apps numeric value');
  expect(() => revive('1e999', flags)).toThrow('Unsafe MCP Apps numeric value');
});

const inputSchema: Tool['inputSchema'] = {
  type: 'object',
  properties: { count: { type: 'integer' } },
};

test('accepts a result only for the view and the schemas that its tool declares', () => {
  const tool = {
    name: 'basket',
    inputSchema,
    outputSchema: { type: 'object' as const, required: ['total'] },
    presentation: { presentationKey: 'basket', resourceUri },
  };
  const result: CallToolResult = { content: [], structuredContent: { total: 1 } };
  const check = (changes: object) => () =>
    assertMcpAppToolResult(tool, {
      presentationKey: 'basket',
      result,
      request: { arguments: { count: 1 } },
      ...changes,
    });
  expect(check({})).not.toThrow();
  expect(check({ result: { content: [], isError: true } })).not.toThrow();
  expect(check({ presentationKey: 'other' })).toThrow('RESOURCE_INVALID');
  expect(check({ resourceUri: 'ui://other' })).toThrow('RESOURCE_INVALID');
  const foreign = { ...result, _meta: { ui: { resourceUri: 'ui://other' } } };
  expect(check({ result: foreign })).toThrow('RESOURCE_INVALID');
  expect(check({ request: { arguments: { count: 'x' } } })).toThrow('SCHEMA_MISMATCH');
  expect(check({ result: { content: [] } })).toThrow('SCHEMA_MISMATCH');
  expect(check({ unsafeStructuredNumbers: true })).toThrow('SCHEMA_MISMATCH');
});

function createService(changes: Partial<PresentationContext> = {}) {
  const first: PresentationContext = {
    presentation: {
      resourceUri,
      serverName: 'shop',
      sourceDigest: 'a',
      schemaDigest: 'b',
      connectorId: 'c',
    },
    gatewayUrl: 'https://gateway.example/shop',
    tools: [{ name: 'add', inputSchema }],
    checkCurrentPublishedRead: () => true,
  };
  let resolutions = 0;
  const calls: unknown[] = [];
  const service = new McpAppService({
    requests: createRequests().requests,
    resolvePresentation: async () => (resolutions++ === 0 ? first : { ...first, ...changes }),
    pool: {
      readResource: async (_scope, _name, uri, { mcpAppRead }) => {
        await mcpAppRead?.assertCurrent();
        return { contents: [{ uri, text: '<p>' }] };
      },
      callTool: async (_scope, _route, input) => {
        calls.push(input);
        return { content: [] };
      },
    },
    readToolPolicy: (_scope, client) => ({ upstreams: [client], disabledMap: new Map() }),
  });
  const asUser = <Result>(work: () => Result): Result =>
    runWithChatIdentityScope(captureLocalIdentityScope(), work);
  return { service, calls, asUser };
}

test('reads a published view only while its connector stays the same', async () => {
  const read = (changes: Partial<PresentationContext>, uri = resourceUri) => {
    const { service, asUser } = createService(changes);
    return asUser(() => service.readPublishedMcpAppResource({ ...request(), uri }));
  };
  expect(await read({})).toMatchObject({ success: true, contents: [{ text: '<p>' }] });
  await expect(read({}, 'ui://other')).rejects.toThrow('RESOURCE_INVALID');
  await expect(read({ gatewayUrl: 'https://other.example' })).rejects.toThrow('REVOKED');
});

test('bounds and checks the arguments of a published view', async () => {
  const { service, calls, asUser } = createService();
  const call = (input: Record<string, unknown>, toolName = 'add') =>
    asUser(() => service.callMcpAppTool({ ...request(), toolName, arguments: input }));
  const fitting = { text: 'x'.repeat(256 * 1024 - '{"text":""}'.length) };
  await call(fitting);
  expect(calls).toEqual([fitting]);
  await expect(call({ text: `${fitting.text}x` })).rejects.toThrow('SCHEMA_MISMATCH');
  await expect(call({ count: 'x' })).rejects.toThrow('SCHEMA_MISMATCH');
  await expect(call({}, 'remove')).rejects.toThrow('RESOURCE_INVALID');
});

const config: StoredServerConfig = {
  type: 'http',
  url: 'https://gateway.example/shop',
  gatewayProfile: 'acg',
  gatewayAdapterHandler: 'kibuy_kelvaro_v1',
  _source: 'market',
  _marketId: 'm1',
  _marketItemId: 'i1',
};

function createClient(tools: Tool[] = []): PoolClient {
  return {
    name: 'shop',
    source: 'market',
    status: 'connected',
    tools,
    originalConfig: config,
    identityBinding: { connectorId: 'c', configRevision: 1 },
    callTool: () => Promise.reject(new Error('Unused')),
    readResource: () => Promise.reject(new Error('Unused')),
  };
}

test('finds the gateway of a published connector in its market', async () => {
  const published = {
    id: 'shop',
    marketId: 'm1',
    marketItemId: 'i1',
    defaultConfig: { ...config, gatewayAllowedMethods: ['tools/call', 'resources/read'] },
  } as unknown as MarketServer;
  const resolve = async (definitions: MarketServer[], installed = config) => {
    const client = createClient();
    const bindings = new PublishedGatewayBindings({
      readConnectorDefinitions: async () => definitions,
      getClient: () => client,
      resolveGatewayUrl: (url) => url,
    });
    await bindings.prefetchMarketConnectorDefinition(client, installed);
    return bindings.resolvePublishedGatewayBinding(client, installed)?.gatewayUrl;
  };
  expect(await resolve([published])).toBe(config.url);
  expect(await resolve([published, published])).toBeUndefined();
  expect(await resolve([{ ...published, marketItemId: 'i2' }])).toBeUndefined();
  expect(await resolve([published], { ...config, _source: 'enterprise' })).toBeUndefined();
  const withoutReads = { ...config, gatewayAllowedMethods: ['tools/call'] };
  expect(await resolve([{ ...published, defaultConfig: withoutReads }])).toBeUndefined();
});

test('leaves out tools that share a name', async () => {
  const { service, asUser } = createService();
  const tool = (name: string, uri?: string): Tool => ({
    name,
    inputSchema,
    ...(uri && { _meta: { ui: { resourceUri: uri } } }),
  });
  const client = createClient([tool('a'), tool('b', resourceUri), tool('c'), tool('c')]);
  const { primary, interactive } = await asUser(() => service.listPublishedMcpAppTools(client));
  expect([primary, interactive].map((tools) => tools.map(({ name }) => name))).toEqual([
    ['a', 'b'],
    ['b'],
  ]);
});
