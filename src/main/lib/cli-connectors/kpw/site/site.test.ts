import { readdirSync, readFileSync, statSync } from 'node:fs';
import path from 'node:path';
import { beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { installIdentityStartupRoots } from '#main/lib/data/paths/startup-roots.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { profileDefinition } from '#shared/profile/profile-definition.ts';
import { installTestIdentity, runWithTestIdentity, testIdentityScope } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import {
  createInternationalKpwExecutionEnvironment,
  kpwSiteStrategy,
  prepareKpwSiteEnvironment,
} from './kpw-site.ts';
import { captureKpwLocalOperation } from './local-operation.ts';

beforeAll(() => AppProfile.bootstrap(profileDefinition));

const origins = {
  kpwLoginOrigin: 'https://login.tamblo-global.test',
  kpwMcpOrigin: 'https://mcp.tamblo-global.test',
  kpwTerminalOrigin: 'https://terminal.tamblo-global.test',
};

function useSite(kpwSite: 'sg' | 'sg-pre', sources: object = origins): void {
  AppProfile.applyRemoteOverride({ connectors: { policy: { kpwSite }, sources } });
  onTestFinished(() => AppProfile.resetRuntimeOverride());
}

test('on the domestic site the environment stays as it is', async () => {
  expect(await prepareKpwSiteEnvironment({ KPW_TOKEN: 'mine' })).toEqual({ KPW_TOKEN: 'mine' });
});

test('on an international site the tool finds the addresses of the service, and no account of others', async () => {
  useSite('sg');
  const directory = path.join(temporaryDirectory(), 'kpw');
  const env = { PATH: '/bin', KPW_CONFIG_DIR: directory, kpw_token: 'a', KPW_PROFILE: 'b' };
  expect(await prepareKpwSiteEnvironment(env)).toEqual({
    PATH: '/bin',
    KPW_CONFIG_DIR: directory,
    KPW_KEYCHAIN_DIR: path.join(directory, 'keychain'),
  });
  const file = path.join(directory, 'mcp_url');
  expect(readFileSync(file, 'utf8')).toBe(origins.kpwMcpOrigin);
  expect(readFileSync(path.join(directory, 'terminal_url'), 'utf8')).toBe(
    origins.kpwTerminalOrigin,
  );
  const { ino, mode } = statSync(file);
  expect([mode & 0o777, statSync(directory).mode & 0o777]).toEqual([0o600, 0o700]);
  await prepareKpwSiteEnvironment(env);
  expect(statSync(file).ino).toBe(ino);
  await expect(prepareKpwSiteEnvironment({})).rejects.toThrow('isolated configuration directory');

  const execution = await createInternationalKpwExecutionEnvironment(env);
  const own = execution.env.KPW_CONFIG_DIR!;
  expect(own).not.toBe(directory);
  expect(readdirSync(own).toSorted()).toEqual(['mcp_url', 'profiles.json', 'terminal_url']);
  expect(readFileSync(path.join(own, 'profiles.json'), 'utf8')).toBe('{"version":2,"profiles":[]}');
  await execution.dispose();
  expect(() => statSync(own)).toThrow('ENOENT');
});

test('a site whose addresses are not known is not used', async () => {
  useSite('sg-pre');
  expect(kpwSiteStrategy.resolve()).toMatchObject({ hostOAuth: true, managedAuthAllowed: false });
  const directory = temporaryDirectory();
  vi.stubEnv('TMPDIR', directory);
  onTestFinished(() => void vi.unstubAllEnvs());
  await expect(createInternationalKpwExecutionEnvironment({})).rejects.toThrow(
    'KPW_ENDPOINTS_INCOMPLETE',
  );
  expect(readdirSync(directory)).toEqual([]);
});

test('an operation ends with its identity and its site', () => {
  const roots = { userData: '/users/ann/data', sdkRoot: '/users/ann/sdk' };
  installIdentityStartupRoots(roots, roots);
  expect(() => captureKpwLocalOperation()).toThrow('IDENTITY_REQUIRED');
  const operation = runWithTestIdentity(() => {
    const captured = captureKpwLocalOperation();
    captured.assertCurrent();
    useSite('sg');
    expect(() => captured.assertCurrent()).toThrow('has changed');
    return captureKpwLocalOperation();
  });
  expect(operation.scope).toEqual(testIdentityScope());
  const other = installTestIdentity('bob');
  onTestFinished(other);
  expect(() => operation.assertCurrent()).toThrow('IDENTITY_SCOPE_STALE');
  expect(captureKpwLocalOperation().env.KPW_CONFIG_DIR).not.toBe(operation.env.KPW_CONFIG_DIR);
});
