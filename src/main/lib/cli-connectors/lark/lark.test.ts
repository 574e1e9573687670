import {
  chmodSync,
  copyFileSync,
  existsSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { create } from 'tar';
import { expect, it } from 'vitest';
import { createTestCapabilities } from '#main/lib/capabilities/test/capabilities.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { eventually } from '#test/eventually.ts';
import { startServer } from '#test/http-servers.ts';
import { testIdentityScope } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { ToolCapability } from '../service-tools/tool-capability.ts';
import { createTestServiceTool } from '../service-tools/test/test-service-tool.ts';
import { assertLarkIdentityCommand } from './lark-command.ts';
import {
  isSignInRefusedByNetwork,
  readLarkDryRun,
  readLarkStatus,
  readMissingScopes,
} from './lark-output.ts';
import { fetchLarkProgram } from './lark-release.ts';
import { larkService } from './lark-service.ts';

const standIn = path.join(import.meta.dirname, 'test/stand-in-lark.mjs');

it('signs in over two pages, and asks for a permission when a command needs it', async () => {
  const env = { PATH: process.env.PATH!, LARKSUITE_CLI_APP_SECRET: 'of another program' };
  const { tool, runAsUser, act, read, execute, directory } = createTestServiceTool(
    larkService,
    standIn,
    env,
  );
  const own = path.join(directory, sha256Hex(testIdentityScope().identityKey));
  const confirm = (account = 'ou_1'): void => {
    const file = path.join(own, 'confirmed');
    writeFileSync(`${file}.new`, account);
    renameSync(`${file}.new`, file);
  };
  await act('install');
  expect(await read()).toMatchObject({ status: 'signed-out', problem: undefined });
  await expect(execute(['im', 'send'])).rejects.toThrow('sign in first');

  await act('sign-in');
  const page = (name: string) => ({
    signIn: { url: `https://open.feishu.cn/${name}?code=1&lang=en` },
  });
  expect(await read()).toMatchObject({ status: 'signing-in', ...page('app') });
  confirm();
  await eventually(read).toMatchObject(page('login'));
  confirm();
  await eventually(read).toMatchObject({ status: 'ready', account: 'Ann' });

  const refused = await execute(['im', 'send']);
  expect(refused.exitCode).toBe(3);
  expect(refused.stderr).toContain(
    'allow this in Lark at https://open.feishu.cn/login?code=1&lang=en ',
  );
  // The agent's own option would turn a trial into another attempt.
  expect((await execute(['im', 'send', '--dry-run=false'])).exitCode).toBe(3);
  expect(readFileSync(path.join(own, 'attempts'), 'utf8')).toBe('..');
  const disable = expect.arrayContaining(['disable']);
  expect(await read()).toMatchObject({ status: 'ready', ...page('login'), actions: disable });
  confirm();
  await eventually(read).toMatchObject({ actions: ['sign-out', 'disable', 'remove'] });
  const { stdout } = await execute(['im', 'send', '--text', '你好 $(id)']);
  expect(JSON.parse(stdout)).toMatchObject({ args: ['im', 'send', '--text', '你好 $(id)'] });
  expect(stdout).not.toContain('LARKSUITE_CLI_APP_SECRET');

  expect((await execute(['docs', 'read'])).stderr).toContain('allow this in Lark');
  confirm('ou_2');
  await eventually(read).toMatchObject({
    status: 'signed-out',
    problem: expect.stringContaining('another Lark account'),
  });
  await expect(execute(['im', 'send'])).rejects.toThrow('sign in first');
  await act('sign-in');
  confirm();
  await eventually(read).toMatchObject({ status: 'ready' });

  const capability = new ToolCapability({ id: 'lark', tool, log });
  const { call, user } = createTestCapabilities((context) => capability.register(context));
  const manage = (action: string) =>
    runAsUser(() => call('nuvikwork.settings.connector.builtin.lark', action));
  expect(await manage('query')).toMatchObject({ data: { status: 'ready', account: 'Ann' } });
  user.refuse();
  expect(await manage('disconnect')).toMatchObject({ success: false });
  user.agree();
  expect(await manage('disconnect')).toMatchObject({ data: { status: 'signed-out' } });
  const { length: asked } = user.questions;
  await expect(manage('disconnect')).rejects.toThrow('cannot do this now');
  expect(user.questions).toHaveLength(asked);
  expect(await manage('connect')).toMatchObject({ data: { signInUrl: page('login').signIn.url } });
  await act('cancel-sign-in');
  await expect(execute(['im', 'send'])).rejects.toThrow('sign in first');

  // The tool keeps its token outside its folder, and needs the folder to find it.
  const keychain = path.join(directory, 'keychain');
  expect(existsSync(keychain)).toBe(true);
  writeFileSync(path.join(own, 'offline'), '');
  await expect(act('remove')).rejects.toThrow('could not delete its sign-in');
  rmSync(path.join(own, 'offline'));
  await act('remove');
  expect([existsSync(keychain), existsSync(own)]).toEqual([false, false]);
});

it('installs only the archive that the maker has published', async () => {
  const folder = temporaryDirectory();
  copyFileSync(standIn, path.join(folder, 'lark-cli'));
  chmodSync(path.join(folder, 'lark-cli'), 0o755);
  const file = path.join(folder, 'archive');
  await create({ gzip: true, file, cwd: folder }, ['lark-cli']);
  const content = readFileSync(file);
  const port = await startServer((_request, response) => response.end(content));
  const download = (sha256: string, directory: string) =>
    fetchLarkProgram(
      { archive: 'linux-amd64.tar.gz', sha256 },
      directory,
      `http://127.0.0.1:${port}`,
    );
  const program = await download(sha256Hex(content), temporaryDirectory());
  expect(readFileSync(program)).toEqual(readFileSync(standIn));
  const empty = temporaryDirectory();
  await expect(download(sha256Hex('another'), empty)).rejects.toThrow('could not be downloaded');
  expect(readdirSync(empty)).toEqual([]);
});

it.each([
  [['im', 'list', '--format', 'json']],
  [['--format', 'auth', '--as=bot', '--yes', 'im', '--page-size', '5']],
])('lets an agent type lark-cli with %j', (args) => {
  expect(() => assertLarkIdentityCommand(args)).not.toThrow();
});

it.each([
  [['im', '--APP-ID=x'], 'credential overrides'],
  [['--profile', 'x', 'im'], 'credential overrides'],
  [['--verbose', 'im'], 'Unsupported Feishu global option'],
  [['--debug', 'AUTH', 'login'], 'authorization and configuration'],
  [['im', '--', 'x'], 'bare -- separator'],
  [['im', 'x'.repeat(65_537)], 'at most 64 KiB each'],
])('refuses lark-cli with %.60j, because of %s', (args, message) => {
  expect(() => assertLarkIdentityCommand(args)).toThrow(message);
});

it('tells accounts apart by what the tool reports', () => {
  const user = { openId: 'ou_1', display_name: ' Ann ', tenant: 'Acme' };
  const status = {
    identity: 'User',
    brand: 'lark',
    app_id: 'cli_1',
    userName: ' ',
    identities: { user },
  };
  const read = (change: object) => readLarkStatus(JSON.stringify({ ...status, ...change }));
  const first = read({});
  expect(first).toMatchObject({ isConfigured: true, name: 'Ann, Acme' });
  expect(read({ identities: { user: { openId: 'ou_2' } } }).fingerprint).not.toBe(
    first.fingerprint,
  );
  for (const change of [
    { identity: 'bot' },
    { verified: false },
    { identities: { user: { ...user, available: false } } },
    { brand: '' },
  ]) {
    expect(read(change)).toEqual({ isConfigured: true });
  }
  expect(readLarkStatus('not configured')).toEqual({ isConfigured: false });
});

it.each([
  [{ missing_scopes: ['im:message im:chat', 'im:chat', '$(id)'] }, 'im:message im:chat'],
  [{ hint: `run lark-cli auth login --scope "im:message,docs:read"` }, 'im:message docs:read'],
  [{ hint: 'auth login --scope=im:message', message: 'scope: x:y' }, 'im:message'],
  [{ message: 'Needs scope(s): im:message, offline_access.' }, 'im:message offline_access'],
  [{ message: 'Not found' }, undefined],
])('finds the missing permissions in %j', (error, scopes) => {
  expect(readMissingScopes({ ok: false, error })).toBe(scopes);
});

it.each([
  ['=== Dry Run ===\n{"api":[]}\n', { api: [] }],
  ['{"error":"unknown flag"}', { error: { type: 'validation', message: 'unknown flag' } }],
  ['lark-cli failed:\n{"error":{"type":"api"}}', { error: { type: 'api' } }],
  ['[]', undefined],
  ['unknown flag: --dry-run', undefined],
])('reads what a command would do from %j', (output, report) => {
  expect(readLarkDryRun(output)).toEqual(report);
});

it.each([
  ['auth', 'HTTP 403 – response not JSON', true],
  ['authentication', 'HTTP 403 - response not JSON', true],
  ['authentication', 'HTTP 401 - response not JSON', false],
  ['api', 'HTTP 403 - response not JSON', false],
])('recognises a refused sign-in by %s and %s', (type, end, isRefused) => {
  const message = `device authorization failed: Device authorization failed: ${end}`;
  expect(isSignInRefusedByNetwork(JSON.stringify({ ok: false, error: { type, message } }))).toBe(
    isRefused,
  );
});
