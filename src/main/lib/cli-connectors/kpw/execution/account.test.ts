import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { eventually } from '#test/eventually.ts';
import { startServer } from '#test/http-servers.ts';
import type { SignInStep } from '../../service-tools/sign-in.ts';
import { captureKpwLocalOperation } from '../site/local-operation.ts';
import {
  appendAllWithPersonalOrgType,
  cancelPendingKpwAuthFlow,
  type ExecuteKpw,
  getKpwAuthStatus,
  getKpwUserProfile,
  logoutKpw,
  startKpwLogin,
} from './account.ts';
import { captureInternationalKpwAuth } from './international-auth.ts';
import { buildKpwEnv, execKpwArgs } from './run-kpw.ts';
import { signInKpwUser, standInKpw } from '../test/kpw-identity.ts';

beforeEach(() => signInKpwUser());

const execute: ExecuteKpw = async (args, options) => {
  const env = await buildKpwEnv(captureKpwLocalOperation(), { PATH: process.env.PATH! });
  return execKpwArgs(args, { ...options, env, program: standInKpw });
};

it('signs in and out through the tool', async () => {
  const directory = captureKpwLocalOperation().env.KPW_CONFIG_DIR!;
  expect(await getKpwAuthStatus(undefined, execute)).toMatchObject({ authenticated: false });
  const steps: SignInStep[] = [];
  const present = (step: SignInStep) => void steps.push(step);
  const cancelled = startKpwLogin({ present }, execute);
  await eventually(() => steps.length).toBe(1);
  cancelPendingKpwAuthFlow();
  expect(await cancelled).toMatchObject({ success: false });

  const login = startKpwLogin({ present }, execute);
  await eventually(() => steps.length).toBe(2);
  expect(steps[1]!.url).toBe(
    'https://login.tamblo.test/oauth2/auth?code=1&org_type=all_with_personal',
  );
  writeFileSync(path.join(directory, 'confirmed'), '');
  expect(await login).toMatchObject({ success: true });
  expect(await getKpwAuthStatus(undefined, execute)).toEqual({
    authenticated: true,
    userName: 'Ann',
    orgName: 'Acme',
  });
  expect(await getKpwUserProfile(execute)).toEqual({
    orgUserName: 'Ann',
    userId: 'ann',
    orgName: 'Acme',
    deptName: 'Sales',
  });
  expect(await logoutKpw(undefined, execute)).toMatchObject({ success: true });
  expect(await getKpwUserProfile(execute)).toBeNull();
  // The program itself is not installed.
  expect(await getKpwAuthStatus()).toEqual({ authenticated: false, unknown: true });
  expect(await logoutKpw()).toMatchObject({ success: false });
});

/** Stands for an international site, which answers each request for a token with the next of `tokens`. */
async function useInternationalSite(tokens: (object | Promise<object>)[]) {
  const origin = 'https://tamblo-global.test';
  const sources = { kpwLoginOrigin: origin, kpwMcpOrigin: origin, kpwTerminalOrigin: origin };
  AppProfile.applyRemoteOverride({ connectors: { policy: { kpwSite: 'sg' }, sources } });
  onTestFinished(() => AppProfile.resetRuntimeOverride());
  const requests: Record<string, unknown>[] = [];
  const port = await startServer((request, response) => {
    let text = '';
    request.on('data', (chunk: Buffer) => (text += chunk.toString()));
    const answer = async (): Promise<void> => {
      requests.push({ path: request.url, ...(JSON.parse(text) as object) });
      const token = request.url === '/oauth2/token' ? await tokens.shift() : undefined;
      response.statusCode = token && 'status' in token ? Number(token.status) : 200;
      response.end(JSON.stringify(token ?? { clientId: 'client' }));
    };
    request.on('end', () => void answer());
  });
  const clock = { now: 0 };
  const reverse = (text: string): string => Array.from(text).toReversed().join('');
  const capture = (isAllowed?: () => boolean) =>
    captureInternationalKpwAuth(isAllowed, {
      fetch: (address, init) =>
        fetch(String(address as string).replace(origin, `http://127.0.0.1:${port}`), init),
      encryption: {
        encryptString: (text) => Buffer.from(reverse(text)),
        decryptString: (bytes) => reverse(Buffer.from(bytes).toString()),
      },
      now: () => clock.now,
    });
  /** Does in the browser what the user does on the sign-in page. */
  const confirm = ({ url }: SignInStep): void => {
    const { searchParams } = new URL(url!);
    const callback = new URL(searchParams.get('redirect_uri')!);
    callback.searchParams.set('state', searchParams.get('state')!);
    callback.searchParams.set('code', 'code');
    void fetch(callback);
  };
  const signIn = () => capture().signIn(confirm, new AbortController().signal);
  return { capture, signIn, requests, clock };
}

it('keeps the sign-in of an international site, and renews it once for all commands', async () => {
  const first = { accessToken: 'a', refreshToken: 'r', expiresIn: 3600, userName: 'Ann' };
  const site = await useInternationalSite([
    first,
    { accessToken: 'b', expiresIn: 3600 },
    { accessToken: 'c', expiresIn: 3600 },
    { status: 500 },
    { accessToken: 'd', expiresIn: 0 },
  ]);
  const { capture, signIn, requests, clock } = site;
  await expect(capture().accessToken()).rejects.toThrow('sign in first');
  await signIn();
  expect(requests[1]).toMatchObject({ clientId: 'client', code: 'code' });
  expect(await capture().accessToken()).toBe('a');
  clock.now = 3_590_000;
  expect(await Promise.all([capture().accessToken(), capture().accessToken()])).toEqual(['b', 'b']);
  expect(requests).toHaveLength(3);
  await capture().rejectAccessToken('another');
  expect(await capture().accessToken()).toBe('b');
  await capture().rejectAccessToken('b');
  expect(await capture().accessToken()).toBe('c');
  expect(requests.at(-1)).toMatchObject({ refreshToken: 'r' });

  clock.now *= 3;
  await expect(capture().accessToken()).rejects.toThrow('KPW_AUTH_HTTP_500');
  expect(await capture().status()).toMatchObject({ authenticated: true, userName: 'Ann' });
  await expect(capture().accessToken()).rejects.toThrow('sign in first');
  expect(await capture().status()).toEqual({ authenticated: false });
  await expect(capture(() => false).status()).rejects.toThrow('has changed');
});

it('keeps a new sign-in if the earlier one is refused late', async () => {
  let refuse = (_answer: object): void => {};
  const late = new Promise<object>((resolve) => (refuse = resolve));
  const { capture, signIn, requests, clock } = await useInternationalSite([
    { accessToken: 'a', refreshToken: 'r', expiresIn: 3600 },
    late,
    { accessToken: 'b', refreshToken: 's', expiresIn: 3600 },
  ]);
  await signIn();
  clock.now = 3_600_000;
  const token = capture().accessToken();
  await eventually(() => requests.length).toBe(3);
  await capture().logout();
  await signIn();
  refuse({ status: 400 });
  expect(await token).toBe('b');
  expect(await capture().accessToken()).toBe('b');
});

it('ends a sign-in that the user does not finish', async () => {
  const { capture } = await useInternationalSite([]);
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const wait = (): void => void vi.advanceTimersByTime(10 * 60_000);
  await expect(capture().signIn(wait, new AbortController().signal)).rejects.toThrow('in time');
});

it('signs an identity out of an international site, even after it has left', async () => {
  const token = { accessToken: 'a', refreshToken: 'r', expiresIn: 3600 };
  const { capture, signIn, requests } = await useInternationalSite([token]);
  await signIn();
  const file = path.join(captureKpwLocalOperation().env.KPW_CONFIG_DIR!, 'host-account');
  expect(readFileSync(file, 'utf8')).not.toContain('accessToken');
  const logout = capture().captureLogout();
  signInKpwUser();
  expect(await capture().status()).toEqual({ authenticated: false });
  await logout();
  expect(requests.at(-1)).toEqual({
    path: '/oauth2/revokeToken',
    clientId: 'client',
    accessToken: 'a',
  });
  expect(existsSync(file)).toBe(false);
});

const page = 'https://login.tamblo.test/oauth2/auth';
const wanted = 'org_type=all_with_personal';

it.each([
  [page, `${page}?${wanted}`],
  [`${page}?a=1&#b#c`, `${page}?a=1&${wanted}#b#c`],
  [`${page}?a=1`, `${page}?a=1&${wanted}`],
  [`${page}?${wanted}`, `${page}?${wanted}`],
  [`${page}?${wanted}&${wanted}`, undefined],
  [`${page}?org_type=one`, undefined],
  [page.replace('login', 'me@login'), undefined],
  [`${page}/x`, undefined],
  ['https://example.com/oauth2/auth', undefined],
  ['x', undefined],
])('opens for %s the page %s', (address, expected) => {
  expect(appendAllWithPersonalOrgType(address)).toBe(expected);
});
