import {
  existsSync,
  mkdirSync,
  readFileSync,
  readdirSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { describe, expect, it } from 'vitest';
import {
  canReadLocalIdentityStage,
  resolveLocalIdentityPhasePolicy,
} from '#shared/identity-phase.ts';
import { parseLocalIdentityStartup } from '#shared/identity-startup.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { bindSourceRoots } from './bind-source-roots.ts';
import { createSelectiveDurability } from './durability.ts';
import { FixedValue } from '../fixed-value.ts';
import {
  readIdentityIsolationFlag,
  resolveIdentityIsolationStartup,
  writeIdentityIsolationFlag,
} from './isolation-flag.ts';
import { SelectiveJobDirectories } from './job-directories.ts';
import { hasLegacyFreshIdentitySource } from './legacy-layout.ts';
import {
  applicationDataDirectory,
  resolveLocalIdentitySourcePath,
} from '#main/lib/data/paths/source-directories.ts';

const always = () => {};
const durability = createSelectiveDurability(always);

function sourceIn(home: string) {
  const userData = resolveLocalIdentitySourcePath(path.join(home, '.config'));
  return { userData, sdkRoot: path.join(home, '.zevudazevud') };
}

it.each([
  ['linux', { XDG_CONFIG_HOME: '/x' }, '/x'],
  ['linux', { XDG_CONFIG_HOME: 'x' }, '/home/me/.config'],
  ['darwin', {}, '/home/me/Library/Application Support'],
] as const)('finds the application data on %s with %j', (platform, environment, expected) => {
  const home = '/home/me';
  expect(applicationDataDirectory({ platform, environment, home })).toBe(expected);
});

it('reads the data of earlier identity releases only', () => {
  const reads = (reader: string, data: string) => canReadLocalIdentityStage(reader, data);
  expect(reads('phase7', 'phase6') && reads('phase1b', 'phase1a') && reads('off', 'off')).toBe(
    true,
  );
  const refused = [
    ['phase6', 'phase7'],
    ['phase7', 'off'],
    ['phase7', 'phase5'],
    ['phase5', 'phase5'],
  ] as const;
  for (const [reader, data] of refused) expect(reads(reader, data)).toBe(false);
  expect(() => resolveLocalIdentityPhasePolicy('phase6')).toThrow(
    'Invalid local identity release mode',
  );
});

it.each([
  [{ mode: 'shared', sdkDirName: '.zevudazevud' }, true],
  [{ mode: 'isolated', sdkDirName: '.data/agent', jobId: '12' }, true],
  [{ mode: 'shared', sdkDirName: '.a', jobId: '1' }, false],
  [{ mode: 'isolated', sdkDirName: '.a' }, false],
  ...['a', '.', '.a/..', '.a//b', '.a/', '.a\\b'].map(
    (sdkDirName) => [{ mode: 'shared', sdkDirName }, false] as const,
  ),
] as const)('validates the start-up snapshot %j', (snapshot, isValid) => {
  const value = { version: 2, ...snapshot };
  expect(parseLocalIdentityStartup({ ...value, extra: 1 })).toEqual(isValid ? value : undefined);
});

it('refuses to change an installed value', () => {
  const value = new FixedValue<{ roots: { userData: string }; kind?: string }>();
  value.install({ roots: { userData: '/u' } });
  value.install({ roots: { userData: '/u' } });
  expect(() => value.install({ roots: { userData: '/u' }, kind: 'shared' })).toThrow(
    'IDENTITY_STARTUP_ALREADY_FIXED',
  );
  expect(() => Object.assign(value.read()!.roots, { userData: '/v' })).toThrow('read only');
});

describe('migration jobs', () => {
  function jobsIn(home: string) {
    const source = sourceIn(home);
    bindSourceRoots(source);
    return { source, jobs: new SelectiveJobDirectories(source, durability) };
  }

  it('get increasing ids that are never reused', () => {
    const { source, jobs } = jobsIn(temporaryDirectory());
    const container = path.join(source.sdkRoot, 'v2');
    expect(jobs.allocate().jobId).toBe('1');
    rmSync(path.join(container, '1'), { recursive: true });
    expect(jobs.allocate().jobId).toBe('2');
    mkdirSync(path.join(container, '99999999999999999999'));
    mkdirSync(path.join(container, 'notes'));
    mkdirSync(path.join(source.userData, 'data'));
    writeFileSync(path.join(source.userData, 'data/agents_100000000000000000000.db'), '');
    const { jobId, roots } = jobs.allocate();
    expect(jobId).toBe('100000000000000000001');
    expect(jobs.assertExists(jobId)).toEqual(roots);
    expect(() => jobs.assertExists('1')).toThrow('SELECTIVE_TARGET_MISSING');
    mkdirSync(path.join(container, '007'));
    expect(() => jobs.allocate()).toThrow('SELECTIVE_JOB_DIRECTORY_INVALID');
  });

  it('refuse overlapping roots', () => {
    const home = temporaryDirectory();
    const { userData } = sourceIn(home);
    for (const sdkRoot of [userData, path.join(userData, 'sdk'), home]) {
      expect(() =>
        new SelectiveJobDirectories({ userData, sdkRoot }, durability).allocate(),
      ).toThrow('SELECTIVE_TARGET_ROOT_OVERLAP');
    }
    const linked = path.join(home, 'linked');
    mkdirSync(userData, { recursive: true });
    symlinkSync(userData, linked);
    expect(() =>
      new SelectiveJobDirectories({ userData, sdkRoot: linked }, durability).allocate(),
    ).toThrow('SELECTIVE_TARGET_ROOT_OVERLAP');
  });

  it('work in a linked home until the link is redirected', () => {
    const directory = temporaryDirectory();
    const home = path.join(directory, 'home');
    mkdirSync(path.join(directory, 'disk/config'), { recursive: true });
    symlinkSync('disk', home);
    symlinkSync(path.join(directory, 'disk/config'), path.join(home, '.config'));
    const { source, jobs } = jobsIn(home);
    const { jobId } = jobs.allocate();
    writeIdentityIsolationFlag(source.userData, jobId, durability, always);
    expect(resolveIdentityIsolationStartup(source).active?.jobId).toBe(jobId);

    const record = path.join(source.userData, 'identity-transition/v2/source-sdk-root.json');
    const binding = JSON.parse(readFileSync(record, 'utf8')) as object;
    writeFileSync(record, JSON.stringify({ ...binding, inode: '0' }));
    expect(jobs.assertExists(jobId)).toBeDefined();
    writeFileSync(record, JSON.stringify({ ...binding, physical: '/elsewhere' }));
    expect(() => jobs.allocate()).toThrow('CLAIM_SOURCE_ROOT_CHANGED');
  });
});

describe('the isolation flag', () => {
  it('chooses the environment of the next launch', () => {
    const source = sourceIn(temporaryDirectory());
    bindSourceRoots(source);
    expect(resolveIdentityIsolationStartup(source)).toEqual({ source, active: null });
    const { jobId, roots } = new SelectiveJobDirectories(source, durability).allocate();
    writeIdentityIsolationFlag(source.userData, jobId, durability, always);
    expect(resolveIdentityIsolationStartup(source)).toEqual({ source, active: { jobId, roots } });
    rmSync(roots.sdkRoot, { recursive: true });
    expect(resolveIdentityIsolationStartup(source)).toEqual({
      source,
      active: null,
      unavailablePath: roots.sdkRoot,
    });
    writeIdentityIsolationFlag(source.userData, '0', durability, always);
    expect(resolveIdentityIsolationStartup(source)).toEqual({ source, active: null });
  });

  it('is valid only in its exact form', () => {
    const { userData } = sourceIn(temporaryDirectory());
    const flag = path.join(userData, 'identity-isolation.flag');
    for (const value of ['01', '-1', '', '7\n']) {
      expect(() => writeIdentityIsolationFlag(userData, value, durability, always)).toThrow(
        'IDENTITY_ISOLATION_FLAG_INVALID',
      );
    }
    expect(existsSync(userData)).toBe(false);
    mkdirSync(userData, { recursive: true });
    writeFileSync(flag, '7\n');
    expect(readIdentityIsolationFlag(userData)).toBeNull();
    const source = { userData, sdkRoot: '/s' };
    expect(resolveIdentityIsolationStartup(source).unavailablePath).toBe(flag);
    writeIdentityIsolationFlag(userData, '7', durability, always);
    expect(readFileSync(flag, 'utf8')).toBe('7');
    expect(readdirSync(userData)).toEqual(['identity-isolation.flag']);
  });
});

it('detects a device with the legacy identity layout', () => {
  const userData = temporaryDirectory();
  const claimDirectory = path.join(userData, 'identity-claim/v1');
  const isLegacy = (kind: string, database: string) => {
    const selection = { version: 1, kind, database: path.join(userData, database) };
    writeFileSync(path.join(claimDirectory, 'source-selection.json'), JSON.stringify(selection));
    return hasLegacyFreshIdentitySource(userData);
  };
  expect(hasLegacyFreshIdentitySource(userData)).toBe(false);
  mkdirSync(claimDirectory, { recursive: true });
  const empty = 'identity-claim/v1/empty-source.sqlite';
  expect(isLegacy('empty', empty)).toBe(false);
  writeFileSync(path.join(claimDirectory, 'bootstrap.json'), '{}');
  expect(isLegacy('empty', empty)).toBe(true);
  expect(isLegacy('legacy', 'data/agents.db')).toBe(false);
  expect(() => isLegacy('empty', 'data/agents.db')).toThrow('CLAIM_SOURCE_SELECTION_CHANGED');
});
