import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { beforeAll, expect, it, onTestFinished, test } from 'vitest';
import { NuvikWorkApiSession } from '#main/auth/api/api-session.ts';
import { codeAndDataEnvelope, createServiceClient } from '#main/auth/api/service-client.ts';
import { addGateFeature, getGateRegistry } from '#main/lib/config/gates/gate-registry.ts';
import { writeStoredSetting } from '#main/lib/data/settings/settings.ts';
import { keepGatesOnAccount } from '#main/lib/remote-config/follow-account.ts';
import { ConfigService } from '#main/lib/remote-config/service/config-service.ts';
import { createValueCache } from '#main/lib/remote-config/service/value-cache.ts';
import { creditsCardPaths } from '#shared/promotion/credits-card.ts';
import { promotionPaths } from '#shared/promotion/service-api.ts';
import { silentLogger } from '#shared/logger.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { serviceOrigins } from '#shared/profile/origins.ts';
import { profileDefinition } from '#shared/profile/profile-definition.ts';
import { signInTestAccount } from '#test/account.ts';
import { openTestDatabase } from '#test/database.ts';
import { eventually } from '#test/eventually.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import type { DemoSessionReceipt, DemoTasks } from '#main/lib/demo-tasks/types.ts';
import { DesktopPromotionPolicy } from './admission.ts';
import { CreditsCardService, creditsGrowthCard } from './credits-growth-card.ts';
import { DesktopPromotion } from './desktop-promotion.ts';
import { readDesktopPromotionIntegrationConfig } from './promotion-context.ts';
import {
  DesktopPromotionRepository,
  DesktopPromotionStartupScreenWorkflow,
} from './promotion-repository.ts';

beforeAll(() => AppProfile.bootstrap(profileDefinition));

const campaignId = 'spring';
const marketing = {
  promotion: {
    campaign: { enabled: true, campaignId, startupScreenId: 'welcome' },
    roles: [
      { id: 'office', title: 'Office', caseIds: ['report', 'missing'] },
      { id: 'other', title: 'Other', caseIds: ['report'] },
    ],
    cases: [
      { id: 'report', title: 'A report', prompt: 'Write it', package: 'report.zip' },
      { id: 'missing', title: 'A plan', prompt: 'Plan it', package: 'missing.zip' },
    ],
    benefits: {
      credits: { type: 'credits', credits: 100 },
      membership: { type: 'membership', plan: 'standard', months: 1 },
    },
  },
  creditsCard: {
    card: {
      id: 'card',
      campaignId,
      checkinEnabled: true,
      inviteUrlTemplate: 'https://example.com/join?code={code}',
    },
    checkInCredits: 5,
  },
};

/** Signs in to a back end with this `marketing.json`, and connects a promotion to it. */
async function start({ identity = 'local', file }: { identity?: string; file?: object } = {}) {
  openTestDatabase();
  const folder = temporaryDirectory();
  if (file) {
    mkdirSync(path.join(folder, 'marketing'));
    writeFileSync(path.join(folder, 'marketing', 'report.zip'), 'a package');
    writeFileSync(path.join(folder, 'marketing.json'), JSON.stringify(file));
  }
  const account = await signInTestAccount(identity, { folder });
  const { backend, manager, api } = account;
  const policy = new DesktopPromotionPolicy({
    profile: AppProfile,
    getEnvironment: () => 'production',
    variables: {},
  });
  onTestFinished(addGateFeature(policy.registerDesktopPromotionFeature));
  creditsGrowthCard.register();
  const service = new ConfigService({
    accounts: manager,
    registry: getGateRegistry(),
    resolveParams: () => ({ baseUrl: serviceOrigins.config }),
    resolveConfigServiceClientVersion: () => '1.0.0',
    fetch: (input, init) => backend.fetch(input, init),
    cache: createValueCache(silentLogger),
    log: silentLogger,
  });
  onTestFinished(() => service.stopConfigService('test'));
  expect(policy.resolveDesktopPromotionAdmission().admission.state).toBe('pending');
  onTestFinished(keepGatesOnAccount(manager, service, () => () => {}));
  await eventually(() => policy.resolveDesktopPromotionAdmission().admission.state).not.toBe(
    'pending',
  );

  const client = createServiceClient({
    baseUrl: serviceOrigins.api,
    envelope: codeAndDataEnvelope,
    errorCodes: { default: 'PROMOTION_REQUEST_FAILED', 404: 'PROMOTION_INACTIVE' },
    createSession: (config) =>
      new NuvikWorkApiSession({
        config,
        fetchImpl: backend.fetch,
        resolveAuthManager: () => manager,
      }),
  });
  const demo = createDemoTasks((session) =>
    api.request({
      method: 'POST',
      path: promotionPaths.probe(campaignId),
      json: { session_id: session, status: 'completed', started_at: 1, ended_at: 2 },
    }),
  );
  const promotion = new DesktopPromotion({
    policy,
    accounts: () => manager,
    client,
    readBinding: async () => ({
      isAuthenticated: backend.accountSettings.get('local').hasCloudAccount,
    }),
    getService: () => ({ environment: 'production', origin: serviceOrigins.api }),
    variables: {},
    getDemoTasksLoader: () => async () => demo.tasks,
  });
  const begin = () =>
    promotion.resolveDesktopPromotionStartupScreen(undefined, Date.now() + 30_000);
  return { ...account, client, demo, policy, promotion, service, begin };
}

const execution = {
  turnId: 'one',
  ownerKey: '',
  sessionId: 'one',
  sessionName: '',
  promptPreview: '',
  sessionCreatedAt: 1,
  startedAt: 1,
};

/** Imports every case as one task, and reports its probe at once. */
function createDemoTasks(reportProbe: (session: string) => Promise<unknown>) {
  const receipts = new Map<string, DemoSessionReceipt>();
  const imports: unknown[] = [];
  const prefetched: string[] = [];
  const update = (key: string, change: Partial<DemoSessionReceipt['replay']>) => {
    const receipt = receipts.get(key)!;
    const next = { ...receipt, replay: { ...receipt.replay!, ...change } };
    receipts.set(key, next);
    return next;
  };
  const tasks: DemoTasks = {
    prefetchTaskPackage: async (_key, { url }) => void prefetched.push(url),
    async importTaskPackage(origin, { beforeImport, expectedIntegrity }) {
      beforeImport();
      imports.push({ ...origin, ...expectedIntegrity });
      const keys = { sourceChatKey: 'c', sourceSubChatKey: 's' };
      return { targets: [{ ...keys, chatId: 'chat', subChatId: 'sub' }] };
    },
    readReceipt: (key) => receipts.get(key),
    async importDemoSessions(key, choice, _assertCurrent, targets) {
      receipts.set(key, { choice, targets, replay: { instanceId: 'one', status: 'pending' } });
      return receipts.get(key)!;
    },
    async qualify({ key }) {
      await reportProbe('one');
      const probeExecution = { ...execution, reported: true };
      return update(key, { probeStatus: 'succeeded', probeExecution });
    },
  };
  const complete = () => {
    for (const key of receipts.keys()) update(key, { status: 'completed' });
  };
  return { tasks, imports, prefetched, complete };
}

it('leads a user from the introduction to the reward, once', async () => {
  const { backend, begin, demo, promotion, service } = await start({ file: marketing });
  const first = await begin();
  expect(first).toMatchObject({ state: 'continue', screen: { id: 'welcome' } });
  expect(await begin()).toEqual({ state: 'continue', bundledRollout: false });
  const { token } = first.screen!;
  expect(await promotion.settleStartupScreen('another', 'complete')).toBe(false);
  expect(await promotion.settleStartupScreen(token, 'complete')).toBe(true);
  expect(await promotion.settleStartupScreen(token, 'complete')).toBe(false);

  const offered = await promotion.inspectDesktopPromotion();
  // A case without its package is not offered.
  expect(offered).toMatchObject({
    stage: 'choose',
    roles: [{ id: 'office', cases: [{ id: 'report', title: 'A report' }] }, { id: 'other' }],
  });
  await promotion.prefetchDesktopPromotion('other');
  expect(demo.prefetched).toEqual([]);
  await promotion.prefetchDesktopPromotion('office');
  expect(demo.prefetched).toHaveLength(1);

  await expect(
    promotion.chooseDesktopPromotion({ roleId: 'office', caseId: 'missing' }),
  ).rejects.toMatchObject({ code: 'PROMOTION_CASE_UNAVAILABLE' });
  const choice = { roleId: 'office', caseId: 'report' };
  const choices = [
    promotion.chooseDesktopPromotion(choice),
    promotion.chooseDesktopPromotion(choice),
  ];
  expect((await Promise.all(choices)).map(({ replay }) => replay?.chatId)).toEqual([
    'chat',
    'chat',
  ]);
  expect(demo.imports).toEqual([
    expect.objectContaining({ url: demo.prefetched[0], size: 'a package'.length }),
  ]);
  const packageReply = await backend.fetch(demo.prefetched[0]!);
  expect(await packageReply.text()).toBe('a package');

  // The probe runs in the background.
  await eventually(async () => {
    const { replay } = await promotion.inspectDesktopPromotion();
    return replay?.probeStatus;
  }).toBe('succeeded');
  demo.complete();
  expect(await promotion.claimDesktopPromotion()).toMatchObject({ stage: 'binding' });
  backend.accountSettings.update('local', { hasCloudAccount: true });
  const rewardKind = 'membership';
  expect(await promotion.inspectDesktopPromotion()).toMatchObject({ stage: 'claim', rewardKind });
  const { membership: benefit } = marketing.promotion.benefits;
  const granted = { stage: 'granted', campaignId, benefit };
  expect(await promotion.claimDesktopPromotion()).toEqual(granted);
  expect(await promotion.inspectDesktopPromotion()).toEqual(granted);
  expect(await begin()).toEqual({ state: 'skip', bundledRollout: false });

  backend.configuration.set('operation', 'desktop-promotion', { enabled: false });
  expect(await service.refreshConfigService()).toEqual({ status: 'success' });
  expect(await promotion.inspectDesktopPromotion()).toEqual({ stage: 'disabled' });
});

it('offers a member of an organisation the switch to their personal identity, once', async () => {
  const { promotion, signInAs } = await start({ identity: 'local-harbour', file: marketing });
  expect(await promotion.inspectDesktopPromotion()).toMatchObject({ stage: 'identity' });
  const prepare = () => promotion.prepareDesktopPromotionPersonalIdentity();
  await expect(prepare()).rejects.toThrow('Promotion redirect is unavailable');
  const deadline = Date.now() + 60_000;
  const late = await promotion.prepareDesktopPromotionStartupScreen(undefined, Date.now() - 1);
  expect(late).toEqual({ shouldSwitch: false });
  expect(await promotion.prepareDesktopPromotionStartupScreen(undefined, deadline)).toMatchObject({
    shouldSwitch: true,
    screen: { id: 'welcome' },
  });
  expect(await prepare()).toMatchObject({ userId: 'user-local' });
  await expect(prepare()).rejects.toThrow('Promotion redirect is unavailable');
  await signInAs('local');
  await eventually(async () => (await promotion.inspectDesktopPromotion()).stage).toBe('choose');
});

it('does not reopen an introduction that the user has closed', async () => {
  const { begin, promotion } = await start({ file: marketing });
  const { screen } = await begin();
  const resume = () =>
    promotion.resolveDesktopPromotionStartupScreen(undefined, Date.now() + 30_000, true);
  expect((await resume()).screen).toEqual(screen);
  await promotion.settleStartupScreen(screen!.token, 'dismissed');
  expect((await resume()).screen).toBeUndefined();
});

it('asks again whether a user who was refused can take part', async () => {
  const { backend, promotion } = await start({ file: marketing });
  const path = promotionPaths.eligibility(campaignId);
  backend.faultInjector.arrange([{ path, body: { eligible: false } }]);
  expect(await promotion.inspectDesktopPromotion()).toMatchObject({ stage: 'ineligible' });
  expect(await promotion.inspectDesktopPromotion()).toMatchObject({ stage: 'choose' });
});

it.each([
  ['the benefit of another campaign', [], { campaign_id: 'summer', claim_status: 'granted' }],
  // The first request only reads the status.
  ['a claim without effect', [{}], { campaign_id: campaignId, claim_status: 'unclaimed' }],
])('never takes %s for the reward', async (_name, earlier, body) => {
  const { backend, demo, promotion } = await start({ file: marketing });
  backend.accountSettings.update('local', { hasCloudAccount: true });
  await promotion.chooseDesktopPromotion({ roleId: 'office', caseId: 'report' });
  await promotion.inspectDesktopPromotion();
  demo.complete();
  const path = promotionPaths.benefit(campaignId);
  backend.faultInjector.arrange([...earlier, { body }].map((fault) => ({ path, ...fault })));
  await expect(promotion.claimDesktopPromotion()).rejects.toMatchObject({
    code: 'PROMOTION_REQUEST_FAILED',
  });
  expect(await promotion.claimDesktopPromotion()).toMatchObject({ stage: 'granted' });
});

it('pauses when the policy changes during an import, whatever the import reports', async () => {
  const { backend, demo, promotion, service } = await start({ file: marketing });
  demo.tasks.importTaskPackage = async () => {
    const campaign = { ...marketing.promotion.campaign, admissionMode: 'drain' };
    backend.configuration.set('operation', 'desktop-promotion', campaign);
    await service.refreshConfigService();
    throw new Error('Task package import failed');
  };
  const choice = { roleId: 'office', caseId: 'report' };
  expect(await promotion.chooseDesktopPromotion(choice)).toMatchObject({
    stage: 'paused',
    policyPaused: true,
  });
});

it.each([
  ['the switch of a member', 'identity', 'local-harbour', 'ineligible'],
  ['the reward', 'grant', 'local', 'paused'],
])('does not offer %s while the operator has paused it', async (_name, action, identity, stage) => {
  const campaign = { ...marketing.promotion.campaign, disabledActions: [action] };
  const file = { promotion: { ...marketing.promotion, campaign } };
  const { demo, promotion } = await start({ identity, file });
  await promotion.chooseDesktopPromotion({ roleId: 'office', caseId: 'report' });
  demo.complete();
  expect(await promotion.inspectDesktopPromotion()).toMatchObject({ stage });
});

it('stays silent without a configuration', async () => {
  const { backend, begin, client, policy, promotion } = await start();
  expect(policy.resolveDesktopPromotionAdmission()).toMatchObject({
    admission: { state: 'disabled' },
    policyKey: null,
  });
  expect(creditsGrowthCard.get()).toBeNull();
  expect(await begin()).toEqual({ state: 'skip', bundledRollout: false });
  expect(await promotion.inspectDesktopPromotion()).toEqual({ stage: 'disabled' });
  await promotion.prefetchDesktopPromotion('office');
  const isMarketing = ({ path: asked }: { path: string }) => /marketing|attribution/.test(asked);
  expect(backend.faultInjector.received.filter(isMarketing)).toEqual([]);
  const paths = [promotionPaths.eligibility(campaignId), creditsCardPaths.rewards];
  for (const missing of paths) {
    await expect(client.send({ method: 'GET', path: missing })).rejects.toMatchObject({
      code: 'PROMOTION_INACTIVE',
    });
  }
});

it('counts a daily check-in once and builds the invitation link', async () => {
  const { client, manager, signInAs } = await start({ file: marketing });
  const card = creditsGrowthCard.get();
  const service = new CreditsCardService(client);
  expect(await service.fetchCreditsGrowthCardRuntime(card)).toMatchObject({
    credits: 0,
    invitationRewardsCredits: 0,
    dailyCheckIn: { status: 'AVAILABLE', rewardCredits: 5 },
  });
  await service.claimCreditsGrowthCardDailyCheckIn(card);
  expect(await service.claimCreditsGrowthCardDailyCheckIn(card)).toMatchObject({
    dailyCheckIn: { status: 'CLAIMED', totalRewardCredits: 5, currentStreakDays: 1 },
  });
  const { invitationCode, inviteUrl } = await service.fetchCreditsGrowthCardInviteLink(card);
  expect(inviteUrl).toBe(`https://example.com/join?code=${invitationCode}`);

  const { scope } = manager.getLocalIdentityStatus();
  await signInAs('robin');
  const late = service.claimCreditsGrowthCardDailyCheckIn(card, scope);
  await expect(late).rejects.toThrow('IDENTITY_SCOPE_STALE');
  expect(await service.fetchCreditsGrowthCardRuntime(card)).toMatchObject({
    dailyCheckIn: { status: 'AVAILABLE' },
  });
});

test('a stored record of another user or service is neither read nor replaced', () => {
  openTestDatabase();
  const source = { environment: 'production', origin: 'https://api.test', userId: 'ann' };
  const open = (change = {}) =>
    new DesktopPromotionRepository('internal:desktop-promotion:x', () => {}, {
      source: { ...source, ...change },
    });
  expect(open().read()).toEqual({});
  const screens = new DesktopPromotionStartupScreenWorkflow(open());
  const { token } = screens.begin('welcome')!;
  expect(screens.begin('welcome')).toBeUndefined();
  expect(screens.settle(token, 'dismissed')).toBe(true);
  expect(open().read().startupScreen?.completed).toBeUndefined();
  for (const change of [{ userId: 'bob' }, { origin: 'https://other.test' }]) {
    const message = 'Promotion stored source is not verified';
    expect(() => open(change).read()).toThrow(message);
    expect(() => open(change).save({ grant: { value: { granted: true } } })).toThrow(message);
  }
  writeStoredSetting('internal:desktop-promotion:x', { grant: { value: { granted: true } } });
  expect(() => open().read()).toThrow('Promotion stored source is not verified');
});

test('the campaign is named by the policy, and in the test deployment by a variable', () => {
  const read = (environment: string, name?: string) =>
    readDesktopPromotionIntegrationConfig(
      { NUVIKWORK_DESKTOP_PROMOTION_CAMPAIGN_ID: name },
      {
        policy: new DesktopPromotionPolicy({
          profile: AppProfile,
          getEnvironment: () => environment,
          variables: {},
        }),
        getService: () => ({ environment, origin: '' }),
      },
    );
  expect(read('test', ' summer ')).toEqual({ campaignId: 'summer' });
  const message = 'Desktop promotion requires a valid campaign configuration';
  expect(() => read('production', 'summer')).toThrow(message);
  expect(() => read('test', 'no campaign')).toThrow(message);
});
