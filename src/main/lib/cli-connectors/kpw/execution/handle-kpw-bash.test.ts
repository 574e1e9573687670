import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { beforeEach, expect, it, onTestFinished } from 'vitest';
import { identitySafeStorage } from '#main/auth/credential/identity-safe-storage.ts';
import { installLocalIdentitySource } from '#main/auth/identity/scope.ts';
import { parseJson } from '#shared/json.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import type { CliInvocation } from '../../road/transports.ts';
import { captureKpwLocalOperation } from '../site/local-operation.ts';
import type { KpwCallOutcome } from './call-outcome.ts';
import { handleKpwBash } from './handle-kpw-bash.ts';
import { activateKpwManualAuth, clearKpwAuth } from './managed-auth.ts';
import type { GrantType, PatRequest } from './personal-grants.ts';
import { signInKpwUser, standInKpw, useOrganizationAccount } from '../test/kpw-identity.ts';

const outcomes: KpwCallOutcome[] = [];
const requests: PatRequest[] = [];
let notices = 0;
let attempts = 0;
let onAttempt: (() => void) | undefined;

beforeEach(() => {
  outcomes.length = 0;
  requests.length = 0;
  notices = 0;
  attempts = 0;
  onAttempt = undefined;
  signInKpwUser();
});

/** Runs what an agent types. */
async function type(
  given: string | string[],
  { input, grant }: { input?: string; grant?: GrantType } = {},
) {
  const invocation = {
    command: 'kpw',
    ...(typeof given === 'string' ? { args: [], line: given } : { args: given }),
    input: input === undefined ? undefined : Buffer.from(input),
    cwd: temporaryDirectory(),
    env: { PATH: process.env.PATH, KPW_PROFILE: 'of another' },
    signal: new AbortController().signal,
    call: { subChatId: 'conversation', visibility: { executionEnv: 'local' } },
  };
  const run = await handleKpwBash(invocation as unknown as CliInvocation, {
    program: standInKpw,
    askForGrant: async (request) => {
      requests.push(request);
      return grant;
    },
    startTracking: () => ({
      executionStarted() {
        attempts += 1;
        onAttempt?.();
      },
      finish: (outcome) => outcomes.push(outcome),
    }),
    showNotAuthenticated: () => (notices += 1),
  });
  const [stdout, stderr] = [run.stdout.toString(), run.stderr.toString()];
  return { ...run, stdout, stderr, answer: parseJson(stdout) };
}

function writeOwnData(name: string, content: string | Uint8Array): void {
  const directory = captureKpwLocalOperation().env.KPW_CONFIG_DIR!;
  mkdirSync(directory, { recursive: true });
  writeFileSync(path.join(directory, name), content);
}

it('runs with the user’s own account, and says when it is not signed in', async () => {
  expect(await type(['doc', 'list'])).toMatchObject({ exitCode: 3 });
  expect([notices, outcomes]).toEqual([
    1,
    [
      {
        result: 'failure',
        exit_code: 3,
        error_source: 'kpw',
        kpw_outcome: 'failure',
        error_type: 'auth',
      },
    ],
  ]);
  writeOwnData('account', '');
  const args = ['doc', 'create', '-', '--title', 'a b $(id)\n你好', '--token', 'mine'];
  const { answer } = await type(args, { input: 'content' });
  expect(answer).toMatchObject({ args, input: 'content' });
  expect(answer).not.toMatchObject({
    variables: expect.arrayContaining(['KPW_PROFILE']) as unknown,
  });
  await expect(type(Array(256).fill('x'), { input: '' })).rejects.toThrow('KPW_STDIN_INVALID');
});

it('uses the organisation’s token, gets another when it is refused, and never shows it', async () => {
  useOrganizationAccount('stale', 'fresh-secret');
  const { exitCode, answer, stderr } = await type(['doc', 'list']);
  expect(exitCode).toBe(0);
  expect(answer).toMatchObject({ token: '[REDACTED]' });
  expect(stderr).toBe('used [REDACTED], --token [REDACTED]\n');
  expect([notices, attempts, outcomes]).toEqual([0, 2, [{ result: 'success', exit_code: 0 }]]);
  clearKpwAuth('signed-out');
  await expect(type(['doc', 'list'])).rejects.toThrow('account has changed');
});

it('asks for a missing permission, and repeats the command with it', async () => {
  writeOwnData('account', '');
  expect(await type(['doc', 'delete', 'x'])).toMatchObject({ exitCode: 4 });
  const { answer } = await type(['doc', 'delete', 'x'], { grant: 'once' });
  expect(answer).toEqual({ deleted: 'x', grant: 'once' });
  expect(requests[0]).toMatchObject({
    scope: 'doc:delete',
    riskTier: 'high',
    authRequestId: 'r1',
    displayName: 'Delete documents',
    grantOptions: ['permanent', 'once'],
  });
});

it('returns what a command has done while the authorisation was being renewed', async () => {
  writeOwnData('account', '');
  const scope = captureKpwLocalOperation().scope!;
  let isPaused = false;
  onAttempt = () => (isPaused = true);
  const source = {
    get activeScope() {
      return isPaused ? undefined : scope;
    },
    get pausedScope() {
      return isPaused ? scope : undefined;
    },
    requireScope: () => scope,
    waitForScope: async () => void (isPaused = false),
  };
  onTestFinished(installLocalIdentitySource(source));
  const { answer } = await type(['doc', 'create']);
  expect(answer).toMatchObject({ args: ['doc', 'create'] });
});

it('starts no command for a profile of somebody else', async () => {
  useOrganizationAccount('stale', 'secret');
  const profiles = [
    { name: 'Own', corpId: 'acme', userId: 'ann' },
    { name: 'Other', corpId: 'acme', userId: 'bob' },
  ];
  writeOwnData('profiles.json', JSON.stringify({ version: 2, profiles }));
  const own = await type(['--profile', 'Own', 'doc', 'list']);
  expect(own.answer).toMatchObject({ args: ['doc', 'list'] });
  const line = 'kpw doc list && kpw doc list --profile Other; kpw doc list';
  const { exitCode, stderr } = await type(line);
  expect(exitCode).toBe(1);
  const [, diagnostics = ''] = stderr.split('[error] KPW profile precheck failed.\n');
  expect(parseJson(diagnostics)).toMatchObject({
    code: 'KPW_PROFILE_IDENTITY_MISMATCH',
    requestedProfile: 'Other',
    actualManagedIdentity: { corpId: 'acme', userId: 'ann' },
    commandIndex: 2,
    batchProgress: {
      results: [{ commandIndex: 1, status: 'returned' }],
      not_started: [2],
      skipped: [3],
    },
  });
  expect(outcomes.at(-1)).toMatchObject({
    host_error_code: 'profile_precheck_failed',
    failure_stage: 'precheck',
  });
});

it('runs several commands of a line as a shell would, and nothing else', async () => {
  writeOwnData('account', '');
  const { stdout } = await type('kpw a || kpw b; kpw doc delete x && kpw c; kpw d 2>&1 | head');
  const answers = stdout.trim().split('\n');
  expect(answers.map((text) => parseJson(text))).toMatchObject([{ args: ['a'] }, { args: ['d'] }]);
  await expect(type('kpw a; cat b')).rejects.toThrow('not this one: cat b');
});

it('signs the tool in for each single run on an international site', async () => {
  const origin = 'https://tamblo-global.test';
  const sources = { kpwLoginOrigin: origin, kpwMcpOrigin: origin, kpwTerminalOrigin: origin };
  AppProfile.applyRemoteOverride({ connectors: { policy: { kpwSite: 'sg' }, sources } });
  onTestFinished(() => AppProfile.resetRuntimeOverride());
  // The account belongs to the site on which it was activated.
  await expect(type(['doc', 'list'])).rejects.toThrow('account has changed');
  const { identityKey } = captureKpwLocalOperation().scope!;
  activateKpwManualAuth(identityKey, 'identity-activated');
  await expect(type(['doc', 'list'])).rejects.toThrow('sign in first');
  const account = {
    version: 1,
    site: 'sg',
    mcpOrigin: origin,
    owner: identityKey,
    clientId: 'client',
    accessToken: 'own-secret',
    refreshToken: 'r',
    expiresAt: Date.now() + 3_600_000,
  };
  writeOwnData('host-account', identitySafeStorage.encryptString(JSON.stringify(account)));
  expect(await type(['doc', 'list'])).toMatchObject({ answer: { token: '[REDACTED]' } });
  useOrganizationAccount('secret');
  const { answer } = await type(['doc', 'list']);
  expect(answer).toMatchObject({ args: ['doc', 'list'], token: '[REDACTED]' });
  await expect(type(['auth', 'logout'])).rejects.toThrow('manages the account');
});
