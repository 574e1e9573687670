import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { silentLogger as log } from '#shared/logger.ts';
import { ReachoutTimelocks } from '../auth/reachout-timelock.ts';
import { createTestAuth } from '../test/linked-account.ts';
import { clientError, WhatsAppStandIn } from '../test/whatsapp-stand-in.ts';
import { WhatsAppSetUp } from './set-up.ts';
import { LOGIN_TTL_MS, WhatsAppLogin } from './whatsapp-login.ts';

let whatsapp: WhatsAppStandIn;
let account: Awaited<ReturnType<typeof createTestAuth>>;
let login: WhatsAppLogin;
let now: number;
let isCurrent: boolean;
let phones: (string | undefined)[];
let deps: ConstructorParameters<typeof WhatsAppLogin>[0];

beforeEach(async () => {
  whatsapp = new WhatsAppStandIn();
  whatsapp.isLinked = false;
  account = await createTestAuth();
  [now, isCurrent, phones] = [0, true, []];
  deps = {
    auth: account.auth,
    timelocks: new ReachoutTimelocks(account.files),
    releaseAccount: async () => {},
    loadLibrary: async () => whatsapp.library,
    resolveProxyAgent: async () => undefined,
    captureExecution: () => ({
      isCurrent: () => isCurrent,
      run(work) {
        if (!isCurrent) throw new Error('stale');
        return work();
      },
    }),
    onConnected: (phone) => void phones.push(phone),
    now: () => now,
    settleMs: 0,
    log,
  };
  login = new WhatsAppLogin(deps);
});

const showCode = async (qr = 'code-1') => {
  whatsapp.socket.emit('connection.update', { qr });
  await vi.waitFor(() => expect(login.waitWhatsAppLogin().qrDataUrl).toMatch(/^data:image\/png/));
};
const reconnects = (count: number) =>
  vi.waitFor(() => expect(whatsapp.sockets).toHaveLength(count));

it('links an account after a scan and keeps its credentials', async () => {
  expect(login.waitWhatsAppLogin().status).toBe('no_active_login');
  await login.startWhatsAppLogin();
  expect(login.waitWhatsAppLogin()).toEqual({ status: 'waiting_scan' });
  await showCode();
  whatsapp.socket.pair();
  expect(login.waitWhatsAppLogin().status).toBe('waiting_scan');
  await reconnects(2);
  whatsapp.socket.open();
  await vi.waitFor(() => expect(phones).toEqual(['+4915199999']));
  expect(login.waitWhatsAppLogin()).toEqual({ status: 'connected' });

  await login.closeLoginSocketAfterSuccess();
  expect(whatsapp.openSockets).toEqual([]);
  expect(login.waitWhatsAppLogin().status).toBe('no_active_login');
  expect(await account.auth.readAuthState(account.authDir)).toBe('linked');
});

it('goes on with new codes, and gives up after three minutes', async () => {
  await login.startWhatsAppLogin();
  await showCode();
  whatsapp.socket.close(clientError(408, 'QR refs attempts ended'));
  await reconnects(2);
  now = LOGIN_TTL_MS;
  expect(login.waitWhatsAppLogin()).toEqual({ status: 'waiting_scan' });
  now += 1;
  const error = 'Login session expired (3 minutes)';
  expect(login.waitWhatsAppLogin()).toEqual({ status: 'expired', error });
  expect(login.waitWhatsAppLogin().error).toBe('No active login session');
});

it('shows a code when the phone has forgotten this computer', async () => {
  await account.auth.saveCreds(account.authDir, whatsapp.creds, whatsapp.library);
  await login.startWhatsAppLogin();
  whatsapp.socket.close(clientError(401, 'logged out'));
  await reconnects(2);
  expect(whatsapp.socket.user).toEqual({});
  await showCode();
});

it('says why there is no code', async () => {
  await login.startWhatsAppLogin();
  whatsapp.socket.close(clientError(408, 'getaddrinfo ENOTFOUND'));
  await vi.waitFor(() => {
    const failure = { status: 'failed', error: 'getaddrinfo ENOTFOUND' };
    expect(login.waitWhatsAppLogin()).toEqual(failure);
  });
});

it('ends with the identity that began it', async () => {
  await login.startWhatsAppLogin();
  isCurrent = false;
  const error = 'IDENTITY_QR_REGISTRATION_STALE';
  expect(login.waitWhatsAppLogin()).toEqual({ status: 'no_active_login', error });
  await expect(login.closeLoginSocketAfterSuccess()).rejects.toThrow('stale');
});

it('keeps the messages that reach a linked account meanwhile', async () => {
  await account.auth.saveCreds(account.authDir, whatsapp.creds, whatsapp.library);
  whatsapp.say('hello');
  await login.startWhatsAppLogin();
  whatsapp.socket.open();
  login.cancelWhatsAppLogin();
  expect(login.takeEarlyMessages()).toMatchObject([{ message: { conversation: 'hello' } }]);
  expect(login.takeEarlyMessages()).toEqual([]);
});

describe('setting the channel up', () => {
  let calls: string[];
  let setUp: WhatsAppSetUp;

  beforeEach(() => {
    calls = [];
    const record = async (...call: unknown[]) => void calls.push(JSON.stringify(call));
    const channels = {
      getConfig: () => ({ accountId: 'default', enabled: false }),
      saveConfig: record,
      startChannel: record,
      stopChannel: record,
    };
    setUp = new WhatsAppSetUp({ channels, login: deps });
  });

  it('turns it on once the phone is linked', async () => {
    await setUp.start();
    whatsapp.socket.pair();
    await reconnects(2);
    whatsapp.socket.open();
    await vi.waitFor(async () => expect(await setUp.poll()).toEqual({ status: 'connected' }));
    await setUp.cancel();
    const config = { accountId: 'default', enabled: true, linked: true, phone: '+4915199999' };
    expect(calls).toEqual(['["whatsapp","login"]', JSON.stringify(['whatsapp', config])]);
  });

  it('does not connect if the user leaves at once', async () => {
    const starting = setUp.start();
    await setUp.cancel();
    await starting;
    expect(whatsapp.sockets).toEqual([]);
  });

  it('lets the channel go on if the window was closed', async () => {
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    onTestFinished(() => void vi.useRealTimers());
    await setUp.start();
    await setUp.poll();
    await vi.advanceTimersByTimeAsync(3 * 60_000);
    expect(calls).toEqual(['["whatsapp","login"]', '["whatsapp","login-cancelled"]']);
    expect((await setUp.poll()).status).toBe('no_active_login');
  });
});
