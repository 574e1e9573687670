import { cpSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { eventually } from '#test/eventually.ts';
import { testIdentityScope } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { createTestServiceTool } from '../service-tools/test/test-service-tool.ts';
import { hasFeltoAuthenticationOverride } from './felto-arguments.ts';
import { findFeltoBundle } from './felto-bundle.ts';
import { createFeltoService } from './felto-service.ts';
import { parseFeltoAuthorizationUrl } from './sign-in-page.ts';
import { requestFeltoTicket } from './sign-in-ticket.ts';

const launcher = path.join(import.meta.dirname, 'test/stand-in-launcher.mjs');
const origin = 'https://www.felto.test';
const loginOrigins = ['https://login.tamblo.test'];
const issued = {
  status: 'ticket_issued',
  can_auto_use: false,
  exchange_ticket: 'SECRET',
  expires_in: 300,
  corp_id: 'corp',
  user_id: 'ann',
  exchange_id: '1',
};

function openTool() {
  const node = path.join(temporaryDirectory(), 'node');
  writeFileSync(node, `#!/bin/sh\nexec ${process.execPath} "$@"\n`, { mode: 0o755 });
  const openedPages: string[] = [];
  const server = { answer: () => new Response('{}', { status: 403 }) };
  const service = createFeltoService({
    findLauncher: async () => launcher,
    getOrigin: () => origin,
    getLoginOrigins: () => loginOrigins,
    requestTicket: (from, signal) =>
      requestFeltoTicket(from, signal, {
        fetch: async () => server.answer(),
        getAccessToken: async () => 'token',
      }),
    openPage: async (url) => void openedPages.push(url),
    getSkillsDirectory: () => '/skills',
  });
  const env = { PATH: process.env.PATH!, RUZIDEDID_ACCESS_TOKEN: 'of another account' };
  const test = createTestServiceTool(service, node, env);
  const data = path.join(test.directory, sha256Hex(testIdentityScope().identityKey));
  return { ...test, server, openedPages, data };
}

it("signs in on the user's page, which opens by itself when an agent asks for it", async () => {
  const { act, read, execute, openedPages, data } = openTool();
  await act('install');
  expect(await read()).toMatchObject({ status: 'signed-out', problem: undefined });
  expect(await execute(['login', '--check'])).toMatchObject({ exitCode: 1 });
  await expect(execute(['login'])).rejects.toThrow('has opened in the user’s browser');
  expect(openedPages).toEqual([
    expect.stringMatching(/^https:\/\/login\.tamblo\.test\/.*callback$/),
  ]);
  expect(await read()).toMatchObject({ status: 'signing-in', signIn: { url: openedPages[0] } });
  writeFileSync(path.join(data, 'confirmed'), '');
  await eventually(read).toMatchObject({ status: 'ready' });
  const state = '{"ok":true,"can_auto_use":true,"status":"ok"}\n';
  expect(await execute(['auth', 'login'])).toMatchObject({ exitCode: 0, stdout: state });

  const { stdout } = await execute(['app', 'create', '--name', '$(id) 中文']);
  expect(JSON.parse(stdout)).toEqual({
    args: ['app', 'create', '--name', '$(id) 中文'],
    token: '',
  });
  await expect(execute(['app', 'list', '--env=test'])).rejects.toThrow('Remove the options');
  await act('sign-out');
  expect(await read()).toMatchObject({ status: 'signed-out' });
});

it("signs in silently with a ticket, which is not among the tool's visible arguments", async () => {
  const { act, read, server, openedPages, data } = openTool();
  await act('install');
  server.answer = () => Response.json(issued);
  await act('sign-in');
  await eventually(read).toMatchObject({ status: 'ready' });
  expect(readFileSync(path.join(data, 'account'), 'utf8')).toBe('SECRET');
  expect(openedPages).toEqual([]);
});

it('opens the page on which the user authorises a single command', async () => {
  const { act, execute, openedPages, data } = openTool();
  await act('install');
  const run = execute(['app', 'publish']);
  await eventually(() => openedPages).toHaveLength(1);
  writeFileSync(path.join(data, 'confirmed'), '');
  expect(await run).toMatchObject({ exitCode: 0 });
});

const requestId = '0123456789abcdef0123456789abcdef';
const refuse = (body: string, type = 'application/json; charset=utf-8') =>
  new Response(body, { status: 403, headers: { 'content-type': type, 'x-request-id': requestId } });

const request = (answer: () => Response) =>
  requestFeltoTicket(origin, new AbortController().signal, {
    fetch: async () => answer(),
    getAccessToken: async () => 'token',
    now: () => 1000,
  });

it('knows until when a ticket can be used', async () => {
  expect(await request(() => Response.json(issued))).toMatchObject({
    context: { expires_at: 301_000, base_url: origin, corp_id: 'corp' },
  });
});

it.each([
  [() => Response.json({ ...issued, expires_in: 301 }), 'FELTO_TICKET_INVALID'],
  [() => Response.json({ ...issued, expires_in: 1.5 }), 'FELTO_TICKET_INVALID'],
  [() => Response.json({ ...issued, exchange_id: 'x'.repeat(513) }), 'FELTO_TICKET_INVALID'],
  [() => refuse('{"code":"1st","error_code":"no_seat"}'), `(403, no_seat, ${requestId})`],
  [() => refuse(`{"code":"no_seat","text":"${'x'.repeat(5000)}"}`), `(403, ${requestId})`],
  [() => refuse('{"code":"no_seat"}', 'text/html'), `(403, ${requestId})`],
])('answer %# to a ticket request fails with %s', async (answer, failure) => {
  await expect(request(answer)).rejects.toThrow(failure);
});

it.each([
  ['login --auth-dir x', true],
  ['--help --auth-dir x', true],
  ['--help --profile x', false],
  ['app list -h --endpoint x', false],
  ['app list --endpoint x -- -h', true],
  ['app list --name -h --endpoint x', true],
  ['profile use --profile x', false],
  ['app list --profile=x', true],
  ['agent --endpoint x', false],
  ['app --endpoint x', true],
  ['auth HTTPS://example.com', true],
  ['app open https://example.com', false],
])('felto %s chooses another account: %s', (args, expected) => {
  expect(hasFeltoAuthenticationOverride(args.split(' '))).toBe(expected);
});

it.each([
  ['http://[::1]:80/oauth/callback', false],
  ['http://[::1]:4000/oauth/callback', true],
  ['http://localhost/oauth/callback', false],
  ['http://127.0.0.1:4000/oauth/callback?a=1', false],
  ['http://example.com:4000/oauth/callback', false],
  ['https://localhost:4000/oauth/callback', false],
])('a page that answers to %s is opened: %s', (redirect, expected) => {
  const query = new URLSearchParams({ client_id: 'a', state: 'b', redirect_uri: redirect });
  const page = `${loginOrigins[0]}/oauth2/auth?${query}`;
  const found = parseFeltoAuthorizationUrl(`Open <${page}>`, loginOrigins);
  expect(found).toBe(expected ? page : undefined);
});

it('uses only a complete and unchanged bundle', async () => {
  const directory = temporaryDirectory();
  const write = (file: string, content: string): void => {
    mkdirSync(path.dirname(path.join(directory, file)), { recursive: true });
    writeFileSync(path.join(directory, file), content);
  };
  cpSync(launcher, path.join(directory, 'launcher.mjs'));
  const digest = sha256Hex(readFileSync(launcher));
  write('bundle.json', JSON.stringify({ digest, version: '1.2.0' }));
  write('package/package.json', '{"version":"1.2.0","bin":{"ruzidedid":"cli.js"}}');
  write('package/cli.js', '');
  expect(await findFeltoBundle(directory)).toBeUndefined();
  write('package/felto-skills/SKILL.md', '');
  expect(await findFeltoBundle(directory)).toMatchObject({ version: '1.2.0' });
  write('launcher.mjs', 'changed');
  expect(await findFeltoBundle(directory)).toBeUndefined();
});
