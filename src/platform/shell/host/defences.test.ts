import { once } from 'node:events';
import { createServer, request, type IncomingHttpHeaders } from 'node:http';
import { text } from 'node:stream/consumers';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { WebSocket } from 'ws';
import type { ShellWindow } from '../api.ts';
import type { Welcome } from '../page/bridge.ts';
import { createTestShell, type TestShell } from '../test-shell.ts';

let test: TestShell;
let window: ShellWindow;
let origin: URL;

beforeEach(async () => {
  test = createTestShell('any-browser', {
    'index.html': '<!doctype html><head><title>Page</title></head>',
    'assets/app-1a2b.js': `// ${'code '.repeat(1000)}`,
  });
  await test.shell.app.start();
  window = await test.shell.windows.open({ role: 'main', address: '/index.html?view=1#route' });
  origin = new URL(new URL(test.shell.app.newAddress(window)).origin);
  test.shell.ipc.handle('secret', () => 'data');
  test.shell.ipc.handleSync('secret', () => 'data');
});
afterEach(() => test.stop());

interface Answer {
  status: number;
  headers: IncomingHttpHeaders;
  body: string;
}

/** Sends a request as any local program could. */
async function ask(
  path: string,
  { body, ...headers }: Record<string, string | undefined> = {},
): Promise<Answer> {
  const call = request({
    host: '127.0.0.1',
    port: origin.port,
    path,
    method: body === undefined ? 'GET' : 'POST',
    headers: { host: origin.host, ...headers },
  });
  call.end(body);
  const [answer] = await once(call, 'response');
  return { status: answer.statusCode, headers: answer.headers, body: await text(answer) };
}

function ticketOf(address: string): string {
  return /#~([\w-]+)~/.exec(address)?.[1] ?? '';
}

async function enter(ticket: string, token?: string): Promise<Answer> {
  const body = JSON.stringify({ ticket, token, address: '/index.html' });
  return ask('/~enter', { origin: origin.origin, body });
}

async function enterPage(): Promise<Welcome> {
  const answer = await enter(ticketOf(test.shell.app.newAddress(window)));
  return JSON.parse(answer.body) as Welcome;
}

async function openSocket(
  key: string,
  headers: { origin?: string; host?: string } = {},
): Promise<WebSocket> {
  const socket = new WebSocket(`ws://127.0.0.1:${origin.port}/~socket`, ['shell.1', key], {
    headers: { host: origin.host, origin: origin.origin, ...headers },
  });
  await once(socket, 'open');
  return socket;
}

describe('what reaches the port without being one of our pages', () => {
  it('gets nothing under a name that is not ours', async () => {
    const names = ['evil.test', 'localhost', '127.0.0.1', 'app.localhost:1', 'notes.localhost', ''];
    const answers = await Promise.all(names.map((host) => ask('/index.html', { host })));
    expect(answers.map(({ status, body }) => status + body)).toEqual(names.map(() => '421'));
  });

  it('gets the static pages, but neither what lies beside them nor any data', async () => {
    expect((await ask('/index.html')).body).toMatch(/<head><script src="\/~bridge\.js\?\w+">/);
    const outside = [
      '/..%2fshell%2fmemory.json',
      '/%2e%2e/shell/memory.json',
      '/%00',
      '/%',
      '/assets',
    ];
    const answers = await Promise.all(outside.map((path) => ask(path)));
    expect(answers.map(({ status, body }) => status + body)).toEqual(outside.map(() => '404'));

    const body = JSON.stringify(['secret']);
    const key = 'x-shell-document';
    expect((await ask('/~sync', { origin: origin.origin, body })).status).toBe(403);
    expect((await ask('/~sync', { origin: origin.origin, body, [key]: 'guess' })).status).toBe(403);
    expect((await ask('/~sync', { body, [key]: (await enterPage()).key })).status).toBe(403);
  });

  it('cannot spend a ticket from another origin', async () => {
    const ticket = ticketOf(test.shell.app.newAddress(window));
    const body = JSON.stringify({ ticket, address: '/index.html' });
    for (const foreign of ['https://evil.test', 'null', '']) {
      expect((await ask('/~enter', { origin: foreign, body })).status).toBe(403);
    }
    expect((await enter(ticket)).status).toBe(200);
  });

  it('is turned away with a ticket that is used, old, made up or for a closed window', async () => {
    const used = ticketOf(test.shell.app.newAddress(window));
    const { token } = JSON.parse((await enter(used)).body) as Welcome;
    const refused = { status: 403, body: '' };
    expect(await enter(used)).toMatchObject(refused);
    expect(await enter('guess', 'guess')).toMatchObject(refused);

    const old = ticketOf(test.shell.app.newAddress(window));
    vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 3_600_001);
    expect(await enter(old)).toMatchObject(refused);
    vi.restoreAllMocks();

    // The same tab may reconnect as long as its window is open.
    expect((await enter('', token)).status).toBe(200);
    await window.close();
    expect(await enter('', token)).toMatchObject(refused);
  });

  it('cannot have a long request collected', async () => {
    const begin = async (path: string): Promise<number> => {
      const headers = { host: origin.host, origin: origin.origin, 'content-length': 1_000_000 };
      const call = request({ host: '127.0.0.1', port: origin.port, path, method: 'POST', headers });
      call.on('error', () => {}).flushHeaders();
      const [answer] = await once(call, 'response');
      call.destroy();
      return answer.statusCode;
    };
    expect([await begin('/~enter'), await begin('/~sync')]).toEqual([413, 403]);
  });

  it('cannot take our port on the address that browsers try first', async () => {
    const squatter = createServer().listen(Number(origin.port), '::1');
    await expect(once(squatter, 'listening')).rejects.toThrow('EADDR');
  });

  it('opens no socket', async () => {
    const { key } = await enterPage();
    await expect(openSocket('guess')).rejects.toThrow('403');
    await expect(openSocket(key, { origin: 'https://evil.test' })).rejects.toThrow('403');
    await expect(openSocket(key, { host: 'evil.test' })).rejects.toThrow('403');
    const page = await openSocket(key);
    await expect(openSocket(key)).rejects.toThrow('403');
    expect(page.readyState).toBe(WebSocket.OPEN);
  });
});

it('closes a socket that sends what no page sends, and goes on', async () => {
  const frames = [
    '{',
    '{}',
    '[]',
    '["invoke","1","secret"]',
    '["send"]',
    Buffer.from([0, 0, 9]),
    Buffer.alloc(9, 255),
  ];
  for (const frame of frames) {
    const socket = await openSocket((await enterPage()).key);
    socket.send(frame);
    expect((await once(socket, 'close'))[0]).toBe(1007);
  }
  const endless = await openSocket((await enterPage()).key);
  // Write the header of a 300 MB frame.
  Reflect.get(endless, '_socket').write(
    Buffer.from([0x82, 0xff, 0, 0, 0, 0, 0x12, 0, 0, 0, 1, 2, 3, 4]),
  );
  expect((await once(endless, 'close'))[0]).toBe(1009);

  const { key } = await enterPage();
  const headers = { origin: origin.origin, 'x-shell-document': key };
  expect((await ask('/~sync', { ...headers, body: '{' })).status).toBe(400);
  expect((await ask('/~sync', { ...headers, body: 'x'.repeat(1024 * 1024 + 1) })).status).toBe(413);
  expect((await ask('/~sync', { ...headers, body: '["secret"]' })).body).toBe('{"result":"data"}');
});

it('lets the browser keep what the build has named by its content', async () => {
  const asset = await ask('/assets/app-1a2b.js', { 'accept-encoding': 'gzip' });
  expect(asset.headers).toMatchObject({
    'cache-control': 'max-age=31536000, immutable',
    'content-encoding': 'gzip',
  });
  const etag = String(asset.headers.etag);
  expect((await ask('/assets/app-1a2b.js', { 'if-none-match': etag })).status).toBe(304);
  expect((await ask('/index.html')).headers['cache-control']).toBe('no-store');
});
