import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import { runProgram } from '#main/lib/system/run-program.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { eventually } from '#test/eventually.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { Avx2Probe } from './avx2-probe.ts';
import { EnvironmentComposer, type EnvironmentComposerDeps } from './environment-composer.ts';
import { LoginShell } from './login-shell.ts';
import {
  OrganizationVariables,
  type OrganizationVariablesState,
} from './organization-variables.ts';

function createComposer(own: NodeJS.ProcessEnv, deps: Partial<EnvironmentComposerDeps> = {}) {
  const common = { platform: 'linux', getProcessEnvironment: () => own, log };
  return new EnvironmentComposer({
    ...common,
    shell: new LoginShell({ ...common, runProgram }),
    loadDotEnv: () => ({}),
    getPostLoginProcessEnvironment: () => ({}),
    buildDevizOvevIntegrationEnv: () => ({}),
    getProductDirectory: () => '/product',
    getDeviceDirectoryName: () => '.product',
    ...deps,
  });
}

test("the base has the login shell's PATH and variables, and survives a broken shell", async () => {
  const HOME = temporaryDirectory();
  writeFileSync(
    path.join(HOME, '.profile'),
    'echo Welcome; export PATH=/mine LINES_="a\nb=c" OWN=shell\n',
  );
  const own = { HOME, SHELL: '/bin/sh', PATH: '/usr/bin', OWN: 'process', SOME_API_KEY: 'secret' };
  expect(await createComposer(own).buildSdkBaseEnvAsync()).toMatchObject({
    PATH: '/mine',
    LINES_: 'a\nb=c',
    OWN: 'process',
  });
  const broken = createComposer({ ...own, SHELL: '/missing' });
  expect(await broken.buildSdkBaseEnvAsync()).toMatchObject({
    PATH: '/usr/bin',
    TERM: 'xterm-256color',
  });
  expect(broken.buildSdkBaseEnvFromProcess()).not.toHaveProperty('SOME_API_KEY');
});

test('a shell that was too slow at first is read again without making anyone wait', async () => {
  const own = { HOME: temporaryDirectory(), SHELL: '/bin/sh', PATH: '/usr/bin' };
  let isSlow = true;
  const shell = new LoginShell({
    platform: 'linux',
    getProcessEnvironment: () => own,
    async runProgram(...call) {
      const result = await runProgram(...call);
      return isSlow ? { ...result, stdout: '', timedOut: true } : result;
    },
    log,
  });
  await expect(shell.getCliShellEnvironmentAsync()).rejects.toThrow('gave no environment');
  isSlow = false;
  await eventually(() => shell.peek()?.PATH).toBeTruthy();
  expect(await shell.getCliShellEnvironmentAsync()).toHaveProperty('PATH');
});

test('later layers win, but none passes on the personal token or turns certificate checks off', () => {
  const composer = createComposer(
    {},
    { loadDotEnv: () => ({ A: 'file', B: 'file', DOVRI_PAT: 'secret' }) },
  );
  const base = {
    A: 'base',
    PATH: '/bin',
    DOVRI_PAT: 'secret',
    DOVRI_OPENAPI_CONNECT_TIMEOUT_MS: ' ',
  };
  const additionalEnv = { C: 'added', DOVRI_SITE: 'us', NODE_TLS_REJECT_UNAUTHORIZED: '0' };
  expect(
    composer.composeDovriAgentSdkRuntimeEnv(base, { additionalEnv }, { B: 'overlay', C: 'overlay' })
      .env,
  ).toEqual({
    A: 'file',
    B: 'overlay',
    C: 'added',
    PATH: '/product/bin:/bin',
    DOVRI_SITE: 'cn',
    DOVRI_OPENAPI_CONNECT_TIMEOUT_MS: '30000',
    NODE_TLS_REJECT_UNAUTHORIZED: '1',
    NODE_USE_SYSTEM_CA: '1',
  });
});

test.each([
  ['win32', false, { Path: 'C:\\x' }, { PATH: '\\product\\bin;C:\\x' }],
  ['linux', true, { PATH: '/x' }, { PATH: '/root/.product/bin/linux:/x' }],
  [
    'openharmony',
    false,
    { PATH: '/data/app/bin' },
    { PATH: '/product/bin:/data/service/hnp/bin:/data/app/bin', TMPDIR: '/product/tmp' },
  ],
])('builds PATH on %s (in the VM: %s)', (platform, forVm, env, expected) => {
  expect(createComposer({}, { platform }).applyDevizOvevPathEnv(env, { forVm })).toEqual(expected);
});

test("an organisation's variables cannot load code or redirect traffic, and old ones are refreshed", () => {
  const unsafe = [
    'NODE_OPTIONS',
    'LD_PRELOAD',
    'Path',
    'BASH_ENV',
    'https_proxy',
    'PYTHONPATH',
    'LESSOPEN',
    'RUSTC_WRAPPER',
    'NUVIKWORK_TOKEN',
    'a b',
  ];
  const snapshot = {
    revision: 1,
    updatedAt: null,
    enabledSystemKeys: ['NUVIKWORK_USER_ID', 'NUVIKWORK_SSO_TOKEN', 'UNKNOWN'],
    systemVariableValues: new Map([['UNKNOWN', 'x']]),
    customVariables: ['WIKI', 'nuvikwork_user_id', ...unsafe].map((key) => ({
      key,
      value: 'custom',
    })),
  };
  const refresh = vi.fn<() => Promise<void>>().mockRejectedValue(new Error('offline'));
  const create = (state: OrganizationVariablesState) =>
    new OrganizationVariables({
      getOrgId: () => 'org',
      getUser: () => ({ id: 'ada' }),
      getState: () => state,
      refresh,
      now: Date.now,
      log,
    });
  const available = { status: 'available', orgId: 'org', fetchedAt: 0, snapshot };
  const read = (state: OrganizationVariablesState) =>
    create(state).readOrganizationEnvironmentVariables(true);
  expect(read(available)).toEqual({
    env: { NUVIKWORK_USER_ID: 'ada', WIKI: 'custom' },
    ssoTokenEnabled: true,
    rejectedKeys: unsafe,
  });
  expect(refresh).toHaveBeenCalledExactlyOnceWith('runtime-env-stale');
  const beforeClockWasSetBack = Date.now() + 86_400_000;
  read({ ...available, fetchedAt: beforeClockWasSetBack });
  expect(refresh).toHaveBeenCalledTimes(2);

  expect(read({ ...available, orgId: 'other' }).env).toEqual({});
  const afterFailedFetch = create({ status: 'unavailable' });
  refresh.mockClear();
  afterFailedFetch.readOrganizationEnvironmentVariables(true);
  afterFailedFetch.readOrganizationEnvironmentVariables(true);
  expect(refresh).toHaveBeenCalledOnce();
});

test('the AVX2 probe tries the second PowerShell, and runs only once', () => {
  const runSync = vi.fn<(file: string) => string | undefined>((file) =>
    file === 'pwsh.exe' ? 'False\r\n' : undefined,
  );
  const probe = new Avx2Probe({ runSync, log });
  expect(
    ['win32', 'win32', 'linux'].map((platform) => probe.getWindowsAvx2Support(platform)),
  ).toEqual([false, false, true]);
  expect(runSync).toHaveBeenCalledTimes(2);
});
