import { type ChildProcessByStdio, spawn } from 'node:child_process';
import { once } from 'node:events';
import {
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { createServer as createSecureServer } from 'node:https';
import { connect, type Socket } from 'node:net';
import path from 'node:path';
import type { Readable } from 'node:stream';
import { text } from 'node:stream/consumers';
import { connect as connectSecurely } from 'node:tls';
import { fileURLToPath } from 'node:url';
import { expect, onTestFinished, test, vi } from 'vitest';
import { serviceOrigins } from '#shared/profile/origins.ts';
import { eventually } from '#test/eventually.ts';
import { refuseNextPort } from '#test/reserved-port.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { agentFolders, readAddressMap, startBackend } from './backend.ts';
import { loadCertificates } from './core/certificates.ts';
import { moveFile, removeUnfinishedWrites } from './core/private-file.ts';
import { createMappedFetch, startTestBackend, type TestBackend } from './test-backend.ts';

async function open(folder = temporaryDirectory()): Promise<TestBackend> {
  const backend = await startTestBackend({ folder });
  onTestFinished(() => backend.close());
  return backend;
}

function readUser({ fetch }: TestBackend, accessToken: string): Promise<Response> {
  const headers = { authorization: `Bearer ${accessToken}` };
  return fetch(`${serviceOrigins.account}/user/info`, { headers });
}

test('a restart keeps the address, the certificates and the sessions, but no unfinished write', async () => {
  const folder = temporaryDirectory();
  const first = await startTestBackend({ folder });
  const { accessToken } = first.signIn();
  await first.close();
  writeFileSync(path.join(folder, 'accounts.json.4999999.tmp'), '{');
  const second = await open(folder);
  expect(second.addressMap).toEqual(first.addressMap);
  expect((await readUser(second, accessToken)).status).toBe(200);
  await eventually(() => readdirSync(folder).filter((name) => name.endsWith('.tmp'))).toEqual([]);
});

test.each(['certificates.json', 'gateway-key.pem'])(
  'a start replaces a damaged %s',
  async (name) => {
    const folder = temporaryDirectory();
    await (await startTestBackend({ folder })).close();
    writeFileSync(path.join(folder, name), '{"certificate": "?"}');
    const backend = await open(folder);
    expect((await readUser(backend, backend.signIn().accessToken)).status).toBe(200);
  },
);

test('unfinished writes are removed only where no agent can write or lead to', async () => {
  const [folder, outside] = [temporaryDirectory(), temporaryDirectory()];
  const work = path.join(folder, 'tasks/1/work');
  mkdirSync(work, { recursive: true });
  symlinkSync(outside, path.join(folder, 'tasks/1/link'));
  // No process has so high a number.
  const file = 'report.4999999.tmp';
  for (const place of [outside, work, path.dirname(work), folder])
    writeFileSync(path.join(place, file), '');
  await removeUnfinishedWrites(folder, agentFolders);
  expect([outside, work].map((place) => readdirSync(place))).toEqual([[file], [file]]);
  expect(readdirSync(folder, { recursive: true }).filter((name) => name === file)).toEqual([]);
  expect(readdirSync(path.dirname(work)).sort()).toEqual(['link', 'work']);
});

test('another port replaces one that the system has reserved', async () => {
  refuseNextPort();
  const backend = await open();
  expect((await readUser(backend, backend.signIn().accessToken)).status).toBe(200);
});

test('a file is moved once another program lets go of it', () => {
  const folder = temporaryDirectory();
  const [source, target] = [path.join(folder, 'new'), path.join(folder, 'old')];
  writeFileSync(source, 'text');
  const rename = vi.fn<typeof renameSync>(renameSync).mockImplementationOnce(() => {
    throw Object.assign(new Error('rename EPERM'), { code: 'EPERM' });
  });
  moveFile(source, target, { rename, delaysMs: [1] });
  expect(readFileSync(target, 'utf8')).toBe('text');
});

test('a damaged state file yields 503 until it is repaired', async () => {
  const folder = temporaryDirectory();
  const file = path.join(folder, 'accounts.json');
  writeFileSync(file, '{');
  const { addressMap, services, close } = await startBackend({
    folder,
    environment: {},
    environmentFile: path.join(folder, '.env'),
    localName: 'Alex',
    accessTokenSeconds: 60,
  });
  onTestFinished(close);
  const ask = async () => {
    const url = `${serviceOrigins.account}/.well-known/jwks.json`;
    return (await createMappedFetch(addressMap)(url)).status;
  };
  await expect(services()).rejects.toThrow('accounts.json is damaged');
  expect(await ask()).toBe(503);
  rmSync(file);
  expect(await ask()).toBe(200);
});

test('a damaged list of phones does not end the services', async () => {
  vi.spyOn(console, 'error').mockReturnValue();
  onTestFinished(() => void vi.restoreAllMocks());
  const folder = temporaryDirectory();
  writeFileSync(path.join(folder, 'phones.json'), '{');
  const backend = await open(folder);
  expect((await readUser(backend, backend.signIn().accessToken)).status).toBe(200);
});

test('garbage on the port is refused and the services keep running', async () => {
  const backend = await open();
  const port = Object.values(backend.addressMap.hosts)[0] ?? 0;
  const garbage = [
    '\u0000\u0001\u0002',
    '\u0016\u0003\u0001 no handshake',
    'GET nowhere HTTP/1.1\r\nHost: [::\r\n\r\n',
    'POST /oauth2/auth HTTP/1.1\r\nHost: a\r\nContent-Length: 100\r\n\r\ntoo short',
  ];
  for (const text of garbage) {
    const socket = connect(port, '127.0.0.1');
    socket.on('error', () => {});
    socket.end(text);
    await once(socket.resume(), 'close');
  }
  for (const path of ['/v1/messages', '/auth/oauth/token', '/control/faults']) {
    const answer = await backend.fetch(serviceOrigins.api + path, { method: 'POST', body: '{"' });
    expect(answer.status).toBeGreaterThanOrEqual(400);
    expect(answer.status).toBeLessThan(500);
  }
  expect((await readUser(backend, backend.signIn().accessToken)).status).toBe(200);
});

test('TLS requires the client certificate, even with a valid token', async () => {
  const backend = await open();
  const { accessToken } = backend.signIn();
  const stranger = createMappedFetch({ ...backend.addressMap, clientIdentity: '' });
  await expect(readUser({ ...backend, fetch: stranger }, accessToken)).rejects.toThrow(
    'fetch failed',
  );
  expect((await readUser(backend, accessToken)).status).toBe(200);
});

test('strangers cannot have the websites collect long requests', async () => {
  const { hosts } = (await open()).addressMap;
  const socket = connectSecurely({
    host: '127.0.0.1',
    port: hosts['docs.tamblo.test'],
    rejectUnauthorized: false,
  });
  const head = 'POST / HTTP/1.1\r\nHost: docs.tamblo.test\r\nContent-Length: 60000000\r\n\r\n';
  socket.on('error', () => {}).write(head + 'x'.repeat(2_000_000));
  const ended = new Promise((resolve) => {
    socket.once('data', (answer: Buffer) => resolve(answer.toString('latin1', 0, 12)));
    socket.once('close', () => resolve('HTTP/1.1 413'));
  });
  expect(await ended).toBe('HTTP/1.1 413');
  socket.destroy();
});

test('only browser pages are served without TLS', async () => {
  const backend = await open();
  const port = Object.values(backend.addressMap.hosts)[0];
  const { accessToken } = backend.signIn();
  const headers = { authorization: `Bearer ${accessToken}` };
  expect((await fetch(`http://127.0.0.1:${port}/user/info`, { headers })).status).toBe(404);
});

test('a service fails as arranged, then answers as usual', async () => {
  const backend = await open();
  const path = '/user/info';
  backend.faultInjector.arrange([
    { path, status: 500 },
    { path, body: '<html>' },
    { path, end: 'cut' },
  ]);
  const { accessToken } = backend.signIn();
  expect((await readUser(backend, accessToken)).status).toBe(500);
  expect(await (await readUser(backend, accessToken)).text()).toBe('<html>');
  await expect(readUser(backend, accessToken)).rejects.toThrow('fetch failed');
  expect((await readUser(backend, accessToken)).status).toBe(200);
  expect(backend.faultInjector.received.filter((request) => request.path === path)).toHaveLength(4);
});

test('a test in another process arranges answers with the token it has set', async () => {
  const backend = await open();
  const control = async (path: string, body: unknown, token = 'test') => {
    const answer = await backend.fetch(`${serviceOrigins.api}/control/${path}`, {
      method: 'POST',
      headers: { authorization: `Bearer ${token}` },
      body: JSON.stringify(body),
    });
    return answer.status === 200 ? answer.json() : answer.status;
  };
  const path = '/user/info';
  expect(await control('faults', [{ path, status: 500 }], 'guess')).toBe(401);
  await control('faults', [{ path, status: 503 }]);
  expect((await readUser(backend, '')).status).toBe(503);
  expect(await control('requests', { path })).toMatchObject([{ method: 'GET', path }]);
});

test('configuration reaches the application, and each change is announced', async () => {
  const { configuration, fetch, signIn } = await open();
  const headers = { authorization: `Bearer ${signIn().accessToken}` };
  const changes = await fetch(`${serviceOrigins.config}/config/v1/changes`, { headers });
  configuration.set('gates', 'referral', true);
  const events = changes.body?.pipeThrough(new TextDecoderStream() as TransformStream);
  for await (const text of events ?? []) if (String(text).includes('"referral"')) break;

  const url = `${serviceOrigins.config}/config/v1/values?namespace=gates`;
  const read = async () => (await fetch(url, { headers })).json();
  expect(await read()).toEqual({ namespaces: { gates: { referral: { value: true } } } });
  configuration.set('gates', 'referral');
  expect(await read()).toEqual({ namespaces: { gates: {} } });
});

/** Starts the program from another one, as `npm start` does. Returns the other one, which then runs `next`. */
function spawnProgram(folder: string, next = ''): ChildProcessByStdio<null, Readable, null> {
  const entry = fileURLToPath(new URL('index.ts', import.meta.url));
  const start = `require('node:child_process').spawn(process.execPath, process.argv.slice(1), {
    stdio: ['ignore', 'inherit', 'inherit', 'ipc'],
  }); ${next}`;
  const args = ['--eval', start, '--', '--import', 'tsx', entry, '--folder', folder];
  return spawn(process.execPath, args, { stdio: ['ignore', 'pipe', 'inherit'] });
}

/** Starts the program and waits until it is ready. */
async function startProgram(folder: string): Promise<ChildProcessByStdio<null, Readable, null>> {
  const parent = spawnProgram(folder);
  onTestFinished(async () => {
    parent.kill('SIGKILL');
    // The pipe closes when the program has gone too, which writes into its folder until then.
    if (!parent.stdout.closed) await once(parent.stdout.resume(), 'close');
  });
  expect(String(await once(parent.stdout, 'data'))).toContain('address-map.json');
  return parent;
}

/** Waits until the services of the folder answer, perhaps on another port than before, and returns their status. */
async function waitForAnswer(folder: string): Promise<number | undefined> {
  const ask = () => {
    const [port] = Object.values(readAddressMap(folder)?.hosts ?? {});
    return fetch(`http://127.0.0.1:${port}/`).catch(() => undefined);
  };
  await eventually(ask).toBeDefined();
  return (await ask())?.status;
}

test(
  'the program outlives its parent only while a second instance needs it',
  { timeout: 60_000 },
  async () => {
    const folder = temporaryDirectory();
    const first = await startProgram(folder);
    const second = await startProgram(folder);
    first.kill('SIGKILL');
    await once(first, 'exit');
    expect(await waitForAnswer(folder)).toBe(404);
    second.kill('SIGKILL');
    // The pipe closes when its last writer exits, which is the program and not its parent.
    await once(first.stdout, 'close');
  },
);

test(
  'the program ends if its parent did so while it was loading',
  { timeout: 30_000 },
  async () => {
    const parent = spawnProgram(temporaryDirectory(), 'process.exit()');
    // The pipe stays open until the program has ended too.
    expect(await text(parent.stdout)).toBe('');
  },
);

test.each([
  { name: 'is killed, which resets their connection', answers: true },
  { name: 'does not answer', answers: false },
])('a second instance takes over when the first one $name', { timeout: 60_000 }, async (row) => {
  const folder = temporaryDirectory();
  const { addressMap, close } = await startTestBackend({ folder });
  await close();
  const [port] = Object.values(addressMap.hosts);
  const { certificate: cert, key } = await loadCertificates(folder, []);
  const connections: Socket[] = [];
  const first = createSecureServer({ cert, key }, (_request, response) => {
    if (row.answers) response.write('{"leaves":false}');
  });
  first.on('connection', (socket: Socket) => void connections.push(socket));
  await once(first.listen(port, '127.0.0.1'), 'listening');
  onTestFinished(() => first.closeAllConnections());

  await startProgram(folder);
  if (row.answers) {
    first.close();
    for (const connection of connections) connection.resetAndDestroy();
  }
  expect(await waitForAnswer(folder)).toBe(404);
});
