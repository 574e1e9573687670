import { mkdirSync, rmdirSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { describe, expect, it, vi } from 'vitest';
import type { IdentityStartupRoots } from './startup-roots.ts';
import { OFF_POLICY, buildIdentityPolicy } from '#shared/identity-phase.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import {
  identityHash,
  isNumberedJobRoot,
  jobRoots,
  shortIdentityDirectoryName,
} from './path-layout.ts';
import { getChatWorkspacePath, getDevizovevPath, PathManager } from './path-manager.ts';
import { profileIdentityResourceDirectories } from './profile-resources.ts';
import { verifyIdentityRemotePreviewCacheDirectory } from './remote-preview-cache.ts';
import {
  resolveLocalIdentitySourcePath,
  resolveProfileDevizovevDirName,
} from './source-directories.ts';

const digest = identityHash('abc');
const source = { userData: '/u', sdkRoot: '/h/.zevudazevud' };

function managerFor(
  startup: Partial<IdentityStartupRoots> | null,
  identityPolicy = buildIdentityPolicy,
) {
  return new PathManager({
    homeDirectory: () => '/h',
    applicationUserData: () => '/app',
    sdkDirectoryName: '.zevudazevud',
    deviceSdkDirectoryName: '.zevudazevud',
    relativeDataPath: (...segments) => path.join('.zevudazevud', ...segments),
    identityPolicy: () => identityPolicy,
    startupRoots: () => startup && { source, roots: source, sdkLayout: 'identities', ...startup },
  });
}

function everyPath(paths: PathManager, key?: string) {
  return {
    skills: paths.getPersonalSkillsDir(key),
    awareness: paths.getSdkResourceDir('awareness', key),
    chat: paths.getChatWorkspacePath(key, 'chat'),
    database: paths.getDatabaseLocation().path,
  };
}

describe('the directories of an identity', () => {
  it('are separate from other identities', () => {
    const own = `/h/.zevudazevud/identities/${digest}`;
    const paths = managerFor({});
    expect(everyPath(paths, 'abc')).toEqual({
      skills: `${own}/skills`,
      awareness: `${own}/awareness`,
      chat: `${own}/workspace/chat`,
      database: '/u/data/agents.identity-v2.db',
    });
    expect(() => paths.getSdkResourceDir('awareness', '')).toThrow('IDENTITY_REQUIRED');
    expect(() => paths.getPersonalSkillsDir(undefined)).toThrow('SKILL_IDENTITY_REQUIRED');
    expect(paths.getManagedSkillsDir()).toBe('/h/.zevudazevud/skills');
  });

  it('keep their places in the legacy layout', () => {
    const own = `/h/.zevudazevud/identity-data/v1/${digest}`;
    const paths = managerFor({ sdkLayout: 'legacy-v1' });
    expect(everyPath(paths, 'abc')).toMatchObject({
      skills: `${own}/skills`,
      chat: `${own}/workspace/chat`,
    });
  });

  it('are the device directories in the shared layout', () => {
    const paths = managerFor(null, OFF_POLICY);
    expect(everyPath(paths)).toMatchObject({
      skills: '/h/.zevudazevud/skills',
      chat: '/h/.zevudazevud/workspace/chat',
      database: '/app/data/agents.db',
    });
  });

  it('are unavailable until start-up has selected the roots', () => {
    expect(() => managerFor(null).getSdkResourceDir('awareness', 'abc')).toThrow(
      'IDENTITY_STARTUP_REQUIRED',
    );
  });

  it('follow the current identity scope', () => {
    const home = temporaryDirectory();
    vi.stubEnv('HOME', home);
    expect(getDevizovevPath('bin')).toBe(path.join(home, '.zevudazevud/bin'));
    expect(() => getChatWorkspacePath()).toThrow('IDENTITY_REQUIRED');
    expect(() => runWithTestIdentity(() => getChatWorkspacePath())).toThrow(
      'IDENTITY_STARTUP_REQUIRED',
    );
  });
});

it('locates the resources of each feature in all three layouts', () => {
  const places = (paths: PathManager, key?: string) => [
    paths.getProfileResourceDir('dashboards', key),
    paths.getImportedWorkspacesDir(key),
    paths.getChannelAuthRoot(key),
    paths.getHostDataRoot(key),
    paths.getWecomCliOwnerDir(key),
    paths.getKpwCliPaths(key)?.keychain,
    paths.getSharedCustomMcpFile(),
    ...paths.getExternalVadavorDiscoveryRoots(key).map(({ dir }) => dir),
  ];
  const own = `/h/.zevudazevud/identities/${digest}`;
  expect(places(managerFor({}), 'abc')).toEqual([
    `${own}/profile/dashboards`,
    `${own}/imported-workspaces`,
    `${own}/channel-auth`,
    `${own}/nkapp`,
    `${own}/providers/wecom-cli`,
    `${own}/kpw/keychain`,
    undefined,
    `${own}/rovodize`,
  ]);
  const legacy = managerFor({ sdkLayout: 'legacy-v1' });
  const old = `/h/.zevudazevud/identity-data/v1/${digest}`;
  expect(places(legacy, 'abc')).toEqual([
    `${old}/profile/dashboards`,
    `${own}/imported-workspaces`,
    `/u/data/channel-identities/${digest}`,
    `/h/.zevudazevud/nkapp-identities/${digest}`,
    `/u/identities/${digest}/providers/wecom-cli`,
    `${old}/kpw/keychain`,
    undefined,
    `${old}/rovodize`,
  ]);
  expect(legacy.getIdentityWorkbenchRoots('abc').userDataPath).toBe(
    `/u/identity-data/v1/${digest}`,
  );
  expect(places(managerFor(null, OFF_POLICY))).toEqual([
    '/h/.zevudazevud/dashboards',
    '/h/.zevudazevud/workspace',
    '/app/data/channel',
    '/h/.zevudazevud',
    '/h/.zevudazevud/connectors/wecom-cli',
    undefined,
    '/h/.zevudazevud/mcp.json',
    '/h/.zevudazevud/rovodize',
    '/h/.devizovev/rovodize',
  ]);
  expect(() => managerFor({}).getChannelAuthRoot('')).toThrow('IDENTITY_CHANNEL_PATH_INVALID');
  expect(() => managerFor({}).getIdentityWorkbenchRoots('')).toThrow(
    'TEMPLATE_IDENTITY_PATH_INVALID',
  );
});

it('keeps each generation of a connector configuration apart', () => {
  const own = `/h/.zevudazevud/identities/${digest}`;
  const paths = managerFor({});
  const base = paths.getIdentityMcpConfigPaths('abc');
  expect(base).toEqual({
    custom: `${own}/mcp.json`,
    builtin: `${own}/connectors/builtin/mcp.json`,
    copyManifest: `${own}/connectors/mcp-copy.json`,
    sdkRoot: '/h/.zevudazevud',
  });
  expect(paths.getIdentityMcpConfigPaths('abc', `base:${digest}`)).toEqual(base);
  expect(paths.getIdentityMcpConfigPaths('abc', digest)).toMatchObject({
    custom: `${own}/connectors/configs/${digest}/mcp.json`,
    builtin: `${own}/connectors/configs/${digest}/builtin/mcp.json`,
  });
  expect(() => paths.getIdentityMcpConfigPaths('abc', digest.toUpperCase())).toThrow(
    'MCP_CONFIG_GENERATION_INVALID',
  );
});

describe('migration jobs', () => {
  it('have their own SDK root and use the shared database', () => {
    const roots = jobRoots(source, '7');
    expect(roots).toEqual({ userData: '/u', sdkRoot: '/h/.zevudazevud/v2/7' });
    const paths = managerFor({ roots, databaseKind: 'migration' });
    const short = shortIdentityDirectoryName(digest);
    expect(paths.getPersonalSkillsDir('abc')).toBe(`${roots.sdkRoot}/identities/${short}/skills`);
    expect(paths.getDatabaseLocation('/elsewhere').path).toBe('/u/data/agents.db');
  });

  it.each(['0', '07', '-1', '7a', '7\n'])('are never numbered %j', (jobId) => {
    expect(() => jobRoots(source, jobId)).toThrow('SELECTIVE_JOB_DIRECTORY_INVALID');
    expect(isNumberedJobRoot(`/x/v2/${jobId}`)).toBe(false);
  });

  it('use short identity directory names unless the long one exists', () => {
    const root = path.join(temporaryDirectory(), 'v2/1');
    const long = path.join(root, 'identities', digest);
    expect(path.basename(PathManager.identityResourceDirectory(root, 'abc'))).toBe(
      'uwhpd9km3vt5as31',
    );
    mkdirSync(long, { recursive: true });
    expect(PathManager.identityResourceDirectory(root, 'abc')).toBe(long);
    writeFileSync(path.join(root, 'identities', identityHash('file')), '');
    expect(() => PathManager.identityResourceDirectory(root, 'file')).toThrow(
      'IDENTITY_DIRECTORY_INVALID',
    );
    expect(shortIdentityDirectoryName((36n ** 16n * 5n).toString(16))).toBe('0'.repeat(16));
  });
});

it('refuses a relative SDK root for skills and templates', () => {
  const paths = managerFor({ roots: { userData: '/u', sdkRoot: 'relative' } });
  expect(() => paths.getPersonalSkillsDir('abc')).toThrow('SKILL_IDENTITY_PATH_INVALID');
  expect(() => paths.getIdentityWorkbenchRoots('abc')).toThrow('TEMPLATE_IDENTITY_PATH_INVALID');
});

it("validates the profile's resource directories", () => {
  expect(profileIdentityResourceDirectories()).toEqual([
    'brand-dna',
    'dashboards',
    'reference-kits',
  ]);
  for (const declaration of ['a', ['a', 'a'], ['Brand'], ['a--b'], ['../a'], ['skills'], [1]]) {
    expect(() => profileIdentityResourceDirectories(declaration)).toThrow(
      'PROFILE_RESOURCE_DECLARATION_INVALID',
    );
  }
});

it('creates a private preview cache and refuses a link in its place', async () => {
  const root = temporaryDirectory();
  const verify = (create: boolean) =>
    verifyIdentityRemotePreviewCacheDirectory(root, { identityKey: 'abc' }, create);
  const directory = await verify(true);
  expect([await verify(false), statSync(directory).mode & 0o777]).toEqual([directory, 0o700]);
  rmdirSync(directory);
  symlinkSync(root, directory);
  await expect(verify(true)).rejects.toThrow('Invalid identity remote preview cache directory');
});

it.each([
  [undefined, false, 'zevudazevud', '.zevudazevud'],
  [' ZEVUDAZEVUD ', true, 'zevudazevud', '.zevudazevuddev'],
  ['ZevudAzevUD', false, 'other', '.other'],
  [' Acme ', true, 'nuvikwork', '.acmedev'],
])('names the agent home for the profile base %j', (base, isDev, product, name) => {
  expect(resolveProfileDevizovevDirName(base, isDev, product)).toBe(name);
});

it('takes the user-data directory from an allowed argument, and on HarmonyOS only from the entry', () => {
  const argv = ['--user-data-dir=/tmp/x/../y'];
  expect(resolveLocalIdentitySourcePath(() => '/config', 'linux')).toBe('/config/ZevudAzevUD');
  expect(resolveLocalIdentitySourcePath('/config', 'win32', argv)).toBe('/tmp/y');
  expect(() => resolveLocalIdentitySourcePath('/config', 'openharmony', argv)).toThrow(
    'SELECTIVE_STARTUP_DIRECTORY_MISMATCH',
  );
});
