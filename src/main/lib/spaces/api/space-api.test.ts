import { expect, it } from 'vitest';
import { ServiceEndpoints } from '#main/lib/config/endpoints/service-endpoints.ts';
import { silentLogger } from '#shared/logger.ts';
import { AppProfileFacade } from '#shared/profile/app-profile.ts';
import { serviceOrigins } from '#shared/profile/origins.ts';
import { profileDefinition } from '#shared/profile/profile-definition.ts';
import { spaceDrivePath } from '#shared/spaces/drive-paths.ts';
import { openTestSpaces } from '../test/open-spaces.ts';
import { getCollaborationApiBaseUrl } from './api-address.ts';
import { getSpaceDevSession } from './dev-session.ts';
import { projectEdgeHttpFailure, readBoundedFailureText } from './http-failures.ts';

const device = { NUVIKWORK_BASE_URL: 'https://device.test' };

it('answers for the signed-in account only, and returns refusals', async () => {
  const { spaceApi: api, backend, scope, space } = await openTestSpaces();
  const path = `/space/v1/spaces/${space.id}`;
  const request = { method: 'GET', path } as const;
  expect(await api.requestSpaceApi(scope, request)).toMatchObject({
    ok: true,
    status: 200,
    data: { name: 'Fair' },
  });
  const missing = await api.requestSpaceApi(scope, { ...request, path: '/space/v1/spaces/none' });
  expect(missing).toMatchObject({ ok: false, status: 404, data: { code: 'not_found' } });
  const { length } = backend.faultInjector.received;
  for (const other of [
    { ...scope, userId: 'user-robin' },
    { ...scope, orgId: '' },
  ])
    await expect(api.requestSpaceApi(other, request)).rejects.toMatchObject({
      status: 409,
      trpcDetails: { spaceCode: 'identity_changed', httpStatus: '409' },
    });
  expect(backend.faultInjector.received).toHaveLength(length);
});

it('sends nothing that leads out of a space', async () => {
  const { spaceApi: api, backend, scope } = await openTestSpaces();
  const { length } = backend.faultInjector.received;
  for (const id of ['.', '..']) {
    const path = `${spaceDrivePath(id)}/entries`;
    await expect(api.requestSpaceApi(scope, { method: 'GET', path })).rejects.toMatchObject({
      code: 'invalid_request',
    });
  }
  expect(backend.faultInjector.received).toHaveLength(length);
});

it('drops an answer that arrives for the next account', async () => {
  const { spaceApi: api, backend, scope, space, signInAs } = await openTestSpaces();
  const path = `/space/v1/spaces/${space.id}`;
  const answer = backend.faultInjector.hold({ path });
  const failure = api
    .requestSpaceApi(scope, { method: 'GET', path })
    .catch((error: unknown) => error);
  await expect.poll(() => backend.faultInjector.received.at(-1)?.path).toBe(path);
  await signInAs('robin-harbour');
  answer();
  expect(await failure).toMatchObject({ code: 'identity_changed' });
});

it.each([
  ['the website that the sign-in is bound to', serviceOrigins.api, {}, serviceOrigins.account],
  ['the sign-in itself', 'https://own.test', {}, 'https://own.test'],
  ['the sign-in, if the user has another website', serviceOrigins.api, device, serviceOrigins.api],
  ['the device, before anybody signs in', undefined, device, device.NUVIKWORK_BASE_URL],
  ['the product', undefined, {}, serviceOrigins.account],
])('sends requests to %s', (_, apiOrigin, environment, expected) => {
  const profile = new AppProfileFacade();
  profile.bootstrap(profileDefinition);
  const endpoints = new ServiceEndpoints({
    profile,
    readDeviceEnvironment: () => environment,
    processEnvironment: {},
    log: silentLogger,
  });
  endpoints.setSessionOriginOverride(apiOrigin);
  const address = getCollaborationApiBaseUrl({
    accounts: { getOpenApiSessionContext: () => ({ authRealm: 'standard', apiOrigin }) },
    endpoints,
    bindings: () => profile.auth.browserSessionBindings(),
  });
  expect(address).toBe(expected);
});

it('lets no file replace the account of a packaged application', () => {
  const environment = { NUVIKWORK_SPACE_DEV_SESSION: '/missing.json' };
  expect(getSpaceDevSession(environment, { isPackaged: true })).toBeUndefined();
  expect(() => getSpaceDevSession(environment, { isPackaged: false })).toThrow('ENOENT');
});

const page = '<h1>Denied by</h1> <b>http_custom</b><p>RuleID: 123, RequestID 0123456789abcdef-01';

it.each([
  [403, 'ulvo ', { edgeBlocked: true, edgePhase: 'http_custom', edgeRuleId: '123' }],
  [502, 'ulvo', { edgeBlocked: false }],
  [403, 'nginx', { edgeBlocked: false }],
])('tells from a page with status %i of "%s" whether a firewall has answered', (...test) => {
  const [status, server, expected] = test;
  const headers = new Headers({ server, 'content-type': 'text/html; charset=utf-8' });
  const failure = projectEdgeHttpFailure({ status, headers }, page);
  expect(failure).toMatchObject({ contentType: 'text/html', ...expected });
  expect(failure.requestId).toBe(expected.edgeBlocked ? '0123456789abcdef-01' : undefined);
  headers.set('request-id', 'from-header');
  expect(projectEdgeHttpFailure({ status, headers }, page).requestId).toBe('from-header');
});

it('reads only the beginning of an endless failure, and nothing after an abort', async () => {
  const endless = () =>
    new Response(
      new ReadableStream({ pull: (stream) => stream.enqueue(Buffer.from('é'.repeat(1000))) }),
    );
  const { text, truncated } = await readBoundedFailureText(endless());
  expect([text.length, truncated]).toEqual([8192, true]);
  expect(await readBoundedFailureText(endless(), AbortSignal.abort())).toEqual({
    text: '',
    truncated: false,
  });
  expect((await readBoundedFailureText(new Response('short'))).text).toBe('short');
});
