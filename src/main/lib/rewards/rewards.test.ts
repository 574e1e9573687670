import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { beforeAll, describe, expect, it, onTestFinished, test } from 'vitest';
import { NuvikWorkApiSession } from '#main/auth/api/api-session.ts';
import { createServiceClient, type ServiceClientOptions } from '#main/auth/api/service-client.ts';
import { noReadRetry } from '#main/lib/config/product-api/api-config.ts';
import type { ApiRequest } from '#main/lib/config/product-api/send-request.ts';
import {
  type FinalTurnReport,
  finalTurnReports,
} from '#main/lib/device-sync/session-reports/session-reporter.ts';
import { captureLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { Emitter } from '#shared/async/emitter.ts';
import type { ReferralActivation, TaskCompletion } from '#shared/rewards/records.ts';
import { marketingPaths } from '#shared/rewards/service-api.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { featureOrigins, serviceOrigins } from '#shared/profile/origins.ts';
import { profileDefinition } from '#shared/profile/profile-definition.ts';
import { signInTestAccount } from '#test/account.ts';
import { eventually } from '#test/eventually.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { captureMivatroIdentity, trustedMivatroEntry } from './activity-identity.ts';
import { getMivatroToken } from './activity-token.ts';
import { createMarketingClient } from './marketing-client.ts';
import { Referral } from './referral.ts';
import { ReferralLinks } from './referral-links.ts';
import { TaskCenter } from './task-center.ts';
import {
  CloudAccount,
  DailyCreditNoticeClient,
  shouldShowMobileDownloadReward,
} from './user-rewards.ts';

beforeAll(() => AppProfile.bootstrap(profileDefinition));

const marketing = {
  referral: { newcomerCredits: 50, rewardCredits: 20, needsShop: true },
  tasks: [{ id: 'slides/1', name: 'Make slides', prompt: 'Make three slides', points: 10 }],
  mobileDownload: { campaignId: 'phone' },
  dailyCredits: 5,
};

interface StartOptions {
  identity?: string;
  /** Null leaves the file out. */
  file?: object | null;
}

/** Signs in to a back end with this `marketing.json`, and records what is asked. */
async function start({ identity = 'local', file = marketing }: StartOptions = {}) {
  const folder = temporaryDirectory();
  if (file) writeFileSync(path.join(folder, 'marketing.json'), JSON.stringify(file));
  const account = await signInTestAccount(identity, { folder });
  const { backend, manager } = account;
  const asked: ApiRequest[] = [];
  const hooks: { answered?: () => void } = {};
  const options: ServiceClientOptions = {
    baseUrl: serviceOrigins.api,
    readRetry: noReadRetry,
    createSession(config) {
      const session = new NuvikWorkApiSession({
        config,
        fetchImpl: backend.fetch,
        resolveAuthManager: () => manager,
      });
      return {
        async request(request, choices) {
          const answer = await session.request(request, choices);
          asked.push(request);
          hooks.answered?.();
          return answer;
        },
      };
    },
  };
  const client = createMarketingClient(options);
  const activity = { accounts: () => manager, getApiOrigin: () => serviceOrigins.api };
  const configure = (change: Parameters<typeof backend.accountSettings.update>[1]) =>
    backend.accountSettings.update(identity, change);
  const cloudAccount = new CloudAccount({ ...activity, client: createServiceClient(options) });
  return { ...account, activity, asked, client, cloudAccount, configure, hooks };
}

const grants = { allowed: true };
const policy = {
  resolveDesktopPromotionAdmission: () => ({
    admission: { state: 'admitted', revision: 1 } as const,
    policyKey: 'key',
    config: {
      enabled: true as const,
      campaignId: 'spring',
      ...(!grants.allowed && { disabledActions: ['grant' as const] }),
    },
  }),
};

test('a guest gets the welcome gift after authorising the account and linking a shop', async () => {
  const { activity, client, cloudAccount, configure, asked } = await start();
  const gate = { isOpen: true };
  const referral = new Referral({
    ...activity,
    client,
    policy,
    isEnabled: () => gate.isOpen,
    readDeviceToken: () => 'device',
  });
  const ask = async (claim = false, ...more: [shopResult?: boolean, requestId?: string]) => {
    const { identity, ...benefit } = await referral.getReferralNewcomer(
      claim,
      undefined,
      'standard',
      ...more,
    );
    expect(identity.apiOrigin).toBe(serviceOrigins.api);
    return benefit;
  };
  expect(await ask()).toEqual({ status: 'cloud_account_required', credits: 50 });
  expect(asked.at(-1)).toMatchObject({ query: { direct_variant: 'standard' }, json: {} });
  expect(asked.at(-1)?.json).not.toHaveProperty('shop_result');

  const uid = 'cloud-local';
  const userId = activity.accounts().getUser()!.id;
  const authorize = () => cloudAccount.reauthorizeCurrentSorvelAccount(userId, uid);
  await expect(authorize()).rejects.toMatchObject({
    code: 'IDENTITY_SELECTION_REQUIRED',
    message: 'Current Sorvel account could not be confirmed',
  });
  expect(asked.some(({ path: asking }) => asking === marketingPaths.cloudAuthorization)).toBe(
    false,
  );
  configure({ hasCloudAccount: true });
  expect(await referral.getReferralPersonalBinding()).toBe(false);
  await authorize();
  expect(await referral.getReferralPersonalBinding()).toBe(true);

  const { status, requestId } = await ask();
  expect(status).toBe('shop_required');
  await referral.startReferralShopBinding();
  expect(asked.at(-1)?.headers).toMatchObject({
    Prefer: 'return=representation',
    'native-zuvotoken': 'device',
  });
  expect(await ask(false, true, requestId)).toEqual({ status: 'available', credits: 50 });
  onTestFinished(() => void (grants.allowed = true));
  grants.allowed = false;
  await expect(ask(true)).rejects.toMatchObject({ code: 'PROMOTION_POLICY_PAUSED' });
  grants.allowed = true;
  expect(await ask(true)).toEqual({ status: 'granted', credits: 50 });

  gate.isOpen = false;
  await expect(ask()).rejects.toThrow('Referral is unavailable');
  expect(await referral.getReferralManifest()).toBeNull();
});

test('the page of the programme is shown only if it may act for the user', async () => {
  const { activity, client } = await start();
  const read = (desktopEntryUrl?: string) => {
    const call = async () => ({ desktop_entry_url: desktopEntryUrl }) as never;
    const own = desktopEntryUrl === undefined ? client : { ...client, call };
    return new Referral({ ...activity, client: own, isEnabled: () => true }).getReferralManifest();
  };
  expect(await read()).toMatchObject({
    entry_url: `${featureOrigins.activities}/referral`,
    reward_credits: 20,
  });
  expect(await read('https://evil.example/')).not.toHaveProperty('entry_url');
});

it.each([
  ['https://a.b.example.com/x', true],
  ['https://a.example.com:443/', true],
  ['https://example.com/', false],
  ['https://notexample.com/', false],
  ['https://a.example.com:8443/', false],
  ['http://a.example.com/', false],
  ['https://user@a.example.com/', false],
  ['https://a..example.com/', false],
  ['http://localhost:3000/', false],
  ['javascript:alert(1)', false],
  ['no address', false],
])('%s may act for the user: %s', (address, expected) => {
  const hosts = { trustedHttpsHosts: ['*.example.com'], developmentHosts: ['localhost'] };
  expect(trustedMivatroEntry(address, false, hosts) !== undefined).toBe(expected);
  expect(trustedMivatroEntry('http://localhost:3000/', true, hosts)).toBeDefined();
});

test('a page gets the token only for its own document and identity', async () => {
  const { activity, signInAs } = await start();
  const { identity } = captureMivatroIdentity(activity);
  const address = `${featureOrigins.activities}/referral`;
  const frame = { document: { id: 'one', address } };
  const session = { identity, document: 'one', referralShare: true };
  const read = (changes = {}, readDeviceToken = (): string | undefined => 'device') =>
    getMivatroToken(frame, { ...session, ...changes }, activity, readDeviceToken);
  const token = await activity.accounts().ensureFreshAccessToken({});
  expect(await read()).toEqual({ token, nativeZuvo: 'device' });
  expect(await read({}, () => undefined)).toEqual({ token });
  expect(await read({ referralShare: false })).toEqual({ token });

  for (const document of [
    { id: 'two', address },
    { id: 'one', address: 'https://evil.example' },
  ]) {
    frame.document = document;
    await expect(read()).rejects.toThrow('Mivatro session changed');
  }
  frame.document = { id: 'one', address };
  const pending = read();
  frame.document = { id: 'two', address };
  await expect(pending).rejects.toThrow('Mivatro session changed');

  frame.document = { id: 'one', address };
  const { assertCurrent } = captureMivatroIdentity(activity);
  await signInAs('local-harbour');
  expect(assertCurrent).toThrow('IDENTITY_SCOPE_STALE');
  await expect(read()).rejects.toThrow('Mivatro session changed');
});

test('a link reaches the user for whom it was opened, also later', () => {
  let userId: string | undefined = 'ann';
  const links = new ReferralLinks(() => userId);
  const open = (address: string) => links.activateReferral(new URL(address), 'nuvikwork');
  for (const address of [
    'other://referral/share',
    'nuvikwork://referrals/share',
    'nuvikwork://referral/share/more',
    'nuvikwork://me@referral/share',
    'nuvikwork://referral/constructor',
  ]) {
    expect(open(address)).toBe(false);
  }
  expect(open('nuvikwork://referral/share')).toBe(true);
  expect(open('nuvikwork://referral/shop-result?variant=ecommerce')).toBe(true);
  const received: ReferralActivation[] = [];
  const stop = links.listen((activation) => received.push(activation));
  expect(received).toEqual([{ source: 'shop-result', ecommerce: true }]);
  open('nuvikwork://referral/share?variant=other');
  expect(received[1]).toEqual({ source: 'share', ecommerce: false });
  stop();

  open('nuvikwork://referral/share');
  userId = 'bob';
  links.listen((activation) => received.push(activation));
  expect(received).toHaveLength(2);
});

describe('the reward for the phone', () => {
  const createGate = (campaignId = 'phone') => {
    const changes = new Emitter<{ enabled: boolean; campaignId: string | null }>();
    let state = { enabled: true, campaignId: campaignId as string | null };
    const change = (): void => changes.emit((state = { ...state }));
    return { get: () => state, onChange: changes.on, change };
  };

  it('is offered while the campaign runs and the user does not have it', async () => {
    const { client, asked, hooks } = await start();
    const show = (campaignId: string, gate = createGate()) =>
      shouldShowMobileDownloadReward(campaignId, () => {}, client, gate);
    expect(await show('phone')).toBe(true);
    expect(await show('other')).toBe(false);
    expect(asked).toHaveLength(2);
    // The service runs another campaign than the configuration says.
    expect(await show('old', createGate('old'))).toBe(false);
    expect(asked).toHaveLength(3);

    const gate = createGate();
    hooks.answered = gate.change;
    expect(await show('phone', gate)).toBe(false);
    expect(asked).toHaveLength(4);
  });

  it('fails only if the account has changed', async () => {
    const { client } = await start({ file: null });
    const changed = new Error('Another account');
    let isCurrent = true;
    const assertCurrent = (): void => {
      if (!isCurrent) throw changed;
    };
    const show = () => shouldShowMobileDownloadReward('phone', assertCurrent, client, createGate());
    expect(await show()).toBe(false);
    isCurrent = false;
    await expect(show()).rejects.toBe(changed);
  });
});

test('the credits of a day are granted once', async () => {
  const { client } = await start();
  const notice = new DailyCreditNoticeClient(client);
  expect(await notice.claim()).toEqual({ status: 'granted', credits: 5 });
  expect(await notice.claim()).toEqual({ status: 'already_granted', credits: 0 });
  const stopped = new Error('stopped');
  const beforeSend = (): never => {
    throw stopped;
  };
  await expect(notice.claim({ beforeSend })).rejects.toBe(stopped);
});

test('only a personal identity can authorise a cloud account', async () => {
  const { cloudAccount, manager } = await start({ identity: 'local-harbour' });
  expect(() => cloudAccount.capturePersonalIdentity(manager.getUser()!.id)).toThrow(
    'Sorvel binding requires the current verified personal identity',
  );
});

test('the task centre tells when a conversation has carried out its task', async () => {
  const { activity, api, client, asked } = await start();
  const gate = { isOpen: true };
  const center = new TaskCenter({
    ...activity,
    client,
    isEnabled: () => gate.isOpen,
    captureOwner: () => 'ann',
  });
  const [task] = await center.listTasks();
  expect(task).toEqual({
    id: 'slides/1',
    name: 'Make slides',
    rewardPoints: 10,
    isCompleted: false,
  });
  expect(await center.readPrompt('slides/1')).toEqual({
    prompt: 'Make three slides',
    attachments: [],
  });
  const nonsense = { send: async () => ({ data: { tasks: 'none' } }) as never };
  await expect(
    new TaskCenter({ ...activity, client: nonsense, isEnabled: () => true }).listTasks(),
  ).rejects.toThrow('REWARD_REQUEST_FAILED');
  const completions: TaskCompletion[] = [];
  const stop = center.subscribeTaskCompletion(
    'sub',
    () => true,
    (completion) => completions.push(completion),
  );
  const report = (changes: Partial<FinalTurnReport> = {}): void =>
    finalTurnReports.emit({
      sessionId: 'session',
      status: 'completed',
      owner: 'ann',
      marketingTaskId: 'slides/1',
      correlation: { subChatId: 'sub', identityScope: captureLocalIdentityScope() },
      ...changes,
    });
  const before = asked.length;
  report({ status: 'failed' });
  report({ owner: 'bob' });
  report({ correlation: { subChatId: 'other', identityScope: captureLocalIdentityScope() } });
  report({ correlation: { subChatId: 'sub', identityScope: undefined } });
  expect(asked).toHaveLength(before);

  const turn = { session_id: 'session', custom_context: { marketing_task_id: 'slides/1' } };
  await api.request({
    method: 'PUT',
    path: '/api/v1/desktop-sessions/session/turns/one',
    json: { ...turn, status: 'completed' },
  });
  report({ sessionId: 'another' });
  await eventually(() => asked.length).toBe(before + 1);
  report();
  report();
  await eventually(() => completions).toEqual([{ subChatId: 'sub', hasPoints: true }]);
  expect(asked).toHaveLength(before + 2);
  expect((await center.listTasks())[0]?.isCompleted).toBe(true);

  stop();
  report({ sessionId: 'third' });
  gate.isOpen = false;
  await expect(center.listTasks()).rejects.toThrow('Task center is unavailable');
  expect(completions).toHaveLength(1);
});

test('without a configuration, the service knows of none of it', async () => {
  const { client } = await start({ file: null });
  for (const address of [marketingPaths.referralManifest, marketingPaths.tasks]) {
    await expect(client.send({ method: 'GET', path: address })).rejects.toMatchObject({
      code: 'REWARD_REQUEST_FAILED',
    });
  }
});
