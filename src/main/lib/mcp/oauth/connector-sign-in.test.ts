import { expect, onTestFinished, test, type TestContext, vi } from 'vitest';
import { createTranslator } from '#shared/locale/translate.ts';
import { describeServer } from '#shared/mcp/describe-server.ts';
import type { StoredServerConfig } from '#shared/mcp/server-config.ts';
import { eventually } from '#test/eventually.ts';
import { browse } from '../test/browser.ts';
import { startHttpEchoServer } from '../test/http-echo-server.ts';
import { startOidcEchoServer } from '../test/oidc-echo-server.ts';
import { startTestRuntime, type TestRuntime, testSecrets } from '../test/runtime.ts';
import { oauthFlowTimeoutMs } from './identity-binding.ts';

const name = 'remote';
const openSignInPage = async (url: string): Promise<void> => void browse(url).catch(() => {});

/** Adds a connector to a server that requires a sign-in. */
async function addConnector(
  context: TestContext,
  openPage = openSignInPage,
  fetch = globalThis.fetch,
) {
  const server = await startOidcEchoServer(context);
  const secrets = testSecrets();
  const test = await startTestRuntime({ openSignInPage: openPage, secrets, fetch });
  test.runtime.identityConnectorConfigOwner.createCustom(test.scope!, name, { url: server.url });
  await test.waitFor(name, 'needs-auth');
  return { ...test, server, secrets, ...operate(test) };
}

function operate({ runtime, scope }: Pick<TestRuntime, 'runtime' | 'scope'>) {
  const { pool, credentials, identityConnectorConfigOwner: store } = runtime;
  const { connectorId } = store.byName(scope!, name)!;
  const client = () => pool.get(scope!, name)!;
  return {
    client,
    call: () => client().callTool('echo', {}, new AbortController().signal),
    signIn: () => pool.startAuth(scope!, name),
    token: () => credentials.get(scope!, connectorId),
    changeToken: (change: object) =>
      credentials.set(scope!, connectorId, { ...credentials.get(scope!, connectorId)!, ...change }),
    edit: (change: StoredServerConfig) =>
      store.mutateSync(scope!, ({ connectors }) => Object.assign(connectors[0]!.config, change)),
  };
}

test('a sign-in ignores callbacks that do not belong to it', async (context) => {
  const forged: number[] = [];
  const { signIn, client } = await addConnector(context, async (url) => {
    const callback = new URL(new URL(url).searchParams.get('redirect_uri')!);
    callback.search = '?code=forged&state=guessed';
    forged.push((await fetch(callback)).status);
    await openSignInPage(url);
  });
  expect(await signIn()).toBe(true);
  expect(forged).toEqual([404]);
  expect(client().status).toBe('connected');
});

test('a second sign-in replaces the first, and a switched-off connector can be signed out', async (context) => {
  const pages: string[] = [];
  const { runtime, scope, signIn, client, token, waitFor } = await addConnector(
    context,
    async (url) => void pages.push(url),
  );
  const first = signIn();
  await eventually(() => pages).toHaveLength(1);
  const second = signIn();
  expect(await first).toBe(false);
  await eventually(() => pages).toHaveLength(2);
  // A task that uses the connector meanwhile does not hide the sign-in.
  const route = { upstreamName: name, originalToolName: 'echo' };
  const { signal } = new AbortController();
  expect(await runtime.pool.callTool(scope!, route, {}, { signal })).toMatchObject({
    isError: true,
  });
  expect(client().status).toBe('authenticating');
  await openSignInPage(pages[1]!);
  expect(await second).toBe(true);
  expect(client()).toMatchObject({ status: 'connected', hasAuthToken: true });

  const { service, pool } = runtime;
  await service.setServerEnabled(scope!, name, false);
  await waitFor(name, 'disabled');
  await pool.clearAuth(scope!, name);
  expect(token()?.accessToken).toBe('');
});

test('a sign-in connects also while the server is still refusing the connection without one', async (context) => {
  let isHolding = false;
  let release: (() => void) | undefined;
  const { runtime, scope, signIn, client, token } = await addConnector(
    context,
    openSignInPage,
    async (...request) => {
      const response = await fetch(...request);
      if (!isHolding || response.status !== 401) return response;
      isHolding = false;
      await new Promise<void>((resolve) => (release = resolve));
      return response;
    },
  );
  await signIn();
  isHolding = true;
  const signedOut = runtime.pool.clearAuth(scope!, name);
  await eventually(() => release).toBeDefined();
  const signedIn = signIn();
  await eventually(() => token()?.accessToken).toBeTruthy();
  release?.();
  expect([await signedIn, await signedOut]).toEqual([true, undefined]);
  expect(client().status).toBe('connected');
});

test('a renewal that the end of the application interrupts is not lost', async (context) => {
  let isHolding = false;
  let release: (() => void) | undefined;
  const { signIn, call, token, changeToken, stop } = await addConnector(
    context,
    openSignInPage,
    async (...request) => {
      const response = await fetch(...request);
      if (!isHolding || !response.url.endsWith('/token')) return response;
      await new Promise<void>((resolve) => (release = resolve));
      return response;
    },
  );
  await signIn();
  changeToken({ expiresAt: Date.now() - 1 });
  const { refreshToken } = token()!;
  isHolding = true;
  call().catch(() => {});
  await eventually(() => release).toBeDefined();
  setTimeout(() => release?.(), 100);
  await stop();
  expect(token()!.refreshToken).not.toBe(refreshToken);
});

test('a repeated sign-in stays in sight when the server refuses the old token', async (context) => {
  const pages: string[] = [];
  const { runtime, scope, server, signIn, client, call, token, waitFor } = await addConnector(
    context,
    async (url) => {
      if (pages.push(url) === 1) await openSignInPage(url);
    },
  );
  await signIn();
  const again = signIn();
  await eventually(() => pages).toHaveLength(2);
  await server.forgetClient(token()!.clientId);
  await server.expire(token()!.accessToken);
  await expect(call()).rejects.toThrow('AUTH_REQUIRED');
  expect(client().status).toBe('authenticating');
  runtime.pool.cancelAuth(scope!, name);
  expect(await again).toBe(false);
  await waitFor(name, 'needs-auth');
});

test('a sign-in that the user never finishes ends without a failure', async (context) => {
  const { signIn, client } = await addConnector(context, async () => {});
  const clock = new AbortController();
  const timeout = vi
    .spyOn(AbortSignal, 'timeout')
    .mockImplementation((delay) =>
      delay === oauthFlowTimeoutMs ? clock.signal : new AbortController().signal,
    );
  onTestFinished(() => timeout.mockRestore());
  const finished = signIn();
  await eventually(() => client().status).toBe('authenticating');
  clock.abort(new DOMException('The operation was aborted due to timeout', 'TimeoutError'));
  expect(await finished).toBe(false);
  expect(client().status).toBe('needs-auth');
});

test('a server without a sign-in says so', async () => {
  const { url } = await startHttpEchoServer();
  const { runtime, scope, waitFor } = await startTestRuntime({ openSignInPage });
  runtime.identityConnectorConfigOwner.createCustom(scope!, name, { url });
  await waitFor(name, 'needs-auth');
  await expect(runtime.pool.startAuth(scope!, name)).rejects.toThrow('offers no sign-in');
  const { diagnosticFailure, status } = runtime.pool.get(scope!, name)!;
  expect({ status, message: diagnosticFailure?.message }).toEqual({
    status: 'needs-auth',
    message: expect.stringContaining('Check the access token'),
  });
});

test('a local server that does not start asks for no sign-in, even after an attempt', async () => {
  const { runtime, scope, waitFor } = await startTestRuntime({ openSignInPage });
  runtime.identityConnectorConfigOwner.createCustom(scope!, name, { command: 'missing-program' });
  await waitFor(name, 'failed');
  await expect(runtime.pool.startAuth(scope!, name)).rejects.toThrow('AUTH_NOT_ADAPTED');
  expect(runtime.pool.get(scope!, name)!.status).not.toBe('needs-auth');
  await waitFor(name, 'failed');
});

test('three calls with an expired token cause one refresh, also after a restart', async (context) => {
  const { server, secrets, signIn, call, token, stop } = await addConnector(context);
  expect(await signIn()).toBe(true);
  expect(server.events.splice(0)).toEqual(['registered', 'authorization_code']);

  await server.expire(token()!.accessToken);
  await Promise.all([call(), call(), call()]);
  expect(server.events.splice(0)).toEqual(['refresh_token']);

  await stop();
  const restarted = await startTestRuntime({ openSignInPage, secrets, openDatabase: () => {} });
  await restarted.waitFor(name, 'connected');
  const again = operate(restarted);
  again.changeToken({ expiresAt: Date.now() });
  await Promise.all([again.call(), again.call(), again.call()]);
  expect(server.events).toEqual(['refresh_token']);
});

test('an outage of the authorisation server does not ask for a new sign-in', async (context) => {
  const { server, signIn, call, client, changeToken } = await addConnector(context);
  await signIn();
  server.setOutage(true);
  changeToken({ expiresAt: Date.now() - 1 });
  await expect(call()).rejects.toThrow('could not be renewed for now');
  expect(client()).toMatchObject({ hasAuthToken: true });
  expect(client().status).not.toBe('needs-auth');
  server.setOutage(false);
  expect(await call()).toMatchObject({ content: [{ text: 'said' }] });
});

test('a sign-in reuses the client until the server has forgotten it', async (context) => {
  const { runtime, scope, server, signIn, client, token, waitFor } = await addConnector(context);
  await signIn();
  await runtime.pool.clearAuth(scope!, name);
  await waitFor(name, 'needs-auth');
  expect(client().hasAuthToken).toBe(false);
  expect(await signIn()).toBe(true);
  expect(server.events.splice(0).filter((event) => event === 'registered')).toHaveLength(1);

  await server.forgetClient(token()!.clientId);
  await server.expire(token()!.accessToken);
  await expect(operate({ runtime, scope }).call()).rejects.toThrow('AUTH_REQUIRED');
  expect(await signIn()).toBe(true);
  expect(server.events).toEqual(['registered', 'authorization_code']);
});

test('a client that the server refuses only after the consent is replaced too', async (context) => {
  let refusesLate = false;
  const openPage = async (url: string): Promise<void> => {
    if (!refusesLate) return openSignInPage(url);
    const { origin, searchParams } = new URL(url);
    const answer = { code: 'any', state: searchParams.get('state')!, iss: origin };
    void fetch(`${searchParams.get('redirect_uri')}?${new URLSearchParams(answer).toString()}`);
  };
  // Such a server shows its login page to every client.
  const { server, signIn, token } = await addConnector(context, openPage, async (input, init) =>
    new Request(input).url.includes('/auth?')
      ? new Response(null, { status: 302 })
      : fetch(input, init),
  );
  await signIn();
  await server.forgetClient(token()!.clientId);
  refusesLate = true;
  await expect(signIn()).rejects.toThrow('Failed to exchange code');
  expect(token()?.accessToken).not.toBe('');
  refusesLate = false;
  server.events.length = 0;
  expect(await signIn()).toBe(true);
  expect(server.events).toEqual(['registered', 'authorization_code']);
});

test('a token goes to no other server, and is gone when the address comes back', async (context) => {
  const { server, signIn, edit, waitFor, token } = await addConnector(context);
  await signIn();
  const stranger = await startHttpEchoServer();
  edit({ url: stranger.url });
  await waitFor(name, 'needs-auth');
  expect(stranger.requests.length).toBeGreaterThan(0);
  for (const { headers } of stranger.requests) expect(headers).not.toHaveProperty('authorization');
  expect(token()).toBeUndefined();
  edit({ url: server.url });
  await waitFor(name, 'needs-auth');
});

test('a sign-in that outlives its identity, connector or caller stores nothing', async (context) => {
  let interfere = (): void => {};
  const { runtime, scope, server, signIn, signInAs, client, token, edit, waitFor } =
    await addConnector(context, async (url) => {
      interfere();
      await openSignInPage(url);
    });
  interfere = () => runtime.pool.cancelAuth(scope!, name);
  expect(await signIn()).toBe(false);
  expect(client().status).toBe('needs-auth');
  interfere = () => edit({ scope: 'mcp' });
  expect(await signIn()).toBe(false);
  await waitFor(name, 'needs-auth');
  interfere = () => signInAs('bob');
  expect(await signIn()).toBe(false);
  signInAs('owner');
  expect(token()?.accessToken).toBe('');
  expect(server.events).not.toContain('refresh_token');
});

test('whoever adds a connector is told where its sign-in leads', async (context) => {
  const [server, other] = [await startOidcEchoServer(context), await startOidcEchoServer(context)];
  const pages: string[] = [];
  const { runtime, service, scope, waitFor } = await startTestRuntime({
    openSignInPage: async (page) => void pages.push(page),
  });
  const entry = { url: server.url, oauthBaseUrl: other.url };
  const { config } = service.customServers.inspectMcpDeeplink(scope!, name, entry);
  const shown = describeServer(config, createTranslator('en'));
  await service.createCustomMcpServer(scope!, name, config);
  await waitFor(name, 'needs-auth');
  void runtime.pool.startAuth(scope!, name).catch(() => {});
  await eventually(() => pages.length).toBe(1);
  expect(new URL(pages[0]!).origin).toBe(new URL(other.url).origin);
  expect(shown).toEqual({
    subject: server.url,
    details: [{ name: 'Signs you in at', value: other.url }],
  });
});
