import { createHash } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { text } from 'node:stream/consumers';
import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { startTestRuntime, type TestRuntime } from '#main/lib/mcp/test/runtime.ts';
import { silentLogger } from '#shared/logger.ts';
import { startServer } from '#test/http-servers.ts';
import { eventually } from '#test/eventually.ts';
import { WecomMcpUrls } from './mcp-urls.ts';
import { WecomPoolEntry } from './pool-entry.ts';
import { WecomMcpProviders } from './wecom-mcp-provider.ts';
import { WecomMcpServer } from './wecom-mcp-server.ts';

const botId = 'bot-0001';
const secret = 'bot-secret';

/** Starts the configuration endpoint and the servers of two categories. One of them has only a failing server. */
async function startWecom() {
  const requests: Record<string, string>[] = [];
  const users = { errcode: 0, userlist: [{ userid: 'zhangsan', name: '张三' }] };
  const service = {
    origin: '',
    requests,
    refusal: undefined as object | undefined,
    /** Whether the servers of the categories leave requests without an answer. */
    isStuck: false,
    stuckRequests: 0,
    /** Whether no category has a working server. */
    isDown: false,
    /** Answers the call that waits for it. */
    release: undefined as (() => void) | undefined,
  };
  const respond = async (request: IncomingMessage, response: ServerResponse): Promise<void> => {
    const body = JSON.parse((await text(request)) || '{}');
    const answer = (content: object): void => {
      response.setHeader('content-type', 'application/json').end(JSON.stringify(content));
    };
    const reply = (result: object): void => answer({ jsonrpc: '2.0', id: body.id, result });
    if (request.url === '/config') {
      requests.push(body);
      const list = ['contact', 'doc'].map((biz_type) => ({
        biz_type,
        url: `${service.origin}/${biz_type}`,
      }));
      const withoutAddress = { biz_type: 'calendar', url: '' };
      return answer(service.refusal ?? { errcode: 0, list: [...list, withoutAddress] });
    }
    if (service.isStuck) {
      service.stuckRequests++;
      return;
    }
    if (service.isDown || request.url !== '/contact' || request.method !== 'POST') {
      return void response.writeHead(405).end();
    }
    if (body.id === undefined) return void response.writeHead(202).end();
    if (body.method === 'initialize') {
      const { protocolVersion } = body.params;
      const serverInfo = { name: 'contact', version: '1' };
      return reply({ protocolVersion, capabilities: { tools: {} }, serverInfo });
    }
    const inputSchema = { type: 'object' };
    if (body.method === 'tools/list') {
      return reply({ tools: ['get_userlist', 'find_user'].map((name) => ({ name, inputSchema })) });
    }
    if (body.params.name === 'find_user') {
      return answer({ jsonrpc: '2.0', id: body.id, error: { code: -32602, message: 'no name' } });
    }
    const list = (): void => reply({ content: [{ type: 'text', text: JSON.stringify(users) }] });
    if (body.params.arguments.isSlow) service.release = list;
    else list();
  };
  const port = await startServer((request, response) => void respond(request, response));
  service.origin = `http://127.0.0.1:${port}`;
  return service;
}

describe('the addresses of WeCom’s MCP servers', () => {
  const open = async (now = () => Date.now()) => {
    const wecom = await startWecom();
    const endpoint = `${wecom.origin}/config`;
    const urls = new WecomMcpUrls({ botId, secret, fetch, log: silentLogger, endpoint, now });
    return { wecom, urls };
  };

  it('come from a signed request, and are asked for again after half an hour', async () => {
    let now = 1_800_000_000_500;
    const { wecom, urls } = await open(() => now);
    expect(await urls.getMcpUrl('contact')).toBe(`${wecom.origin}/contact`);
    now += 30 * 60_000 - 1;
    await urls.getMcpUrl('doc');
    expect(wecom.requests).toHaveLength(1);
    now += 1;
    await urls.getMcpUrl('doc');
    expect(wecom.requests).toHaveLength(2);
    const { time, nonce, signature } = wecom.requests[0]!;
    expect([time, nonce]).toEqual(['1800000000', expect.stringMatching(/^[0-9a-f]{16}$/)]);
    const signed = createHash('sha256').update(`${secret}${botId}${time}${nonce}`).digest('hex');
    expect(signature).toBe(signed);
  });

  it('are missing if WeCom lists or allows none', async () => {
    const { wecom, urls } = await open();
    wecom.refusal = { errcode: 0 };
    expect(await urls.fetchMcpConfig()).toEqual([]);
    await expect(urls.getMcpUrl('doc')).rejects.toThrow('MCP URL not found for category: doc');
    wecom.refusal = { errcode: 853 };
    await expect(urls.getMcpUrl('doc')).rejects.toThrow('API error 853: unknown');
  });
});

describe('the provider of WeCom’s tools', () => {
  let runtime: TestRuntime;
  let providers: WecomMcpProviders;
  let poolEntry: WecomPoolEntry;
  let wecom: Awaited<ReturnType<typeof startWecom>>;

  beforeEach(async () => {
    runtime = await startTestRuntime();
    wecom = await startWecom();
    const { pool, identityConnectorConfigOwner: store } = runtime.runtime;
    poolEntry = new WecomPoolEntry({ store, pool });
    const configEndpoint = `${wecom.origin}/config`;
    providers = new WecomMcpProviders({ poolEntry, fetch, log: silentLogger, configEndpoint });
  });

  const inScope = <Result>(step: () => Result) => runWithChatIdentityScope(runtime.scope!, step);
  const start = () => providers.startIdentityWecomMcpProvider(botId, secret, inScope);
  const listTools = () =>
    runtime.runtime.pool.get(runtime.scope!, 'wecom-mcp')?.tools.map(({ name }) => name);
  const isOffered = () => eventually(() => listTools()).toEqual(['get_userlist', 'find_user']);

  it('offers the tools of the categories that answer, until it stops', async () => {
    const stop = start();
    await isOffered();
    const { signal } = new AbortController();
    const result = await poolEntry.callTool(runtime.scope!, 'get_userlist', {}, signal);
    expect(result.content).toMatchObject([{ text: expect.stringContaining('张三') }]);
    await stop();
    expect(listTools()).toBeUndefined();
    await expect(poolEntry.callTool(runtime.scope!, 'find_user', {}, signal)).rejects.toThrow(
      'IDENTITY_CONNECTOR_INSTANCE_STALE',
    );
  });

  it('offers the tools of a category once it answers', async () => {
    wecom.isDown = true;
    const stop = start();
    await eventually(() => listTools()).toEqual(['get_userlist']);
    wecom.isDown = false;
    vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 60_000 });
    onTestFinished(() => void vi.useRealTimers());
    const { signal } = new AbortController();
    await runtime.runtime.pool.preparePublicExternalConnectors(runtime.scope!, signal);
    expect(listTools()).toEqual(['get_userlist', 'find_user']);
    await stop();
  });

  it('answers a call although another one fails meanwhile', async () => {
    const stop = start();
    await isOffered();
    const { signal } = new AbortController();
    const call = (name: string, input = {}) =>
      poolEntry.callTool(runtime.scope!, name, input, signal);
    const slow = call('get_userlist', { isSlow: true });
    await eventually(() => wecom.release).toBeDefined();
    await expect(call('find_user')).rejects.toThrow('no name');
    wecom.release!();
    expect((await slow).content).toMatchObject([{ text: expect.stringContaining('张三') }]);
    await stop();
  });

  it('gives each tool the same name whenever it lists them', async () => {
    const deps = { fetch, log: silentLogger, configEndpoint: `${wecom.origin}/config` };
    const server = new WecomMcpServer(botId, secret, undefined, deps);
    const first = await server.loadTools();
    expect(await server.loadTools()).toEqual(first);
    await server.disconnect();
  });

  it('registers nothing if it stops first', async () => {
    await start()();
    expect(wecom.requests).toEqual([]);
    expect(listTools()).toBeUndefined();
  });

  it('stops although a server does not answer', async () => {
    wecom.isStuck = true;
    const stop = start();
    await eventually(() => wecom.stuckRequests).toBe(2);
    await stop();
    expect(listTools()).toBeUndefined();
  });

  it('is not stopped by the late teardown of the identity before', async () => {
    const stop = start();
    await isOffered();
    await providers.teardownWecomMcpProvider();
    expect(listTools()).toHaveLength(2);
    await stop();
  });

  it('registers again on request after a failure', async () => {
    wecom.refusal = { errcode: 853, errmsg: 'the bot is not ready' };
    const stop = start();
    await eventually(() => wecom.requests).toHaveLength(1);
    wecom.refusal = undefined;
    await providers.refreshWecomMcpProvider();
    expect(listTools()).toContain('find_user');
    await stop();
  });
});
