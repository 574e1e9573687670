import { describe, expect, it } from 'vitest';
import type { ProfileRuntime } from '#shared/profile/runtime-schema.ts';
import { SECURITY_POLICY_MODE_DOCUMENTS } from '#shared/profile/security-policy.ts';
import { signInTestAccount } from '#test/account.ts';
import { createTestOverrideService } from '../test/override-service.ts';
import type { AppModeRemoteProfile, OverrideIdentity } from './app-mode-ports.ts';
import type { ProfileOverrideDeps } from './profile-override-service.ts';
import { createRendererSafeProjection } from './renderer-projection.ts';
import { captureRendererTrackingGuard } from './tracking-guard.ts';

const member: OverrideIdentity = {
  identityKey: 'ann',
  accountId: 'ann',
  orgId: 'harbour',
  edition: { tier: 'enterpriseStandard', deployment: 'saas' },
};

function start(deps?: Partial<ProfileOverrideDeps>) {
  const created = createTestOverrideService(deps);
  const { overrides, profile } = created;
  overrides.handleLoggedIn(member);
  const snapshot = () => overrides.getCurrentPayload().snapshot;
  const otherMode = snapshot().selectableModeIds.find((id) => id !== profile.defaultModeId) ?? '';
  const switchTo = (targetId: string) =>
    overrides.switchAppMode({ targetId, expectedRevision: snapshot().snapshotRevision });
  const apply = (override: ProfileRuntime) =>
    overrides.applyEnvelope({ version: 4, edition: 'any', override }, 'test');
  return { ...created, snapshot, otherMode, switchTo, apply };
}

/** Connects a server whose answers the test gives by hand. */
function connectServer({ overrides }: ReturnType<typeof start>) {
  const requests: { patch?: unknown; answer: (modeId: string) => void }[] = [];
  const ask = (patch?: unknown) =>
    new Promise<AppModeRemoteProfile>((resolve) => {
      const answer = (effectiveModeId: string) =>
        resolve({ effectiveModeId, context: { tags: {}, preferences: {} } });
      requests.push({ patch, answer });
    });
  overrides.connect({ remote: () => ({ fetch: ask, patch: ask }) });
  return requests;
}

describe('the override', () => {
  it('layers the package, the envelope and the security policy, and keeps them if a new one is invalid', () => {
    const protect = (globalProtection: object): ProfileRuntime => ({
      agent: { policy: { globalProtection } },
    });
    const bundled = protect({
      bulkDeleteThreshold: 1,
      bulkDeleteProtection: false,
      fileDeleteProtection: false,
    });
    const { overrides, profile, apply } = start({ resolveBundledOverride: () => bundled });
    const protection = () => profile.effective?.agent?.policy?.globalProtection;
    const policy = { globalProtection: { bulkDeleteThreshold: 3 } };
    expect(overrides.applyStandardSecurityPolicy('elsewhere', policy)).toBe(false);
    expect(overrides.applyStandardSecurityPolicy('harbour', policy)).toBe(true);
    expect(apply(protect({ bulkDeleteThreshold: 2, fileDeleteProtection: true }))).toBe(true);
    expect(apply(protect({ fileDeleteProtection: 'no' }))).toBe(false);
    expect(protection()).toEqual({
      bulkDeleteThreshold: 3,
      bulkDeleteProtection: false,
      fileDeleteProtection: true,
    });
    expect(overrides.applyStandardSecurityPolicy('harbour', null)).toBe(true);
    expect(protection()?.bulkDeleteThreshold).toBe(2);
  });

  it('lets the standard edition switch automatic review, but not write its rules', () => {
    const { overrides, profile } = start();
    const applyModes = (modes: object) =>
      overrides.applyStandardSecurityPolicy('harbour', { approval: { modes } });
    expect(applyModes({ auto_review: { enabled: true, dslVersion: '1.0', rules: '# own' } })).toBe(
      true,
    );
    expect(applyModes({ auto_review: { enabled: true } })).toBe(false);
    expect(applyModes({ full_access: { enabled: false, rules: '' } })).toBe(false);
    expect(applyModes({ request_approval: { enabled: false } })).toBe(false);
    expect(profile.effective?.agent?.policy?.securityPolicy?.modes?.autoReview).toEqual(
      SECURITY_POLICY_MODE_DOCUMENTS.auto_review,
    );
  });

  it('takes the sidebar text only from the remote configuration service, and keeps it after sign-out', () => {
    const { overrides, apply } = start();
    expect(overrides.getCurrentPayload()).toMatchObject({ version: 0, override: null });
    apply({ sidebar: { text: { skills: 'Envelope' }, order: ['skills'] } });
    overrides.applyMirtSidebarSettings({ text: { tasks: 'Jobs' } });
    expect(overrides.getCurrentPayload().override).toEqual({
      sidebar: { text: { tasks: 'Jobs' }, order: ['skills'] },
    });
    overrides.handleLoggedOut();
    expect(overrides.getCurrentPayload().override).toEqual({
      sidebar: { text: { tasks: 'Jobs' } },
    });
  });

  it('hides hooks, gateways and detection rules from pages', () => {
    expect(
      createRendererSafeProjection({ cloudTasks: {}, agent: { hooks: {}, modelGateway: {} } }),
    ).toEqual({});
    const { apply, published } = start();
    const sensitiveDataDetection = { enabled: true, filter: 'secret', rules: [{ name: 'secret' }] };
    apply({ agent: { policy: { globalProtection: { sensitiveDataDetection } } } });
    expect(published.at(-1)?.override).toEqual({
      agent: { policy: { globalProtection: { sensitiveDataDetection: { enabled: true } } } },
    });
  });
});

describe('the app mode', () => {
  it('is switched, left at sign-out without an announcement, and restored for the same identity', async () => {
    const { overrides, profile, snapshot, otherMode, switchTo } = start();
    expect(
      await overrides.switchAppMode({ targetId: otherMode, expectedRevision: 0 }),
    ).toMatchObject({ reason: 'stale-revision' });
    expect(await switchTo('missing')).toMatchObject({ reason: 'unknown-mode' });
    expect(await switchTo(otherMode)).toMatchObject({ ok: true, appModeId: otherMode });
    expect(snapshot().modeChange).toEqual({
      source: 'user-switch',
      previousModeId: profile.defaultModeId,
    });

    overrides.handleLoggedOut();
    expect(snapshot()).toMatchObject({
      appModeId: profile.defaultModeId,
      modeChange: null,
      identityScope: null,
    });
    overrides.handleLoggedIn({ ...member, identityKey: 'bob' });
    expect(profile.appModeId).toBe(profile.defaultModeId);
    overrides.handleLoggedIn(member);
    expect(profile.appModeId).toBe(otherMode);
  });

  it('stays if the choice cannot be stored or the organisation forbids it', async () => {
    const { overrides, profile, published, otherMode, switchTo } = start({
      writeStoredAppModeId() {
        throw new Error('disk full');
      },
    });
    expect(await switchTo(otherMode)).toMatchObject({ reason: 'persist-failed' });
    overrides.connect({ isModeAllowed: () => false });
    expect(await switchTo(otherMode)).toMatchObject({ reason: 'not-selectable' });
    expect(profile.appModeId).toBe(profile.defaultModeId);
    expect(published).toHaveLength(1);
  });

  it("follows only the server's latest answer for the current identity", async () => {
    const running = start();
    const { overrides, profile, otherMode, snapshot } = running;
    const requests = connectServer(running);
    const calibrations = [overrides.calibrateRemoteMode(), overrides.calibrateRemoteMode()];
    requests[1]?.answer(otherMode);
    requests[0]?.answer(profile.defaultModeId);
    await Promise.all(calibrations);
    expect(profile.appModeId).toBe(otherMode);

    const updating = overrides.updateModePreferences({
      preferences: { mode: 'any', tone: 'brief' },
    });
    overrides.handleLoggedOut();
    requests[2]?.answer(otherMode);
    expect(await updating).toEqual({ ok: true });
    expect(requests[2]?.patch).toEqual({ tone: 'brief' });
    expect(snapshot().modeContext).toBeNull();
  });

  it('is not restored passively while a task runs', async () => {
    const running = start();
    const { overrides, profile, otherMode } = running;
    const requests = connectServer(running);
    const passiveRestore = { checkpoint: undefined, modeId: profile.defaultModeId };
    const calibrating = overrides.calibrateRemoteMode({ passiveRestore });
    overrides.connect({ countAppModeRunningTasks: () => 1 });
    requests[0]?.answer(otherMode);
    await calibrating;
    expect(profile.appModeId).toBe(profile.defaultModeId);
  });

  it("is pinned to the default by an industry edition of the server, whose unchanged catalogue isn't published", async () => {
    const { overrides, profile, otherMode, switchTo, published } = start();
    overrides.connect({
      describeIndustryEditions: (_identity, selection) => ({
        industryEditionSelection: {
          options: [],
          selectedIndustryCode: selection?.code ?? null,
          entryVisible: true,
        },
        availableIndustryEditions: [],
        defaultIndustryCode: null,
      }),
    });
    overrides.publishIndustrySelection(otherMode);
    expect(profile.appModeId).toBe(otherMode);
    overrides.publishIndustrySelection('legal');
    expect(profile.appModeId).toBe(profile.defaultModeId);
    expect(await switchTo(otherMode)).toMatchObject({ reason: 'not-selectable' });
    const count = published.length;
    overrides.publishIndustryEditionCatalog();
    expect(published).toHaveLength(count);
  });
});

it("accepts a page's tracking event only while its identity and snapshot are current", async () => {
  const { manager } = await signInTestAccount();
  const { overrides, snapshot } = start();
  const deps = {
    accounts: manager,
    readSnapshot: snapshot,
    readTrackingUserId: () => 'user-local',
  };
  const identity = { nuvikwork_uid: 'user-local', org_id: '' };
  expect(
    captureRendererTrackingGuard(snapshot(), { ...identity, org_id: 'harbour' }, deps),
  ).toBeUndefined();
  const guard = captureRendererTrackingGuard(snapshot(), identity, deps);
  expect(guard?.()).toBe(true);
  overrides.publishSnapshot();
  expect(guard?.()).toBe(false);
});
