import path from 'node:path';
import type { Tool } from '@modelcontextprotocol/client';
import { expect, test } from 'vitest';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { ChatRecord, SubChatRecord } from '#shared/chats/chat-records.ts';
import { silentLogger } from '#shared/logger.ts';
import type { PoolClient } from '../servers/pool-client.ts';
import { startTestRuntime } from '../test/runtime.ts';
import { injectMcpAppScripts } from './document-scripts.ts';
import { McpAppDocumentServer } from './document-server.ts';
import { FrameRoutes } from './frame-routes.ts';
import { McpAppViews } from './mcp-app-views.ts';
import { assertMcpAppToolResult } from './schema-checks.ts';

const subChatId = 'sub-chat';
const program = path.resolve(import.meta.dirname, '../test/view-server.mjs');
const config = { command: process.execPath, args: [program] };

/** Connects the sample server, and opens the view of a call of its tool. */
async function openView(toolName = 'mcp__nk-builtin__Fruit__show_basket') {
  const test = await startTestRuntime();
  const { runtime, service, waitFor } = test;
  const scope = test.scope!;
  await service.createCustomMcpServer(scope, 'Fruit', config);
  await waitFor('Fruit', 'connected');
  const routes = new FrameRoutes();
  const views = new McpAppViews({
    routes,
    appTools: service.appTools,
    pool: runtime.pool,
    listRecords: () => runtime.identityConnectorConfigOwner.catalog(scope).connectors,
    findSubChat: () => {
      const chat = { id: 'chat', worktreePath: test.dataDirectory } as ChatRecord;
      return { id: subChatId, chatId: 'chat', mode: 'agent', chat } as SubChatRecord & {
        chat: ChatRecord;
      };
    },
    callAuthorizedTool: (...call) => runtime.callAuthorizedTool(...call),
  });
  const documents = new McpAppDocumentServer({
    routes,
    readView: ({ routeId, resourceUri }, signal) =>
      views.readResource(scope, routeId, resourceUri, signal),
    log: silentLogger,
  });
  const open = (name = toolName) => {
    const call = { type: `tool-${name}`, toolName: name, toolCallId: 'call' } as const;
    const part = { ...call, state: 'output-available', output: 'Plums' } as const;
    return runWithChatIdentityScope(scope, () =>
      views.open(scope, subChatId, { chatId: 'chat', live: false, part }),
    );
  };
  const frame = open();
  const get = (address: string, method = 'GET') =>
    documents.serve(new Request(address, { method }));
  return { ...test, scope, views, frame, open, get };
}

test('serves a view on an origin of its own, until it is released', async () => {
  const { frame, open, get, views, signInAs } = await openView();
  const { address, routeId } = frame!;
  const response = await get(address);
  expect(response.status).toBe(200);
  expect(response.headers.get('cache-control')).toBe('no-store');
  const policy = response.headers.get('content-security-policy');
  expect(policy).toContain('connect-src https://fruit.example;');
  expect(policy).not.toContain('script-src *');
  const text = await response.text();
  expect(text).toMatch(
    /^<!doctype html>\s*<html lang="en">\s*<script data-nuvikwork-window-open-compat>/,
  );
  const traceId = new URL(address).searchParams.get('trace')!;
  expect(text).toContain(`"traceId":"${traceId}"`);
  expect(await (await get(address.replace(traceId, 'x'))).text()).not.toContain('traceId');

  const other = open()!;
  expect(new URL(other.address).host).not.toBe(new URL(address).host);
  const mixed = address.replace(new URL(address).host, new URL(other.address).host);
  const refused = [mixed, address.replace('server=Fruit', 'server=Nuts'), `${address}0`];
  for (const wrong of refused) expect((await get(wrong)).status).toBe(404);
  expect((await get(address, 'POST')).status).toBe(405);

  views.release(routeId);
  expect((await get(address)).status).toBe(404);
  signInAs('somebody-else');
  const late = await get(other.address);
  expect(late.status).toBe(502);
  expect(await late.text()).toContain('__mcpAppUnavailable');
});

test('a view may begin with any number of comments', () => {
  const comments = '<!-- licence -->\n'.repeat(60);
  expect(injectMcpAppScripts(`${comments}<p>Plums</p>`)).toContain(`${comments}<script `);
  const start = `${comments}<!DOCTYPE html>`;
  expect(injectMcpAppScripts(`${start}<p>Plums</p>`)).toContain(`${start}<script `);
});

test('lets a view call the tools that are meant for it, if the user agrees', async () => {
  const { frame, scope, views, guards } = await openView();
  const call = (name: string) => views.callTool(scope, frame!.routeId, { name });
  expect((await views.listTools(scope, frame!.routeId)).map(({ name }) => name)).toEqual([
    'show_basket',
    'show_broken',
    'count_stock',
  ]);
  expect(await call('count_stock')).toMatchObject({ content: [{ text: '12 in stock' }] });
  expect(await call('empty_stock')).toMatchObject({ isError: true });
  guards.setMode('request_approval');
  const asked = call('count_stock');
  await guards.answer({ approved: false });
  expect(await asked).toMatchObject({ isError: true });
});

test('a view sends only arguments that fit the tool, and not too many requests at once', async () => {
  const { frame, scope, views, service, waitFor, open } = await openView();
  const count = (input = {}, view = frame) =>
    views.callTool(scope, view!.routeId, { name: 'count_stock', arguments: input });
  const answer = { content: [{ text: '12 in stock' }] };
  const longest = 'x'.repeat(256 * 1024 - JSON.stringify({ fruit: '' }).length);
  expect(await count({ fruit: longest })).toMatchObject(answer);
  for (const fruit of [`${longest}x`, 7])
    await expect(count({ fruit })).rejects.toMatchObject({ code: 'SCHEMA_MISMATCH' });

  await service.createCustomMcpServer(scope, 'Nuts', config);
  await waitFor('Nuts', 'connected');
  const other = open('mcp__nk-builtin__Nuts__show_basket');
  const tooMany = Array.from({ length: 65 }, () => count());
  const calls = await Promise.allSettled([...tooMany, count({}, other)]);
  const refused = calls.filter(({ status }) => status === 'rejected');
  expect(refused).toMatchObject([{ reason: { code: 'REVOKED' } }]);
  expect(await count()).toMatchObject(answer);
});

test('a view gets only results that fit the tool', () => {
  const schema = { type: 'object', properties: { count: { type: 'integer' } } } as const;
  const check =
    (result: object, outputSchema: Tool['outputSchema'] = schema) =>
    () =>
      assertMcpAppToolResult({ outputSchema }, { content: [], ...result });
  const wrong = { structuredContent: { count: 'many' } };
  for (const result of [{}, { structuredContent: { count: 7 } }, { ...wrong, isError: true }])
    expect(check(result)).not.toThrow();
  expect(check(wrong)).toThrow(expect.objectContaining({ code: 'SCHEMA_MISMATCH' }));
  // The view would show the order 12345678901234567000.
  const rounded = { structuredContent: { order: Number('12345678901234567891') } };
  expect(check(rounded)).toThrow(expect.objectContaining({ code: 'SCHEMA_MISMATCH' }));
  // What the schema demands is written elsewhere.
  const remote = { type: 'object' as const, $ref: 'https://fruit.example/schema.json' };
  expect(check(wrong, remote)).toThrow(expect.objectContaining({ code: 'SCHEMA_MISMATCH' }));
});

test.each([
  ['would take years to check', '^(a+)+$'],
  ['is written for another language', '(?i)^A+'],
])('a pattern that %s does not count', (_what, pattern) => {
  const properties = { name: { type: 'string', pattern } };
  const structuredContent = { name: `${'a'.repeat(32)}!` };
  const check = () =>
    assertMcpAppToolResult(
      { outputSchema: { type: 'object', properties } },
      { content: [], structuredContent },
    );
  expect(check).not.toThrow();
});

test('opens nothing for a tool without a view', async () => {
  const { frame, views, scope } = await openView('mcp__nk-builtin__Fruit__count_stock');
  expect(frame).toBeNull();
  expect(views.listUiToolNames(scope)).toContain('mcp__nk-builtin__Fruit__show_basket');
  await expect(views.callTool(scope, 'unknown', { name: 'count_stock' })).rejects.toThrow(
    'REVOKED',
  );
});

test('a view never reaches the server that has replaced its own under the same name', async () => {
  const { frame, open, scope, service, views, waitFor } = await openView();
  const call = (view = frame) => views.callTool(scope, view!.routeId, { name: 'count_stock' });
  const answer = { content: [{ text: '12 in stock' }] };
  await service.setServerEnabled(scope, 'Fruit', false);
  await expect(call()).rejects.toThrow('REVOKED');
  await service.setServerEnabled(scope, 'Fruit', true);
  await waitFor('Fruit', 'connected');
  expect(await call()).toMatchObject(answer);

  const other = { command: process.execPath, args: [program, 'Another shop'] };
  await service.updateCustomMcpServer(scope, 'Fruit', other);
  await waitFor('Fruit', 'connected');
  await expect(call()).rejects.toThrow('stale');
  expect(await call(open())).toMatchObject(answer);
});

test('an application shows a file, until it is updated', async () => {
  const { get, runtime, scope, views } = await openView();
  const calls: unknown[] = [];
  const register = () => {
    const application = {
      name: 'nkapp.tables',
      source: 'nkapp',
      status: 'connected',
      runtimeOwner: 'app-runtime',
      appRuntimeIdentity: { appId: 'tables', installationId: 'i', packageRevision: '1' },
      tools: [{ name: 'open', inputSchema: {}, _meta: { ui: { resourceUri: 'ui://tables' } } }],
      callTool: async (
        name: string,
        _input: object,
        _signal: AbortSignal,
        { meta }: object & { meta?: unknown } = {},
      ) => {
        calls.push([name, meta]);
        return { content: [] };
      },
      readResource: async (uri: string) => ({ contents: [{ uri, text: '<p>Table' }] }),
    } as unknown as PoolClient;
    runtime.pool.applications.registerIdentityAppRuntimeClient(scope, application);
    return application;
  };
  const application = register();
  const file = {
    assertCurrent: () => undefined,
    getRequestMeta: async () => ({ 'nuvikwork/resource': 'nuvikwork-resource:1' }),
    read: async (uri: string) => ({ contents: [{ uri, text: 'a;b' }] }),
  };
  const place = { chatId: 'chat', subChatId, operationId: 'o', serverName: 'nkapp.tables' };
  const frame = views.openFile(scope, { ...place, toolName: 'open', file })!;
  expect(await (await get(frame.address)).text()).toContain('<p>Table');
  const read = () => views.readResource(scope, frame.routeId, 'nuvikwork-resource:1');
  expect(await read()).toMatchObject({ contents: [{ text: 'a;b' }] });
  const reads = await Promise.allSettled(Array.from({ length: 65 }, read));
  expect(reads.filter(({ status }) => status === 'rejected')).toHaveLength(1);
  await views.callTool(scope, frame.routeId, { name: 'open' });
  expect(calls).toEqual([['open', { 'nuvikwork/resource': 'nuvikwork-resource:1' }]]);

  runtime.pool.applications.unregisterIdentityAppRuntimeClient(scope, application);
  register();
  await expect(read()).rejects.toThrow('stale');
  await expect(read()).rejects.toThrow('REVOKED');
});
