import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { createApiConfigFor } from '#main/lib/config/product-api/api-config.ts';
import type { ShellWindow } from '#platform/shell/api.ts';
import { FORCE_LOGOUT_PROMPTS } from '#shared/account/force-logout.ts';
import { NOTIFICATION_EVENTS } from '#shared/account/server-notifications.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { silentLogger } from '#shared/logger.ts';
import { serviceOrigins } from '#shared/profile/origins.ts';
import { signInTestAccount, type TestAccount } from '#test/account.ts';
import { openTestDatabase } from '#test/database.ts';
import { eventually } from '#test/eventually.ts';
import { createAccountServices } from './create-account-services.ts';
import { parseRequestObject } from './trusted-device/trusted-device-api.ts';

const userId = 'user-local';
const contextPath = '/api/v1/adapter/user/account-context';
const organization = { target: 'biz', orgId: 'org-harbour', teamId: 'team-harbour' } as const;

const device = {
  client_device_id: 'device',
  serial_number: '',
  mac_address: '',
  operating_system: '',
  model: '',
  device_name: 'Laptop',
  login_username: '',
};

async function setUp(identity = 'local') {
  openTestDatabase();
  const account = await signInTestAccount(identity);
  const { backend, manager } = account;
  const notices: string[] = [];
  const events: string[] = [];
  const loaded = new Emitter();
  const answered = new Emitter<string>();
  const page = {
    isLoading: false,
    onLoaded: loaded.on,
    send: (_channel: string, { prompt }: { prompt: string }) => notices.push(prompt),
  };
  const window = { isClosed: false, onClosed: new Emitter().on, page } as unknown as ShellWindow;
  const services = createAccountServices({
    manager,
    async fetch(...request) {
      const response = await backend.fetch(...request);
      answered.emit(new URL(response.url).pathname);
      return response;
    },
    createConfig: createApiConfigFor,
    openApiBaseOverride: () => serviceOrigins.api,
    premiumContextPath: () => undefined,
    usagePolicy: () => undefined,
    showsPersonalWallets: () => true,
    getLocalSessionTitles: () => new Map([['session', 'Budget']]),
    devicesRequirePremiumSession: () => false,
    collectDeviceInfo: async () => device,
    windows: { all: () => [window] },
    broadcast() {},
    tracking: {
      track: ({ event_type }) => void events.push(event_type),
      trackImmediate: async ({ event_type }) => events.push(event_type) > 0,
    },
    translate: (key) => key,
    log: silentLogger,
  });
  const refreshFullConfig = vi.fn<() => Promise<unknown>>(async () => 'updated');
  const start = (): void => onTestFinished(services.start({ refreshFullConfig }));
  const sent = (path: string) => backend.faultInjector.received.filter((r) => r.path === path);
  const world = { notices, events, page, loaded, answered, refreshFullConfig };
  return { ...account, ...services, ...world, start, sent };
}

/** Sends a request to the model gateway and returns the tokens that its response reports. */
async function askModel({ backend }: Pick<TestAccount, 'backend'>, stream: boolean) {
  const messages = [{ role: 'user', content: 'Hello' }];
  const body = JSON.stringify({ model: 'practice', max_tokens: 100, messages, stream });
  backend.models.arrange([{ text: ['One ', 'two ', 'three'] }]);
  const headers = { 'x-api-key': backend.signIn().modelKey, 'x-session-id': 'session' };
  const url = `${serviceOrigins.models}/v1/messages`;
  const response = await backend.fetch(url, { method: 'POST', headers, body });
  const [, input, output] =
    /"input_tokens":(\d+),"output_tokens":(\d+)/.exec(await response.text()) ?? [];
  return { status: response.status, input: Number(input), output: Number(output) };
}

describe('usage', () => {
  it('is what the gateway reported, for that identity only', async () => {
    const { backend, manager, usage } = await setUp();
    const first = await askModel({ backend }, true);
    const second = await askModel({ backend }, false);
    const inputTokens = first.input + second.input;
    await eventually(() => usage.refreshAccountUsage()).toMatchObject({
      counted: { requests: 2, inputTokens, outputTokens: 6 },
      userQuota: null,
    });
    expect((await usage.getAccountBillings({})).items).toMatchObject([
      { amount: String(inputTokens + 6), detail: { title: 'Budget', requests: 2 } },
    ]);
    expect(manager.getUserPlan()?.isPersonalVersion).toBe(true);

    await manager.switchIdentity(organization);
    expect(manager.getUserPlan()).toBeNull();
    expect((await usage.refreshAccountUsage()).counted?.requests).toBe(0);
    expect((await usage.getAccountBillings({})).items).toEqual([]);
  });

  it('shows a limit, which the gateway enforces', async () => {
    const { backend, usage } = await setUp();
    backend.accountSettings.update('local', { monthlyTokenLimit: 5 });
    await askModel({ backend }, true);
    await eventually(() => usage.refreshAccountUsage()).toMatchObject({
      isQuotaExceeded: true,
      userQuota: { total: 5, remaining: 0, percentage: 100 },
    });
    expect((await askModel({ backend }, true)).status).toBe(402);
  });

  it('shares one refresh, and starts again when the identity changes', async () => {
    const { backend, manager, usage, sent } = await setUp();
    const heard: string[] = [];
    usage.onUsage(({ userType }) => heard.push(userType));
    const respond = backend.faultInjector.hold({ path: contextPath });
    const both = Promise.all([usage.refreshAccountUsage(), usage.refreshAccountUsage()]);
    await eventually(() => sent(contextPath)).toHaveLength(1);
    await manager.switchIdentity(organization);
    respond();
    expect(await both).toMatchObject([{ userType: 'enterprise' }, { userType: 'enterprise' }]);
    expect(heard).toEqual(['enterprise']);
    expect(sent(contextPath)).toHaveLength(2);
  });

  it('does not return the history of the previous identity', async () => {
    const { backend, manager, usage, sent } = await setUp();
    const path = '/api/v1/adapter/user/billings';
    const respond = backend.faultInjector.hold({ path });
    const outcome = usage.getAccountBillings({}).catch((error: unknown) => error);
    await eventually(() => sent(path)).toHaveLength(1);
    await manager.switchIdentity(organization);
    respond();
    expect(await outcome).toMatchObject({ code: 'ACCOUNT_CHANGED' });
  });

  it('takes only numeric wallet balances, and does without wallets that fail', async () => {
    const { backend, usage } = await setUp();
    const path = '/api/v1/adapter/user/wallets';
    const data = { daily_credits: { total_balance: '7' }, longterm_credits: { totalBalance: 3 } };
    backend.faultInjector.arrange([
      { path, body: { data } },
      { path, status: 500 },
    ]);
    expect((await usage.refreshAccountUsage()).creditBreakdown).toMatchObject({
      daily: null,
      other: { remaining: 3, total: 0, unit: 'credits' },
    });
    expect(await usage.refreshAccountUsage()).toMatchObject({ userId });
  });

  it('passes a rejected token on, and turns other failures into null', async () => {
    const { backend, manager, requests } = await setUp();
    const token = manager.getAccessToken() ?? '';
    const path = '/api/v1/adapter/user/settings';
    backend.faultInjector.arrange([
      { path, body: { data: { data_sharing_mode: 'shared' } } },
      { path, body: { data: {} } },
    ]);
    expect(await requests.updateDataPolicySetting(token, true)).toMatchObject({ agreed: true });
    expect(await requests.updateDataPolicySetting(token, true)).toBeNull();
    expect(await requests.fetchUserStatus(token)).toEqual({ allowBYOK: 1 });
    await expect(requests.fetchUserStatus('bad')).rejects.toMatchObject({ code: 'UNAUTHORIZED' });
  });
});

describe('a forced sign-out', () => {
  it('happens once for two events, and a loading window hears of it later', async () => {
    const { manager, forceLogout, notices, events, page, loaded } = await setUp();
    page.isLoading = true;
    const both = [forceLogout.handleUserDeletedEvent(), forceLogout.handleUserDeletedEvent()];
    await eventually(() => events).toEqual(['auth_account_deleted_logout']);
    expect(notices).toEqual([]);
    loaded.emit();
    await Promise.all(both);
    await forceLogout.handleUserDeletedEvent();
    expect(notices).toEqual([FORCE_LOGOUT_PROMPTS.accountDeleted]);
    expect(manager.getLocalIdentityStatus().state).toBe('signed_out');
  });

  it.each([
    ['still accepts the credential', undefined, []],
    ['is down', { status: 503 }, []],
    [
      'refuses the credential',
      { status: 400, body: { error: 'invalid_grant' } },
      [FORCE_LOGOUT_PROMPTS.accountDisabled],
    ],
  ])('after "disabled" depends on a server that %s', async (_name, fault, expected) => {
    const { backend, manager, forceLogout, notices } = await setUp();
    if (fault) backend.faultInjector.arrange([{ path: '/auth/oauth/token', ...fault }]);
    await forceLogout.handleUserDisabledEvent();
    expect(notices).toEqual(expected);
    expect(manager.getUser() === undefined).toBe(expected.length > 0);
  });

  it('reaches a member whom the organisation does not admit', async () => {
    const { backend, manager, start, notices } = await setUp();
    backend.accountSettings.update('local-harbour', { hasSeat: false });
    start();
    await manager.switchIdentity(organization);
    backend.notifications.forceLogout(userId, 'Goodbye');
    await eventually(() => notices).toEqual(['Goodbye']);
    expect(manager.getUser()).toBeUndefined();
  });

  it('carries out a task once, and remembers the last twenty', async () => {
    const { backend, manager, forceLogoutTasks: tasks, notices, signInAs } = await setUp();
    const body = { data: { task: { task_id: 'task', prompt: 'Seat taken' } } };
    const path = '/api/v1/adapter/user/force-logout-task';
    backend.faultInjector.arrange([{ path, body, times: 2 }]);
    await tasks.handleForceLogoutEvent();
    await signInAs('local');
    await tasks.handleForceLogoutEvent();
    expect(notices).toEqual(['Seat taken']);
    expect(manager.isAuthenticated()).toBe(true);

    for (const id of Array(19).keys()) tasks.markForceLogoutTaskProcessed(userId, String(id));
    tasks.markForceLogoutTaskProcessed(userId, 'task');
    tasks.markForceLogoutTaskProcessed(userId, 'last');
    expect(['task', '0', '1'].map((id) => tasks.isProcessed(userId, id))).toEqual([
      true,
      false,
      true,
    ]);
  });
});

describe('notifications', () => {
  it('are delivered again until their strategy succeeds', async () => {
    const { backend, start, refreshFullConfig, notices } = await setUp();
    refreshFullConfig.mockResolvedValueOnce('failed');
    start();
    backend.notifications.push(userId, { event_type: 'unknown' });
    backend.notifications.push(userId, { event_type: NOTIFICATION_EVENTS.configChanged });
    await eventually(() => refreshFullConfig.mock.calls).toHaveLength(2);
    backend.notifications.forceLogout(userId, 'Goodbye');
    await eventually(() => notices).toEqual(['Goodbye']);
    expect(refreshFullConfig).toHaveBeenCalledTimes(2);
  });

  it("update the organisation's variables, which the personal identity never sees", async () => {
    const { backend, manager, start, environment } = await setUp('local-harbour');
    start();
    await eventually(() => environment.state.status).toBe('available');
    backend.accountSettings.update('local-harbour', { environmentVariables: { REGION: 'north' } });
    const event_type = NOTIFICATION_EVENTS.environmentVariablesChanged;
    backend.notifications.push(userId, { event_type });
    await eventually(() => environment.state).toMatchObject({
      snapshot: { customVariables: [{ key: 'REGION', value: 'north' }] },
    });
    await manager.switchIdentity({ target: 'c' });
    expect(environment.state).toEqual({ status: 'unavailable' });
  });

  it('admit a member who was waiting for a seat, also after a failed request', async () => {
    const { backend, manager, start, requests } = await setUp();
    backend.accountSettings.update('local-harbour', { hasSeat: false });
    start();
    await manager.switchIdentity(organization);
    expect(manager.getPendingOrgUser()?.orgId).toBe('org-harbour');
    const token = (await manager.admissionTokens.ensureFreshAccessToken({})) ?? '';
    expect(await requests.requestBizSeat(token)).toMatchObject({ status: 'pending', userId });
    backend.accountSettings.update('local-harbour', { hasSeat: true });
    backend.faultInjector.arrange([{ path: '/biz/user/v1/access-status', status: 400 }]);
    backend.notifications.push(userId, { event_type: NOTIFICATION_EVENTS.seatChanged });
    await eventually(() => manager.getLocalIdentityStatus().state).toBe('active');
  });
});

describe('a device that the organisation does not trust', () => {
  async function setUpDenied() {
    const world = await setUp('local-harbour');
    const { backend, trustedDevice } = world;
    backend.accountSettings.update('local-harbour', { trustedDevices: 'approved' });
    const review = (status: 'approved' | 'rejected'): void =>
      backend.trustedDevices.review('local-harbour', status, 'Not yours');
    return { ...world, review, state: () => trustedDevice.status?.state };
  }

  it('is admitted after a request was rejected and the next one approved', async () => {
    const { start, trustedDevice, review, state, events } = await setUpDenied();
    start();
    await eventually(state).toBe('can_request');
    await trustedDevice.submitRequest();
    await trustedDevice.checkAccess();
    expect(state()).toBe('pending');
    expect(events).toEqual(['auth_trusted_device_denied_logout', 'auth_trusted_device_request']);
    review('rejected');
    await eventually(() => trustedDevice.status).toMatchObject({
      state: 'rejected',
      request: { reviewComment: 'Not yours' },
    });
    await trustedDevice.submitRequest();
    review('approved');
    await eventually(state).toBe('allowed');
  });

  it('ignores foreign, broken and late results, and retries an unconfirmed one', async () => {
    const { backend, trustedDevice: gate, state } = await setUpDenied();
    await gate.submitRequest();
    const id = gate.status && 'request' in gate.status ? gate.status.request.id : '';
    const push = (request_id: string, status: string) =>
      gate.handleTrustedDeviceRequestResult(JSON.stringify({ request_id, status }));
    expect(await gate.handleTrustedDeviceRequestResult('{')).toBe(true);
    expect([await push('other', 'approved'), await push(id, 'maybe')]).toEqual([true, true]);
    const path = '/api/client/v1/trusted-devices/requests/latest';
    backend.faultInjector.arrange([{ path, status: 500 }]);
    expect(await push(id, 'rejected')).toBe(false);
    expect(state()).toBe('pending');

    await push(id, 'approved');
    const late = parseRequestObject({ id, status: 'pending' });
    if (late) gate.applyRequestView(late);
    expect([late?.id, state()]).toEqual([id, 'approved']);
    gate.dispose();
  });

  it('is approved also if the result arrives before the answer to the request', async () => {
    const { backend, trustedDevice: gate, answered, state } = await setUpDenied();
    const results: Promise<boolean>[] = [];
    answered.on((path) => {
      if (!path.endsWith('/requests')) return;
      const { id } = backend.accountSettings.get('local-harbour').deviceRequests.device!;
      const result = JSON.stringify({ request_id: id, status: 'approved' });
      results.push(gate.handleTrustedDeviceRequestResult(result));
    });
    await gate.submitRequest();
    expect(await Promise.all(results)).toEqual([true]);
    expect(state()).toBe('approved');
    gate.dispose();
  });

  it('does not block the identity that the user has switched to meanwhile', async () => {
    const { backend, manager, trustedDevice, sent } = await setUpDenied();
    const path = '/api/client/v1/trusted-devices/access-report';
    const respond = backend.faultInjector.hold({ path });
    const checking = trustedDevice.checkAccess();
    await eventually(() => sent(path)).toHaveLength(1);
    await manager.switchIdentity({ target: 'c' });
    respond();
    await checking;
    await trustedDevice.checkAccess();
    expect(trustedDevice.status).toBeNull();
    expect(sent(path)).toHaveLength(1);
  });
});
