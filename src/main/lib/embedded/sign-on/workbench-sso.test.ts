import type { EmbeddedFrame, Page, SiteStorage, SiteVisit } from '#platform/shell/api.ts';
import type { GuestCookie } from '#platform/shell/guests/api.ts';
import { MCP_APP_PATH } from '#shared/embedded-apps/mcp-app-frames.ts';
import { silentLogger } from '#shared/logger.ts';
import { expect, it } from 'vitest';
import { TrustedUrlPolicyService } from '../workbenches/packages/frame-declarations.ts';
import { AuthenticatedFrameRecoveryService } from './frame-recovery.ts';
import {
  type AuthenticatedFrameRoute,
  AuthenticatedFrameRoutes,
  findAuthenticatedFrameRoute,
} from './frame-routes.ts';
import { WorkbenchCookiePartitionPolicy } from './session-cookies.ts';
import { WorkbenchSsoService } from './workbench-sso.ts';

const origin = 'https://office.test';
const start = `${origin}/start`;

function createSso(visit?: (url: string) => Promise<SiteVisit>) {
  const visits: string[] = [];
  const cookies: GuestCookie[] = [
    { name: 'sid', value: '1', domain: 'office.test', path: '/', secure: true, httpOnly: true },
  ];
  const storage: SiteStorage = {
    cookies: async () => cookies,
    setCookie: async () => {},
    removeCookie: async () => {},
    shareWithFrames: async () => {},
    clear: async () => {},
    clearCookies: async () => {},
    async visit(url) {
      visits.push(url);
      return visit?.(url) ?? { status: 200, responses: [{ url, setCookie: [] }] };
    },
  };
  const sso = new WorkbenchSsoService({
    policy: new TrustedUrlPolicyService([origin]),
    partitions: new WorkbenchCookiePartitionPolicy(),
    signIn: async () => {},
    track: () => {},
    log: silentLogger,
  });
  const { signal } = new AbortController();
  const ensure = (url = start, authGeneration = 1) =>
    sso.ensureAuthenticatedSession(url, storage, { authGeneration, signal, diagnosticId: 'one' });
  return { sso, storage, visits, cookies, ensure };
}

it('joins equal requests, and begins a new session for each identity', async () => {
  let running = 0;
  const { ensure, visits } = createSso(async (url) => {
    running += 1;
    expect(running).toBe(1);
    await Promise.resolve();
    running -= 1;
    return { status: 200, responses: [{ url, setCookie: [] }] };
  });
  const results = await Promise.all([ensure(), ensure(`${start}?ticket=secret`), ensure(start, 2)]);
  expect(results).toEqual(Array(3).fill({ success: true, origin, sessionEstablished: true }));
  expect(visits).toEqual([start, start]);
});

it.each([
  ['an address that is not allowed', 'https://else.test/', {}, 'URL_NOT_ALLOWED'],
  ['an address without encryption', 'http://office.test/', {}, 'INVALID_URL'],
  ['a refusal', start, { status: 403 }, 'SSO_REQUEST_FAILED'],
  ['a login page', start, { end: 'https://login.test/form' }, 'SSO_SIGN_IN_REQUIRED'],
])('reports %s', async (_case, url, answer: { status?: number; end?: string }, errorCode) => {
  const { status = 200, end = start } = answer;
  const { ensure } = createSso(async () => ({
    status,
    responses: [{ url: end, setCookie: [] }],
  }));
  expect(await ensure(url)).toEqual({ success: false, errorCode });
});

it('reuses a session until a cookie is demanded that it has not', async () => {
  const { sso, storage, ensure, cookies } = createSso();
  const canReuse = () => sso.canReuseAuthenticatedSessions([start], storage, 'one');
  await ensure();
  expect(await canReuse()).toBe(true);
  sso.recordRecoveryRequirement(storage, start, { name: 'extra' });
  expect(await canReuse()).toBe(false);
  expect(await ensure()).toEqual({ success: false, errorCode: 'SSO_COOKIE_RECOVERY_INCOMPLETE' });
  cookies.push({ ...cookies[0]!, name: 'extra' });
  await ensure();
  expect(await canReuse()).toBe(true);
});

const frame = (url: string, parent: EmbeddedFrame | null = null): EmbeddedFrame => ({
  id: url,
  url,
  parent,
  isGone: false,
  evaluate: async () => undefined,
});

function createRecovery() {
  const routes = new AuthenticatedFrameRoutes();
  const told: [string, string][] = [];
  const { sso, storage, visits } = createSso();
  const recovery = new AuthenticatedFrameRecoveryService({
    routes,
    sso,
    notify: ({ routeId }, { state }) => void told.push([routeId, state]),
    getIdentityFingerprint: () => 'ann',
    track: () => {},
    log: silentLogger,
  });
  const page = {} as Page;
  const addRoute = (routeId: string, source?: AuthenticatedFrameRoute['declaredSource']) => {
    const route: AuthenticatedFrameRoute = {
      key: routeId,
      routeId,
      serverName: 'desk',
      sessionId: 'one',
      page,
      policy: { policyId: 'office', origins: new Set([origin]), sessions: [start] },
      storage,
      authGeneration: recovery.authGeneration,
      declaredSource: source,
    };
    routes.add(route);
    return route;
  };
  return { routes, recovery, told, visits, page, addRoute };
}

it('recovers once for all views of a policy, and tells each one that is still open', async () => {
  const { recovery, told, visits, routes, addRoute } = createRecovery();
  const [first, second] = [addRoute('1'), addRoute('2')];
  const ask = (route: AuthenticatedFrameRoute) => recovery.recover(route, { sourceOrigin: origin });
  const asked = [ask(first), ask(second), ask(first)];
  routes.release(second);
  await Promise.all(asked);
  expect(visits).toEqual([start]);
  expect(told).toEqual([
    ['1', 'recovering'],
    ['2', 'recovering'],
    ['1', 'recovered'],
  ]);
  recovery.invalidateAuthContext('test');
  expect(told.slice(3)).toEqual([['1', 'failed']]);
  expect(routes.all()).toEqual([]);
});

it('finds the view around a frame, and lets no other view sign it in', () => {
  const { routes, page, addRoute } = createRecovery();
  const route = addRoute('1');
  const outer = frame(`mcp-app://a${MCP_APP_PATH}?server=desk&route=1`);
  const nested = frame(`${origin}/inner`, frame('about:blank', outer));
  const find = (from: EmbeddedFrame, asked = origin) =>
    findAuthenticatedFrameRoute(from, page, asked, routes);
  expect(find(nested)).toBe(route);
  expect(find(nested, 'https://else.test')).toBeUndefined();
  expect(find(frame(origin, frame(outer.url.replace('desk', 'other'))))).toBeUndefined();
  expect(find(frame(origin))).toBeUndefined();

  const view = frame('nkapp://app/main/index.html', outer);
  const source = { isCurrent: () => true, isFrame: ({ url }: EmbeddedFrame) => url === view.url };
  const declared = addRoute('2', source);
  expect(find(frame(origin, view))).toBe(declared);
  // The nearest view decides, even if one further out would allow the site.
  declared.policy = { ...declared.policy, origins: new Set() };
  expect(find(frame(origin, view))).toBeUndefined();
});
