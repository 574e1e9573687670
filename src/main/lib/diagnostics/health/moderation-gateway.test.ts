import { createHmac } from 'node:crypto';
import { afterEach, expect, it, onTestFinished, vi } from 'vitest';
import { setSetting } from '#main/lib/data/settings/settings.ts';
import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import { openTestDatabase } from '#test/database.ts';
import { installTestIdentity } from '#test/identity.ts';
import { usageReportSetting } from '../usage-reports/settings.ts';
import { buildHeartbeatBasicRequest, startClientInfoHeartbeat } from './client-info-heartbeat.ts';
import {
  callModerationGateway,
  ModerationCredentialUnavailableError,
} from './moderation-gateway.ts';

afterEach(() => void vi.useRealTimers());

function createGateway({
  secret = 'secret',
  endpoint = 'https://gateway.test/router',
  status = 200,
}) {
  const forms: Record<string, string>[] = [];
  /** Checks the signature as the gateway does. */
  const fetch: NetworkFetch = async (_url, { body } = {}) => {
    const form = Object.fromEntries(new URLSearchParams(body as string));
    forms.push(form);
    const { sign, ...parameters } = form;
    const names = Object.keys(parameters).toSorted();
    const text = names.map((name) => `${name}${parameters[name]}`).join('');
    const expected = createHmac('sha256', 'secret').update(text).digest('hex').toUpperCase();
    return new Response(sign === expected ? '{"code":0}' : '{"code":25}', { status });
  };
  const deps = {
    getEndpoint: () => endpoint,
    getAppSecret: () => secret || undefined,
    fetch,
    now: () => Date.parse('2026-03-01T20:00:00Z'),
  };
  return {
    forms,
    call: (method: string, values = {}) => callModerationGateway(method, values, deps),
  };
}

it('signs what it sends, without empty values', async () => {
  const { forms, call } = createGateway({});
  const values = { text: 'a&b=ü', count: 0, isDry: false, v: '3.0', empty: '', none: null };
  expect(await call('text.check', values)).toEqual({ ok: true, status: 200, body: '{"code":0}' });
  expect(forms).toEqual([
    {
      method: 'text.check',
      app_key: 'nuvikwork-desktop',
      timestamp: '2026-03-02 04:00:00',
      format: 'json',
      v: '3.0',
      sign_method: 'hmac-sha256',
      text: 'a&b=ü',
      count: '0',
      isDry: 'false',
      sign: expect.any(String),
    },
  ]);
  const refusing = createGateway({ status: 502 });
  expect(await refusing.call('text.check')).toMatchObject({ ok: false, status: 502 });
});

it('sends nothing without a secret, or to an address without encryption', async () => {
  const withoutSecret = createGateway({ secret: '' });
  await expect(withoutSecret.call('x')).rejects.toThrow(ModerationCredentialUnavailableError);
  const unencrypted = createGateway({ endpoint: 'http://gateway.test' });
  await expect(unencrypted.call('x')).rejects.toThrow('https');
  expect([...withoutSecret.forms, ...unencrypted.forms]).toEqual([]);
});

type Accounts = Parameters<typeof buildHeartbeatBasicRequest>[0] & object;
type User = ReturnType<Accounts['getUser']>;

it('names the user only while somebody is signed in', () => {
  const build = (user?: Partial<User>): unknown =>
    JSON.parse(
      buildHeartbeatBasicRequest({ getUser: () => user as User }, () => ({ device_id: 'd' })),
    );
  const client = {
    biz_product_code: 'nuvik_work',
    biz_scene_code: 'nuvik_work_client_info',
    package_version: expect.any(String),
    protocol_version: '1.0.0',
    region: 'cn',
    biz_entity: { device_id: 'd' },
  };
  expect(build()).toEqual({ request: client });
  expect(build({ id: 'u1', orgId: null })).toEqual({ request: { ...client, user_identity: 'u1' } });
  expect(build({ id: 'u1', orgId: 'o1' })).toMatchObject({
    request: { organization_identity: 'o1' },
  });
});

it('repeats the heartbeat each day and after a sign-in, while the user wants it', async () => {
  openTestDatabase();
  onTestFinished(installTestIdentity());
  vi.useFakeTimers();
  let signIn = (): void => {};
  const methods: string[] = [];
  const stop = startClientInfoHeartbeat(
    {
      getUser: () => undefined as User,
      onAuthLoginCompleted(listener) {
        signIn = listener;
        return () => {};
      },
    },
    async (method) => {
      methods.push(method);
      throw new Error('offline');
    },
  );
  signIn();
  await vi.advanceTimersByTimeAsync(24 * 60 * 60_000);
  setSetting(usageReportSetting, { isOn: false, address: '' });
  signIn();
  stop();
  await vi.advanceTimersByTimeAsync(24 * 60 * 60_000);
  expect(methods).toHaveLength(3);
});
