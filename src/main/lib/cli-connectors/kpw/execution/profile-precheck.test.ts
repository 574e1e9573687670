import { expect, it } from 'vitest';
import { delay } from '#shared/async/abort.ts';
import { profileFailureProgress } from './call-outcome.ts';
import { resolveKpwManagedGlobalFlagControl } from './global-flags.ts';
import { KpwProfilePrecheckError, safeKpwProfileFailure } from './profile-error.ts';
import { KpwProfileIdentityCache } from './profile-identity-cache.ts';
import {
  resolveKpwManagedProfileConfigDirectory,
  resolveProfileSelection,
  verifyKpwManagedProfileTargets,
} from './profile-precheck.ts';
import { parseKpwManagedProfile } from './profile-selection.ts';

it.each<[string, string | undefined, string[], number[], boolean]>([
  ['doc --profile Acme, Ann list', 'Acme,Ann', [], [1, 2, 3], false],
  ['--profile Acme, --help list', 'Acme,', [], [0, 1], true],
  ['--profile a --profile=b x', 'b', [], [0, 1, 2], false],
  ['--profile= x', undefined, [], [0], false],
  ['doc -- --profile a', undefined, [], [], false],
  ['-f --profile x --help false', undefined, [], [], false],
  ['-vh x --help=false', undefined, [], [], false],
])('finds the profile in %j', (line, selector, _rest, indexes, preview) => {
  expect(parseKpwManagedProfile(line.split(' '))).toEqual({
    ...(selector && { selector }),
    profileArgumentIndexes: indexes,
    preview,
  });
});

it('refuses a profile flag without a name', () => {
  expect(() => parseKpwManagedProfile(['doc', '--profile'])).toThrow(
    'KPW_PROFILE_ARGUMENT_UNRESOLVED',
  );
});

it.each<[string, string | undefined, object | undefined]>([
  ['-vh', undefined, { takesValue: false, preview: { name: '--help', enabled: true } }],
  ['-vh=no', undefined, { takesValue: false, preview: { name: '--help', enabled: false } }],
  ['-hf', 'json', { takesValue: true, preview: { name: '--help', enabled: true } }],
  ['-vfx', 'json', { takesValue: false }],
  ['-vx', undefined, undefined],
  ['--debug', 'true', { takesValue: true }],
  ['--debug', 'doc', { takesValue: false }],
  ['doc', undefined, undefined],
])('reads the flag %j before %j', (word, next, control) => {
  expect(resolveKpwManagedGlobalFlagControl(word, next)).toEqual(control);
});

const metadata = {
  profiles: [
    { name: 'Work', corpId: 'acme' },
    { name: 'Ann', corpId: 'acme', userId: 'ann', userName: 'Ann Lee' },
    { name: 'Side', corpId: 'globex', userId: 'ann2' },
    { name: 'Side', corpId: 'initech', userId: 'ann3' },
  ],
  orgCurrentProfiles: { acme: 'acme/ann' },
};

it.each([
  ['acme', 'Ann'],
  ['corp:acme', 'Work'],
  ['acme/Ann Lee', 'Ann'],
  ['globex', 'Side'],
  [' Work ', 'Work'],
])('resolves the profile %j', (selector, name) => {
  expect(resolveProfileSelection(metadata, selector).name).toBe(name);
});

it.each([
  ['nobody', 'profile_not_found'],
  ['acme/bob', 'profile_not_found'],
  ['Side', 'profile_ambiguous'],
])('does not resolve %j', (selector, reason) => {
  expect(() => resolveProfileSelection(metadata, selector)).toThrow(
    expect.objectContaining({ code: 'KPW_PROFILE_TARGET_UNRESOLVED', reason }),
  );
});

it('admits only the identity of the organisation’s credential', () => {
  const organizations = [
    { corpId: 'acme', userIds: ['ann'] },
    { corpId: 'globex', userIds: ['a', 'b'] },
    { corpId: 'initech', userIds: ['a'], issue: 'member_left' },
  ];
  const verify = (corpId: string, userId?: string) => () =>
    verifyKpwManagedProfileTargets([{ corpId, userId }], { organizations }, 'x');
  expect(verify('acme', 'ann')).not.toThrow();
  expect(verify('acme')).not.toThrow();
  expect(verify('acme', 'bob')).toThrow('KPW_PROFILE_IDENTITY_MISMATCH');
  for (const [corpId, reason] of [
    ['globex', 'managed_identity_missing'],
    ['other', 'managed_identity_missing'],
    ['initech', 'member_left'],
  ] as const) {
    expect(verify(corpId, 'a')).toThrow(
      expect.objectContaining({ code: 'KPW_PROFILE_IDENTITY_UNVERIFIED', reason }),
    );
  }
});

it('asks again if the caller whose question others share is cancelled', async () => {
  const facts = { organizations: [] };
  const cache = new KpwProfileIdentityCache(new AbortController().signal);
  const cancellation = new AbortController();
  const first = cache.get(() => delay(60_000, cancellation.signal).then(() => facts));
  const second = cache.get(async () => facts);
  cancellation.abort(new Error('Cancelled'));
  await expect(first).rejects.toThrow('Cancelled');
  expect(await second).toBe(facts);
});

it('finds the tool’s configuration as the tool does', () => {
  const resolve = resolveKpwManagedProfileConfigDirectory;
  expect(resolve({ KPW_CONFIG_DIR: 'a', HOME: '/home/ann' }, '/work')).toBe('/work/a');
  expect(resolve({ HOME: '/home/ann' }, '/work')).toBe('/home/ann/.kpw');
  expect(resolve({ UserProfile: '/ann' }, '/work', 'win32')).toBe('/ann/.kpw');
  expect(() => resolve({}, '/work')).toThrow('KPW_PROFILE_TARGET_UNRESOLVED');
});

it('reports only what is known and redacted', () => {
  const code = 'KPW_PROFILE_IDENTITY_MISMATCH';
  const error = new KpwProfilePrecheckError(code, 'Token abc', { requestedProfile: 'abc' });
  const redact = (text: string): string => text.replaceAll('abc', '*');
  expect(safeKpwProfileFailure(error, redact, true)).toEqual({
    code,
    reason: 'profile_precheck_failed',
    requestedProfile: '*',
    retryable: false,
    businessStarted: true,
    blockedAttempt: 'pat_retry',
  });
  expect(JSON.stringify(safeKpwProfileFailure(new Error('abc'), redact))).not.toContain('abc');
});

it('says which commands of a line have run', () => {
  const results = [{ commandIndex: 1, outcome: { result: 'success' } as const }];
  expect(profileFailureProgress(results, 3, 4, {})).toEqual({
    commandIndex: 3,
    batchProgress: {
      results: [{ commandIndex: 1, status: 'returned' }],
      not_started: [3],
      skipped: [2, 4],
    },
  });
});
