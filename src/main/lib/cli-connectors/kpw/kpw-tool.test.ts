import {
  copyFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { getDevizovevPath } from '#main/lib/data/paths/path-manager.ts';
import { installIdentityStartupRoots } from '#main/lib/data/paths/startup-roots.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { profileDefinition } from '#shared/profile/profile-definition.ts';
import { eventually } from '#test/eventually.ts';
import type { CliInvocation } from '../road/transports.ts';
import { createTestServiceTool } from '../service-tools/test/test-service-tool.ts';
import { KpwAccountMode } from './account-mode.ts';
import { clearKpwAuth } from './execution/managed-auth.ts';
import { openSilentAccess, standInKpw } from './test/kpw-identity.ts';
import { createKpwService } from './kpw-service.ts';
import { findKpwProgram } from './release.ts';
import { captureKpwLocalOperation } from './site/local-operation.ts';

const home = mkdtempSync(path.join(tmpdir(), 'nuvikwork-kpw-home-'));
afterAll(() => rmSync(home, { recursive: true, force: true }));

/** Installs the stand-in as the release of this build. */
beforeAll(() => {
  vi.stubEnv('HOME', home);
  const roots = { userData: path.join(home, 'data'), sdkRoot: path.join(home, 'sdk') };
  installIdentityStartupRoots(roots, roots);
  const sha256 = sha256Hex(readFileSync(standInKpw));
  const file = { file: 'kpw', sha256 };
  const artifacts = { linux_amd64: file, linux_arm64: file, darwin_arm64: file };
  const manifest = { schemaVersion: 1, version: '1.2', artifacts, skills: file } as const;
  const { static: fixed } = profileDefinition;
  const packaging = { ...fixed.packaging, kpwRelease: { releasesPath: 'kpw', manifest } };
  AppProfile.bootstrap({ ...profileDefinition, static: { ...fixed, packaging } });
  const arch = process.arch === 'x64' ? 'amd64' : process.arch;
  const program = getDevizovevPath('bin/ext', `kpw-core-${process.platform}-${arch}`);
  mkdirSync(path.dirname(program), { recursive: true });
  copyFileSync(standInKpw, program);
  writeFileSync(`${program}.json`, JSON.stringify({ version: '1.2', sha256 }));
});

/** Signs a user in who has switched the tool on. */
async function setUp({ target = 'c' as 'c' | 'biz', answer = {} as object } = {}) {
  onTestFinished(() => clearKpwAuth('test'));
  const identity = { target, userId: 'ann', orgId: null, teamId: null, orgType: null };
  const mode = new KpwAccountMode({
    provider: { fetchAccessToken: async () => answer },
    getAccount: () => ({ identity, isPremiumEdition: false }),
  });
  let isAllowed = false;
  const localProfile = {
    isAllowed: () => isAllowed,
    allow: (value: boolean) => void (isAllowed = value),
  };
  const env = { PATH: process.env.PATH! };
  const service = createKpwService({ mode, localProfile, updateTool: async () => {} });
  const { tool, runAsUser, read, act } = createTestServiceTool(service, standInKpw, env);
  await act('install');
  const execute = (...args: string[]) =>
    runAsUser(async () => {
      const call = { subChatId: 's', visibility: {} };
      const { signal } = new AbortController();
      const invocation = { command: 'kpw', args, cwd: home, env, signal, call };
      const run = await tool.execute(invocation as unknown as CliInvocation);
      return run.stdout.toString();
    });
  const getDirectory = () => runAsUser(() => captureKpwLocalOperation().env.KPW_CONFIG_DIR!);
  return { read, act, execute, getDirectory, mode };
}

test('the user signs in on a page, and agents then use the account until it is signed out', async () => {
  expect(await findKpwProgram()).toMatchObject({ version: '1.2' });
  const { read, act, execute, getDirectory, mode } = await setUp();
  const account = path.join(getDirectory(), 'account');
  mkdirSync(getDirectory(), { recursive: true });
  // Somebody has signed the tool in, but not for this user.
  writeFileSync(account, '');
  expect(await read()).toMatchObject({ status: 'signed-out' });
  await expect(execute('doc', 'list')).rejects.toThrow('sign in first');

  await act('sign-in');
  expect(await read()).toMatchObject({
    status: 'signing-in',
    signIn: { url: expect.stringContaining('https://login.tamblo.test/oauth2/auth?code=1') },
  });
  writeFileSync(path.join(getDirectory(), 'confirmed'), '');
  await eventually(read).toMatchObject({ status: 'ready', account: 'Ann, Acme' });
  expect(JSON.parse(await execute('doc', 'list', '$(id)'))).toMatchObject({
    args: ['doc', 'list', '$(id)'],
  });
  expect(await mode.prepareLogout()).toEqual({ success: true });
  expect(existsSync(account)).toBe(true);
  await act('sign-out');
  expect(existsSync(account)).toBe(false);
  expect(await read()).toMatchObject({ status: 'signed-out' });
});

test('members of an organisation need no sign-in, but may prefer their own account', async () => {
  openSilentAccess();
  const answer = { access_token: 'token-of-acme', expires_in: 3600, corpId: 'acme' };
  const { read, act, execute } = await setUp({ target: 'biz', answer });
  expect(await read()).toMatchObject({ status: 'ready', account: 'Your organisation' });
  const output = await execute('doc', 'list');
  expect(output).toContain('"KPW_ACCESS_TOKEN"');
  expect(output).not.toContain('token-of-acme');
  await act('sign-out');
  expect(await read()).toMatchObject({ status: 'signed-out' });
  await expect(execute('doc', 'list')).rejects.toThrow('sign in first');
});

test('members get the account of their organisation as soon as it can be had', async () => {
  const answer: Record<string, unknown> = {};
  const { read, act, mode } = await setUp({ target: 'biz', answer });
  expect(await read()).toMatchObject({ status: 'signed-out' });
  openSilentAccess();
  expect(await read()).toMatchObject({ status: 'signed-out' });
  Object.assign(answer, { access_token: 'token-of-acme', expires_in: 3600, corpId: 'acme' });
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 10 * 60_000 });
  onTestFinished(() => void vi.useRealTimers());
  const ofOrganization = { status: 'ready', account: 'Your organisation' };
  expect(await read()).toMatchObject(ofOrganization);

  await act('sign-in');
  await act('cancel-sign-in');
  expect(await read()).toMatchObject(ofOrganization);
  await act('sign-out');
  expect(await read()).toMatchObject({ status: 'signed-out' });
  mode.forgetChoice();
  expect(await read()).toMatchObject(ofOrganization);
});

test.each([
  ['the service issues no credential', { target: 'biz' as const }],
  ['the user is no member', { answer: { access_token: 'a', expires_in: 3600, corpId: 'acme' } }],
])('the user signs in if %s', async (_reason, options) => {
  openSilentAccess();
  const { read } = await setUp(options);
  expect(await read()).toMatchObject({ status: 'signed-out' });
});
