import { expect, it } from 'vitest';
import type { SpaceResponse } from '#shared/spaces/route-request.ts';
import type { SpaceApi, SpaceRequest } from '../api/space-api.ts';
import { openTestSpaces } from '../test/open-spaces.ts';
import { PersonalAssistantConnectorService } from './assistant-connectors.ts';
import { SpaceAuthorizationWindows } from './authorization-windows.ts';
import { saveSpaceMarketConnectorPersonalKey } from './market-key.ts';
import { PersonalAssistant } from './personal-assistant.ts';
import { requestSpaceTambloConnection } from './tamblo-connection.ts';

const scope = { userId: 'user', orgId: 'org' };

/** Stands in for services that the local back end does not have. */
function apiWith(answer: (request: SpaceRequest) => unknown, status = 200) {
  const requests: SpaceRequest[] = [];
  const requestSpaceApi: SpaceApi['requestSpaceApi'] = async (_scope, request) => {
    requests.push(request);
    return { ok: status < 300, status, data: answer(request) } satisfies SpaceResponse;
  };
  return { requests, requestSpaceApi, assertSpaceScope() {} };
}

it.each([
  [200, { configured: true }, true],
  [200, { configured: false }, false],
  [400, { configured: true }, false],
])('reports a key that was answered with %i and %o', async (status, answer, configured) => {
  const api = apiWith(() => answer, status);
  const input = { scope, connectorId: 'a/b', origin: 'org', credentials: { key: '1' } } as const;
  const saved = await saveSpaceMarketConnectorPersonalKey(api, input, { assertCallerCurrent() {} });
  expect(saved).toEqual({ status, configured });
  expect(api.requests[0]).toMatchObject({
    method: 'PATCH',
    path: '/biz/user/v1/skill-hub/connectors/a%2Fb/credentials?origin=org',
    body: { key: '1' },
  });
});

it('names a key that never arrived, unless the page has gone', async () => {
  const api = apiWith(() => {
    throw new TypeError('fetch failed');
  });
  const input = { scope, connectorId: 'a', origin: 'public', credentials: {} } as const;
  let isCurrent = true;
  const assertCallerCurrent = (): void => {
    if (!isCurrent) throw new Error('gone');
  };
  const save = () => saveSpaceMarketConnectorPersonalKey(api, input, { assertCallerCurrent });
  await expect(save()).rejects.toMatchObject({
    trpcDetails: { spaceCode: 'connector-credentials-save-failed', httpStatus: '502' },
  });
  const leaving = save();
  isCurrent = false;
  await expect(leaving).rejects.toThrow('gone');
});

it('shows the address of a Tamblo account only to its owner', async () => {
  const connection = {
    connection_id: '7',
    provider: 'tamblo',
    provider_config_key: 'tamblo',
    tags: { end_user_id: 'user' },
    authorized_info: { user_email: 'alex@example.com' },
  };
  const look = async (change: object, code = 'SUCCESS') => {
    const data = { connection: { ...connection, ...change } };
    const input = { scope, operation: 'lookup', connectionId: '7' } as const;
    const answer = await requestSpaceTambloConnection(
      apiWith(() => ({ code, data })),
      input,
    );
    return [answer.ok, answer.data];
  };
  expect(await look({})).toEqual([true, 'alex@example.com']);
  expect(await look({ tags: { end_user_id: 'other' } })).toEqual([true, null]);
  expect(await look({ connection_id: '8' })).toEqual([true, null]);
  expect(await look({}, 'FAILED')).toEqual([false, null]);
});

function callerOf(id: number, isClosed = false) {
  return { page: { id }, window: { isClosed, page: { id } } };
}

/** Answers for a deployment with these integrations. Its sign-in lasts until it is aborted. */
function openConnectors(integrations: object[]) {
  const api = apiWith(({ path }) =>
    path.endsWith('connect-session') ? {} : { data: { integrations } },
  );
  return new PersonalAssistantConnectorService({
    ...api,
    assertPersonalAssistantAvailable() {},
    windows: {
      authorize: (_session, { signal } = {}) =>
        new Promise((_, reject) =>
          signal?.addEventListener('abort', () => reject(signal.reason), { once: true }),
        ),
    },
  });
}

it.each([
  [[{ provider: 'slack', unique_key: 'a' }], undefined],
  [[{ provider: 'wecom', unique_key: 'wecom-2' }], 'wecom-2'],
  [[{ provider: 'wecom', unique_key: '../x' }], 'wecom'],
])('finds the WeCom integration among %o', async (integrations, key) => {
  expect(await openConnectors(integrations).readWecomKey(scope, () => {})).toBe(key);
});

it('runs one authorisation under an id, which only its own page can cancel', async () => {
  const connectors = openConnectors([{ provider: 'wecom', unique_key: 'wecom' }]);
  const input = { action: 'authorize', scope, authorizationId: '1' } as const;
  const refusal = (code: string) => ({
    trpcDetails: { spaceCode: `assistant_connector_authorization_${code}` },
  });
  const closed = connectors.perform(input, callerOf(1, true));
  await expect(closed).rejects.toMatchObject(refusal('owner_mismatch'));
  const running = connectors.perform(input, callerOf(1)).catch((error: unknown) => error);
  await expect(connectors.perform(input, callerOf(1))).rejects.toMatchObject(refusal('conflict'));
  expect(() => connectors.cancelAuthorization(input, callerOf(2))).toThrow('owner_mismatch');
  const elsewhere = { ...input, scope: { ...scope, orgId: '' } };
  expect(() => connectors.cancelAuthorization(elsewhere, callerOf(1))).toThrow('owner_mismatch');
  connectors.cancelAuthorization(input, callerOf(1));
  expect(await running).toMatchObject({ name: 'AbortError' });
  const again = connectors.perform(input, callerOf(1), AbortSignal.abort());
  await expect(again).rejects.toThrow('aborted');
});

it('takes the connection from the page that the user has signed in on', async () => {
  const opened: URL[] = [];
  const shown: Promise<string>[] = [];
  const answerWith = (answer: Record<string, string>) =>
    new SpaceAuthorizationWindows({
      language: () => 'en',
      async openSignInPage(address) {
        const page = new URL(address);
        opened.push(page);
        const back = new URL(page.searchParams.get('redirect_uri')!);
        const forged = await fetch(`${back.href}?state=guessed&connection_id=forged`);
        expect(forged.status).toBe(404);
        const state = page.searchParams.get('state')!;
        back.search = new URLSearchParams({ state, ...answer }).toString();
        // The browser is still loading this when the application knows that the page is open.
        shown.push(fetch(back).then((response) => response.text()));
      },
    });
  const session = { authorize_url: 'https://connect.test/start?client=1' };
  const signIn = (answer: Record<string, string>) => answerWith(answer).authorize(session);
  expect(await signIn({ connection_id: '7' })).toBe('7');
  expect(opened[0]!.searchParams.get('client')).toBe('1');
  expect(await signIn({ error: 'access_denied' })).toBeNull();
  await expect(signIn({ error: 'server_error' })).rejects.toMatchObject({ status: 502 });
  const unsafe = answerWith({}).authorize({ authorize_url: 'http://connect.test' });
  await expect(unsafe).rejects.toThrow('must use https');
  expect(opened).toHaveLength(3);
  const titles = (await Promise.all(shown)).map((page) => /<h1>(.*)<\/h1>/.exec(page)?.[1]);
  const failed = 'You are not signed in yet';
  expect(titles).toEqual(['You are signed in', failed, failed]);
});

it('creates the personal assistant once, where the product has one', async () => {
  const { spaceApi: api, scope: owner } = await openTestSpaces();
  const recorded: object[] = [];
  const log = {
    record: (event: string, fields?: object) => void recorded.push({ event, ...fields }),
  };
  const openAssistant = (isEnabled: boolean) => {
    const profile = { policy: { flag: () => isEnabled } } as never;
    return new PersonalAssistant({ api, profile, log });
  };
  const assistant = openAssistant(true);
  const initialize = () =>
    assistant.request({
      scope: owner,
      operation: 'initialize',
      input: { name: 'Mo', userTitle: 'Alex' },
      idempotencyKey: crypto.randomUUID(),
    });
  const profile = () => assistant.request({ scope: owner, operation: 'profile' });
  expect((await profile()).data).toMatchObject({ status: 'NONE' });
  expect(await initialize()).toMatchObject({ ok: true });
  await expect.poll(async () => (await profile()).data).toMatchObject({ status: 'READY' });
  expect((await assistant.request({ scope: owner, operation: 'tasks' })).ok).toBe(true);
  const report = { loadId: '1', attempt: 2, durationMs: 5 };
  assistant.recordPersonalAssistantProfileLoad(owner, { ...report, result: 'recovered' });
  expect(recorded).toMatchObject([{ event: 'operation.result', outcome: 'completed', attempt: 2 }]);
  expect(() => openAssistant(false).request({ scope: owner, operation: 'profile' })).toThrow(
    'personal_assistant_unavailable',
  );
});
