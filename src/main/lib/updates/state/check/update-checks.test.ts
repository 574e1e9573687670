import { generateKeyPairSync, sign } from 'node:crypto';
import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { startTestBackend } from '#services/local-backend/test-backend.ts';
import { silentLogger } from '#shared/logger.ts';
import { AppProfileFacade } from '#shared/profile/app-profile.ts';
import { featureOrigins } from '#shared/profile/origins.ts';
import { profileDefinition } from '#shared/profile/profile-definition.ts';
import type { ProfileDefinition } from '#shared/profile/profile-types.ts';
import { releaseDirectory } from '#shared/updates/release.ts';
import { NO_UPDATE_SOURCE, RELEASE_NOTES_PATH } from '#shared/updates/update-query.ts';
import { chooseIdentity, createTestAuthManager } from '#test/account.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { pickDownloadResources } from './update-decision.ts';
import { computePeakDelaySecs, UpdateChecks } from './update-checks.ts';
import { requestWithAuthRecovery, type UpdateAuthManager } from './update-request.ts';

const releaseLine = 'zevudazevud-public';
const notes = { en: 'Faster searches', zh: '搜索更快' };
const sha512 = 'a'.repeat(128);
const release = {
  version: '1.5.0',
  releaseLine,
  platform: 'linux',
  arch: 'x64',
  publishedAt: '2026-01-02T03:04:05Z',
  notes,
  silenceDays: 3,
  packages: [
    { kind: 'full', file: 'full.pack', size: 1000, sha512 },
    { kind: 'delta', file: '1.4.2.delta', size: 10, sha512, fromVersion: '1.4.2' },
    { kind: 'installer', file: 'full.deb', size: 900, sha512 },
  ],
};

/** Creates the checks of a signed-in copy of version 1.4.2, and the source from which its back end reads releases. */
async function startChecks({
  source = temporaryDirectory(),
  packaging = {},
}: { source?: string; packaging?: ProfileDefinition['static']['packaging'] } = {}) {
  const keys = generateKeyPairSync('ed25519');
  const backend = await startTestBackend({
    environment: { NUVIKWORK_UPDATE_SOURCE: source },
    updatePublicKey: keys.publicKey.export({ type: 'spki', format: 'pem' }).toString(),
  });
  onTestFinished(() => backend.close());
  const manager = createTestAuthManager({ backend, browser: chooseIdentity(backend) });
  const profile = new AppProfileFacade();
  const { static: shipped } = profileDefinition;
  profile.bootstrap({
    ...profileDefinition,
    static: { ...shipped, packaging: { ...shipped.packaging, ...packaging } },
  });
  const sent: { url: string; body: Record<string, unknown> }[] = [];
  const answers: object[] = [];
  const checks = new UpdateChecks({
    profile,
    getAuthManager: () => manager,
    installation: {
      getInstallType: async () => 'user',
      readDistributionChannels: () => ({ build: 'a', effective: 'a', cfgUnavailable: false }),
    },
    facts: {
      getWindowsHardwareInfo: async () => ({}),
      getWindowsComputerDistributorProfileId: async () => undefined,
      readLinuxDistroId: async () => 'debian',
    },
    getCurrentVersion: () => '1.4.2',
    getDeviceId: () => 'device',
    fetch: async (input, init) => {
      const body = JSON.parse(init?.body as string) as Record<string, unknown>;
      sent.push({ url: (input as URL).href, body });
      const answer = answers.shift();
      return answer ? Response.json(answer) : backend.fetch(input, init);
    },
    log: silentLogger,
    platform: 'linux',
    arch: 'x64',
  });
  const directory = path.join(source, releaseDirectory(releaseLine, 'linux', 'x64'));
  const publish = (change: object = {}, { privateKey } = keys) => {
    mkdirSync(directory, { recursive: true });
    const payload = JSON.stringify({ ...release, ...change });
    const signature = sign(null, Buffer.from(payload), privateKey).toString('base64');
    const document = JSON.stringify({ payload, signature });
    writeFileSync(path.join(directory, 'release.json'), document);
  };
  const signIn = async () => {
    await manager.startBrowserLogin();
    await manager.waitForLogin();
  };
  return { backend, checks, publish, signIn, sent, answers, directory };
}

test('offers the newest release of the source, and refuses one that others have signed', async () => {
  const { backend, checks, publish, signIn, directory } = await startChecks();
  expect(await checks.check()).toMatchObject({ code: 'identity_scope_unavailable' });
  await signIn();
  expect(await checks.check()).toMatchObject({ code: 'service_unavailable' });

  publish();
  backend.accounts.expireTokens();
  const offer = await checks.check();
  expect(offer).toMatchObject({
    kind: 'decision',
    decision: { action: 'upgrade', forceUpgrade: false, upgradeInfo: { version: '1.5.0' } },
    plan: { silenceDays: 3, planRevision: '1.5.0', releaseLine },
  });
  const resources = offer.kind === 'decision' && offer.decision.upgradeInfo?.resources;
  const url = `file://${directory}`;
  expect(pickDownloadResources(resources, '1.4.2')).toMatchObject({
    full: { url: `${url}/full.pack`, size: 1000, sha512 },
    delta: { url: `${url}/1.4.2.delta`, size: 10 },
  });
  expect(pickDownloadResources(resources, '1.4.1')).not.toHaveProperty('delta');
  expect(resources).toContainEqual(
    expect.objectContaining({ resourceType: 'reinstall', url: `${url}/full.deb` }),
  );

  for (const [change, expected] of [
    [{ version: '1.4.2' }, 'idle'],
    [{ version: '1.4.1' }, 'idle'],
    [{ version: '1.4.1', isRollback: true }, 'rollback'],
  ] as const) {
    publish(change);
    expect(await checks.check()).toMatchObject({ decision: { action: expected } });
  }
  // This withdraws a newer version that is only downloaded.
  publish({ version: '1.4.2', isRollback: true });
  expect(await checks.check()).toMatchObject({
    decision: { action: 'idle', upgradeInfo: { version: '1.4.2', rollbackAction: 'install' } },
  });
  publish({ arch: 'arm64' });
  expect(await checks.check()).toMatchObject({
    kind: 'rejected',
    code: 'package_integrity_failed',
  });
  publish({}, generateKeyPairSync('ed25519'));
  expect(await checks.check()).toMatchObject({
    kind: 'rejected',
    code: 'package_signature_failed',
  });
}, 30_000);

test('says that no source is set, and sends the notes of the newest release', async () => {
  const without = await startChecks({ source: '' });
  await without.signIn();
  expect(await without.checks.check()).toMatchObject({ code: NO_UPDATE_SOURCE });

  const { backend, publish } = await startChecks();
  publish();
  const read = async (version: string) => {
    const query = new URLSearchParams({ version, releaseLine, platform: 'linux', arch: 'x64' });
    const headers = { authorization: `Bearer ${backend.signIn().accessToken}` };
    const url = `${featureOrigins.upgrade}${RELEASE_NOTES_PATH}?${query}`;
    return (await backend.fetch(url, { headers })).json();
  };
  const config = { en: { pages: [notes.en] }, zh: { pages: [notes.zh] } };
  expect(await read('1.5.0')).toEqual({ version: '1.5.0', config });
  expect(await read('1.4.2')).toEqual({ error: 'not_found' });
}, 30_000);

test("asks the organisation's own service, and checks its answer", async () => {
  const packagedUpdateOrigin = 'https://updates.example';
  const packaging = {
    updateDecisionSourceId: 'premiumBiz',
    updateEndpointPolicy: 'packaged',
    packagedUpdateOrigin,
  };
  const { checks, signIn, sent, answers } = await startChecks({ packaging });
  await signIn();
  const full_package = {
    download_url: ' https://updates.example/full ',
    checksum_sha512: sha512,
    size_bytes: 5,
  };
  const update = { version: '1.5.0', release_line: releaseLine, full_package };
  answers.push({ action: 'upgrade', update: { ...update, min_supported_version: '1.5.0' } });
  expect(await checks.check('plan-1')).toMatchObject({
    decision: { action: 'upgrade', forceUpgrade: true, upgradeInfo: { version: '1.5.0' } },
  });
  expect(sent[0]).toMatchObject({
    url: `${packagedUpdateOrigin}/v1/desktop/updates/check`,
    body: { current_version: '1.4.2', applied_plan_revision: 'plan-1', release_line: releaseLine },
  });
  for (const [answer, code] of [
    [{ action: 'upgrade', update: { ...update, release_line: '  ' } }, 'release_line_missing'],
    [{ action: 'idle', update: { release_line: 'other' } }, 'release_line_mismatch'],
    [{ action: 'idle', next_check_interval_seconds: 0.5 }, 'invalid_check_interval'],
    [{ action: 'upgrade', update: { ...update, silence_days: -1 } }, 'invalid_silence_days'],
    [{ action: 'upgrade', update: { ...update, plan_revision: '' } }, 'invalid_plan_revision'],
  ] as const) {
    answers.push(answer);
    expect(await checks.check()).toMatchObject({ kind: 'rejected', code });
  }
  answers.push({ action: 'limit', update });
  expect(await checks.check()).toMatchObject({ decision: { action: 'limit' } });
}, 30_000);

test.each([
  ['a token that recovers', ['new'], [401, 200], { kind: 'answer' }],
  ['a new token that is rejected, too', ['new'], [401, 401], { message: 'HTTP 401' }],
  ['no new token', [null], [401], { message: 'authentication_failed' }],
  ['an identity that changes meanwhile', ['switch'], [401], { message: 'identity_scope_changed' }],
])('a rejected check is repeated once: %s', async (_case, tokens, statuses, expected) => {
  let accountId = 'alex';
  const snapshot = () => ({
    accountId,
    orgId: null,
    authContextGeneration: 1,
    profileGeneration: 1,
  });
  const authManager = {
    getAuthRuntimeLaunchContextSnapshot: snapshot,
    matchesAuthRuntimeIdentity: () => true,
    ensureFreshAccessToken: async () => 'old',
    async recoverAccessTokenFromUnauthorized() {
      const token = tokens[0] ?? null;
      if (token === 'switch') accountId = 'robin';
      return token;
    },
  } as unknown as UpdateAuthManager;
  const binding = { auth: snapshot() as never, profileGeneration: 1, apiOrigin: undefined };
  const remaining = [...statuses];
  const send = async () => ({ status: remaining.shift() ?? 0, data: {} });
  expect(await requestWithAuthRecovery({ send }, authManager, binding)).toMatchObject(expected);
  expect(remaining).toEqual([]);
});

test('automatic checks spread over the peak hours', () => {
  const policy = { peakDelayStartHour: 13, peakDelayEndHour: 15, peakDelayStepSecs: 600 };
  const delayAt = (hour: number, minute: number, draw: (slots: number) => number) =>
    computePeakDelaySecs(policy, new Date(2026, 0, 1, hour, minute), draw);
  expect(delayAt(13, 0, (slots) => slots)).toBe(6600);
  expect(delayAt(13, 0, () => 2)).toBe(1200);
  expect(delayAt(14, 50, (slots) => slots)).toBe(0);
  expect(delayAt(15, 0, () => 1)).toBe(0);
  expect(computePeakDelaySecs({}, new Date(), () => 1)).toBe(0);
});
