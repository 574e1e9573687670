import { createServer } from 'node:http';
import path from 'node:path';
import { Client } from '@modelcontextprotocol/client';
import { StdioClientTransport } from '@modelcontextprotocol/client/stdio';
import { expect, onTestFinished, test } from 'vitest';
import { findGoogleTool, googleSubConnectors } from '#shared/app-connectors/google-tools.ts';
import { isInternalWorkerTool, workerTools } from '#shared/app-connectors/worker-protocol.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { listen, startProxy } from '#test/http-servers.ts';
import { startSocksProxy } from '#test/proxy-servers.ts';
import { googleOriginVariable, resolveGoogleEndpoints } from './endpoints.ts';
import type { GoogleApi } from './google-api.ts';
import { GoogleStandIn } from './test/google-stand-in.ts';
import { startTestWorker } from './test/worker-client.ts';
import { GoogleWorkerProxy } from './worker-proxy.ts';
import { executeGoogleWriteAction } from './write-actions.ts';

test('offers exactly the published tools, and marks those that need a question', async () => {
  const { client } = await startTestWorker();
  const { tools } = await client.listTools();
  const offered = tools.filter(({ name }) => !isInternalWorkerTool(name));
  const published = Object.values(googleSubConnectors).flatMap((group) => Object.keys(group));
  expect(offered.map(({ name }) => name).toSorted()).toEqual(published.toSorted());
  for (const { name, annotations, inputSchema } of offered) {
    const { effect, localFiles = [] } = findGoogleTool(name)!;
    expect(annotations?.readOnlyHint).toBe(effect === 'read');
    expect(Object.keys(inputSchema.properties ?? {})).toEqual(
      expect.arrayContaining([...localFiles]),
    );
  }
});

test.each([
  ['docs_create', { title: '纪要', text: '第一项' }, 'document/d/f1'],
  ['sheets_create', { title: '预算', values: [['项目']] }, 'spreadsheets/d/f1'],
  ['sheets_append', { spreadsheet_id: 'f1', range: 'A1', values: [['01234']] }, 'wrote the values'],
] as const)('%s says what is done if the answer to its second step is lost', async (...step) => {
  const [tool, input, done] = step;
  const { google, call } = await startTestWorker();
  const created = () => ({ body: { documentId: 'f1', spreadsheetId: 'f1' } });
  google.answer('POST /v1/documents', created);
  google.answer('POST /v4/spreadsheets', created);
  google.answer('POST /v4/spreadsheets/f1/values/A1:append', () => ({
    body: { updates: { updatedRange: 'A8' } },
  }));
  const cut = (): never => {
    throw new Error('Cut the connection');
  };
  google.answer('POST /v1/documents/f1:batchUpdate', cut);
  google.answer('PUT /v4/spreadsheets/f1/values/A1', cut);
  google.answer('PUT /v4/spreadsheets/f1/values/A8', cut);
  await expect(call(tool, input)).rejects.toThrow(done);
});

test('runs as a process of its own, which ends with its input or on a signal', async () => {
  const google = await GoogleStandIn.start();
  onTestFinished(() => google.close());
  const transport = new StdioClientTransport({
    command: process.execPath,
    args: ['--import', 'tsx', path.join(import.meta.dirname, 'google-connector-worker.ts')],
    env: { [googleOriginVariable]: google.origin },
    stderr: 'pipe',
  });
  let logged = '';
  transport.stderr?.on('data', (text) => (logged += text));
  const client = new Client({ name: 'test', version: '1' });
  await client.connect(transport);
  const accessToken = google.issueToken();
  await client.callTool({
    name: workerTools.HYDRATE_RUNTIME,
    arguments: {
      oauthConfig: { clientId: 'own-client', clientSecret: 'own-secret' },
      token: { accessToken, scopes: [], account: 'ann@example.com' },
    },
  });
  const { isError } = await client.callTool({ name: 'gmail_list_labels', arguments: {} });
  expect(isError).not.toBe(true);
  const closed = new Promise<void>((resolve) => (client.onclose = resolve));
  process.kill(transport.pid!, 'SIGTERM');
  await closed;
  expect(logged).toContain('Google connector worker shutting down');
  expect(logged).not.toMatch(/own-secret|token-/);
});

test('refuses actions that it does not know, and a stand-in on another machine', async () => {
  const google = { log, assertSignedIn: async () => {} } as unknown as GoogleApi;
  await expect(executeGoogleWriteAction(google, 'drive.explode', {})).rejects.toThrow(
    'Unknown Google write action type: drive.explode',
  );
  const upload = { file_path: '/nowhere', convert_to_native: 'Document' };
  await expect(executeGoogleWriteAction(google, 'drive.upload_file', upload)).rejects.toThrow(
    'drive.upload_file: convert_to_native must be one of document, spreadsheet, presentation',
  );
  expect(() => resolveGoogleEndpoints('https://example.com')).toThrow('must name this machine');
});

test('sends its requests through the proxy, except to the hosts of the bypass list', async () => {
  const server = createServer((_request, response) => response.end('direct'));
  const port = await listen(server);
  const proxy = new GoogleWorkerProxy({ log });
  const httpProxy = await startProxy({ 'google.test': port });
  const source = 'manual';
  const applied = await proxy.applyGoogleWorkerProxy({ source, proxyUrl: ` ${httpProxy.url} ` });
  expect(applied).toEqual({ success: true, source, hasProxy: true, scheme: 'http' });
  expect(await (await proxy.fetch('http://google.test/a')).text()).toBe('direct');
  expect(httpProxy.seen).toHaveLength(1);
  await expect(proxy.applyGoogleWorkerProxy({ source, proxyUrl: 'ftp://x:1' })).rejects.toThrow(
    'invalid_scheme',
  );
  const noProxy = 'google.test';
  await proxy.applyGoogleWorkerProxy({ source, proxyUrl: httpProxy.url, noProxy });
  await expect(proxy.fetch('http://google.test/a')).rejects.toThrow('fetch failed');
  expect(await proxy.applyGoogleWorkerProxy({ source, proxyUrl: ' ' })).toEqual({
    success: true,
    source: 'direct',
    hasProxy: false,
  });
  expect(httpProxy.seen).toHaveLength(1);
});

test('sends its requests through a SOCKS proxy, with their bodies', async (context) => {
  const server = createServer((request, response) => {
    response.writeHead(201, { 'x-method': request.method });
    request.pipe(response);
  });
  const port = await listen(server, 0, '0.0.0.0');
  const socks = await startSocksProxy('secret', context);
  const proxy = new GoogleWorkerProxy({ log });
  await proxy.applyGoogleWorkerProxy({ source: 'manual', proxyUrl: socks.url });
  // The bypass list always contains the loopback addresses, but not this one.
  const url = `http://0.0.0.0:${port}/`;
  const bodies: [RequestInit['body'], string][] = [
    ['你好', '你好'],
    [new URLSearchParams({ a: 'b c' }), 'a=b+c'],
    [new DataView(new TextEncoder().encode('xabcx').buffer, 1, 3), 'abc'],
    [new Blob(['blob']), 'blob'],
  ];
  for (const [body, expected] of bodies) {
    const response = await proxy.fetch(url, { method: 'POST', body });
    expect(response.status).toBe(201);
    expect(response.headers.get('x-method')).toBe('POST');
    expect(await response.text()).toBe(expected);
  }
  await expect(proxy.fetch(url, { method: 'POST', body: new FormData() })).rejects.toThrow(
    'Unsupported Google SOCKS request body type',
  );
  expect(socks.readLog()).toContain('0.0.0.0');
});
