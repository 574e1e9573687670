import { expect, it, vi } from 'vitest';
import { Lease } from '#main/lib/system/lease.ts';
import {
  authorizationCodeHttpError,
  AuthorizationCodes,
  type AuthorizedDocument,
  captureOpenPlatformWebSdkSource,
  readAuthorizationResponse,
} from './authorization-codes.ts';
import { OpenPlatformHttpClient } from './http-client.ts';
import type { OpenPlatformSession } from './sessions.ts';

const origin = 'https://open.example';
const target = { appId: 'wiki', origin, name: 'Wiki' };
const refusal = { ok: false, code: 'TARGET_INVALID' };
const ask = { kind: 'authorization-code', requestId: '1' } as const;

/** Registers documents of a page "page". The test decides how the platform answers. */
function start(answer: (url: string, signal: AbortSignal) => Promise<Response>) {
  const http = new OpenPlatformHttpClient({
    origin,
    lease: new Lease(),
    credential: async () => 'token',
    fetch: (url, init) => answer(url as string, init!.signal!),
  });
  const codes = new AuthorizationCodes({
    readOrigin: () => origin,
    openSession: () => ({ http }) as unknown as OpenPlatformSession,
  });
  const register = (documentId: string, more: Partial<AuthorizedDocument>) => {
    const release = vi.fn<() => void>();
    const known = { documentId, senderId: 'page', isCurrent: () => true, release };
    codes.registerStandardAppHttpDocument({ ...known, ...more });
    return release;
  };
  return { codes, register };
}

const issue = async () => Response.json({ code: 'secret', expires_in: 300 });

it('gives codes only to documents of the application, and tells them nothing else', async () => {
  const urls: string[] = [];
  const { codes, register } = start((url) => {
    urls.push(url);
    return issue();
  });
  const state = { isCurrent: true };
  register('own', { target, isCurrent: () => state.isCurrent });
  register('foreign', { target: { ...target, origin: 'https://other.example' } });
  register('plain', {});
  const available = { kind: 'authorization-code-available' } as const;
  expect(await codes.handle('page', 'own', available)).toBe(true);
  expect(await codes.handle('page', 'own', ask)).toEqual({
    ok: true,
    code: 'secret',
    expiresIn: 300,
  });
  expect(urls).toEqual([`${origin}/open-platform/v1/apps/wiki/authorization-code`]);
  const strangers = [
    ['other page', 'own'],
    ['page', 'foreign'],
    ['page', 'plain'],
    ['page', 'none'],
  ] as const;
  for (const [sender, documentId] of strangers) {
    expect(await codes.handle(sender, documentId, available)).toBe(false);
    expect(await codes.handle(sender, documentId, ask)).toEqual(refusal);
  }
  expect(codes.withAuthorizationCode('own', { a: 1 })).toEqual({
    a: 1,
    authorizationCode: true,
    authorizationApp: { appId: 'wiki', name: 'Wiki' },
  });
  expect(codes.withAuthorizationCode('foreign', { a: 1 })).toEqual({ a: 1 });
  state.isCurrent = false;
  expect(await codes.handle('page', 'own', ask)).toEqual(refusal);
  expect(urls).toHaveLength(1);
});

it('ends requests that are cancelled, and documents whose application is not allowed any more', async () => {
  const { codes, register } = start(
    (_url, signal) =>
      new Promise((_resolve, reject) => {
        signal.addEventListener('abort', () => reject(signal.reason));
      }),
  );
  const release = register('own', { target });
  const tester = { origin, assertCurrent() {} };
  const releaseTester = register('tester', { tester });
  expect(codes.withAuthorizationCode('tester', {})).toMatchObject({ authorizationTester: true });
  const cancelled = codes.handle('page', 'own', ask);
  const cancel = { kind: 'authorization-code-cancel', requestId: '1' } as const;
  expect(await codes.handle('other page', 'own', cancel)).toBe(false);
  expect(await codes.handle('page', 'own', cancel)).toBe(true);
  expect(await cancelled).toEqual(refusal);

  const revoked = codes.handle('page', 'tester', { ...ask, appId: 'wiki' });
  release.mockImplementationOnce(() => {
    throw new Error('busy');
  });
  const revoke = () => codes.revokeStandardAppAuthorization('wiki', origin);
  expect(revoke).toThrow('busy');
  expect(await revoked).toEqual(refusal);
  revoke();
  revoke();
  expect([release, releaseTester].map(({ mock }) => mock.calls.length)).toEqual([2, 1]);
});

it('reads small answers only, and knows the codes that belong to a status', async () => {
  const read = (body: string | null) => readAuthorizationResponse(new Response(body), undefined);
  const text = (length: number) => JSON.stringify('x'.repeat(length - 2));
  expect(await read(text(16_384))).toHaveLength(16_382);
  for (const body of [text(16_385), 'no JSON', null]) {
    await expect(read(body)).rejects.toThrow('invalid_response');
  }
  const codeOf = (status: number, code: string) =>
    authorizationCodeHttpError(status, { code }).code;
  expect(codeOf(403, 'authorization_incomplete')).toBe('authorization_incomplete');
  expect(codeOf(403, 'login_required')).toBe('http_error');
  expect(authorizationCodeHttpError(503, undefined).diagnostic).toMatchObject({ httpStatus: 503 });
});

it('recognises the page of a launched web application', () => {
  const launch = {
    launchId: 'launch',
    windowId: 'window',
    url: 'https://wiki.example/start#top',
    target,
    assertCurrent() {},
  };
  const launches = new Map([['launch', launch]]);
  const capture = (windowId: string, url: string) =>
    captureOpenPlatformWebSdkSource((id) => launches.get(id), 'launch', windowId, url);
  const source = capture('window', 'https://wiki.example/start#more');
  expect(source).toMatchObject({ appId: 'wiki', revision: 'launch' });
  expect(capture('other', launch.url)).toBeUndefined();
  expect(capture('window', 'https://user@wiki.example/start')).toBeUndefined();
  expect(source?.matchesDocument('https://wiki.example/other')).toBe(false);
  launches.set('launch', { ...launch });
  expect(() => source?.assertCurrent()).toThrow('caller_changed');
});
