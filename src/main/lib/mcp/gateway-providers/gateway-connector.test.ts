import { writeFileSync } from 'node:fs';
import type { IncomingMessage, ServerResponse } from 'node:http';
import path from 'node:path';
import { text } from 'node:stream/consumers';
import { expect, onTestFinished, test } from 'vitest';
import { startTestBackend } from '#services/local-backend/test-backend.ts';
import type { LocalIdentityStatus } from '#main/auth/local-identity/local-identity-service.ts';
import { fixedToken, NuvikWorkApiSession } from '#main/auth/api/api-session.ts';
import { captureLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { BusinessAdmission } from '#main/lib/system/lifecycle/business-admission.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { mcpServerConfigSchema } from '#shared/mcp/server-config.ts';
import { connectorGatewayEnvironments } from '#shared/profile/manifest/connector-gateways.ts';
import { serviceOrigins } from '#shared/profile/origins.ts';
import { startServer } from '#test/http-servers.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { createConnectorAccessPolicySnapshot } from '../access/access-policy.ts';
import { apiConnectorToMarketMcpServers } from '../markets/definitions/api-connector.ts';
import { startHttpEchoServer } from '../test/http-echo-server.ts';
import { startTestRuntime } from '../test/runtime.ts';
import { createGatewayProviders } from './gateway-providers.ts';
import { ComposioClient } from './hosted/composio-client.ts';
import { ComposioConnectorServiceImpl } from './hosted/composio-connectors.ts';
import { ComposioRuntime } from './hosted/composio-runtime.ts';
import { HubRequests } from './hosted/hub-requests.ts';
import { readMarketMcpInstallDefinition } from './hosted/install-config.ts';
import { createGatewayProfiles } from './definitions/profiles.ts';

const context = { code: 'work', assertCurrent: () => {} };

/** Starts a provider with an MCP server, behind the local back end's gateway. */
async function startGateway() {
  const upstream = await startHttpEchoServer();
  const tokenRequests: URLSearchParams[] = [];
  let tokenStatus = 200;
  const respond = async (request: IncomingMessage, response: ServerResponse): Promise<void> => {
    const url = new URL(request.url ?? '', 'http://provider');
    if (url.pathname === '/authorize') {
      const back = new URL(url.searchParams.get('redirect_uri')!);
      back.searchParams.set('state', url.searchParams.get('state')!);
      back.searchParams.set('iss', 'https://provider.example');
      back.searchParams.set('code', `for-${url.searchParams.get('client_id')}`);
      response.writeHead(302, { location: back.href }).end();
      return;
    }
    tokenRequests.push(new URLSearchParams(await text(request)));
    const token = {
      access_token: 'open',
      refresh_token: `r${tokenRequests.length}`,
      expires_in: 3600,
    };
    response.writeHead(tokenStatus, { 'content-type': 'application/json' });
    response.end(JSON.stringify(tokenStatus === 200 ? token : { error: 'refused' }));
  };
  const port = await startServer((request, response) => void respond(request, response));
  const folder = temporaryDirectory();
  const provider = `http://127.0.0.1:${port}`;
  const oauth = {
    authorizationUrl: `${provider}/authorize`,
    tokenUrl: `${provider}/token`,
    clientId: 'gateway',
    clientSecret: 'kept in the back end',
  };
  const headers = { authorization: 'Bearer open' };
  const connectors = [
    { id: 'notes', upstream: upstream.url, oauth },
    { id: 'composio', upstream: upstream.url, headers, toolkits: [{ slug: 'mail', name: 'Mail' }] },
  ];
  writeFileSync(path.join(folder, 'connector-gateway.json'), JSON.stringify(connectors));
  const backend = await startTestBackend({ folder });
  onTestFinished(() => backend.close());
  const fetch: typeof globalThis.fetch = (input, init) => {
    const url = new URL(input instanceof Request ? input.url : input);
    return (url.hostname.endsWith('.test') ? backend.fetch : globalThis.fetch)(input, init);
  };
  return {
    upstream,
    backend,
    fetch,
    tokenRequests,
    refuseTokens: (status: number) => (tokenStatus = status),
  };
}

async function startConnector() {
  const gateway = await startGateway();
  const { backend, fetch } = gateway;
  let accountToken: string | null = backend.signIn().accessToken;
  const renewAccount = () => (accountToken = backend.signIn().accessToken);
  const runtime = await startTestRuntime({
    fetch,
    openSignInPage: async (url) => {
      const follow = async (address: string): Promise<void> => {
        const response = await fetch(address, { redirect: 'manual' });
        const location = response.headers.get('location');
        if (location) await follow(location);
      };
      await follow(url);
    },
  });
  const profiles = createGatewayProfiles({ environments: connectorGatewayEnvironments });
  const providers = createGatewayProviders({
    runtime: runtime.runtime,
    profiles: () => profiles,
    accounts: {
      getLocalIdentityStatus: () => ({ scope: captureLocalIdentityScope() }) as LocalIdentityStatus,
      getAccessToken: () => accountToken,
      ensureFreshAccessToken: async () => accountToken,
      recoverAccessTokenFromUnauthorized: async () => renewAccount(),
    },
    getApiBaseUrl: () => serviceOrigins.api,
    environment: () => ({}),
    fetch,
    log,
  });
  onTestFinished(runtime.runtime.authorizations.register(providers.authorizer));
  const hub = new HubRequests({
    baseUrl: serviceOrigins.api,
    createSession: (config) =>
      new NuvikWorkApiSession({
        config,
        fetchImpl: fetch,
        resolveAuthManager: () => fixedToken(accountToken!),
      }),
    getClientHeaders: () => ({}),
  });
  const definition = await readMarketMcpInstallDefinition('gateway.notes', 'notes', context, {
    hub,
    readPublicConnectorDetail: async () => ({ name: 'Notes' }),
    apiConnectorToMarketMcpServers: (connector, source) =>
      apiConnectorToMarketMcpServers(connector, source, { isHubDefinition: true, log }),
  });
  const config = mcpServerConfigSchema.parse(definition.defaultConfig);
  runtime.runtime.identityConnectorConfigOwner.createCustom(runtime.scope!, 'notes', config);
  return {
    ...runtime,
    gateway,
    providers,
    hub,
    expireAccount: () => (accountToken = 'expired'),
    endAccountSession: () => (accountToken = null),
    renewAccount,
  };
}

test('a gateway connector signs in at its provider, and parallel calls renew an expired token once', async () => {
  const { waitFor, runtime, scope, gateway, providers, openSession, expireAccount } =
    await startConnector();
  await waitFor('notes', 'needs-auth');
  expect(await runtime.pool.startAuth(scope!, 'notes')).toBe(true);
  await waitFor('notes', 'connected');
  expect(Object.fromEntries(gateway.tokenRequests[0]!)).toMatchObject({
    code: 'for-gateway',
    client_secret: 'kept in the back end',
  });

  const { connectorId } = runtime.identityConnectorConfigOwner.byName(scope!, 'notes')!;
  const token = runtime.credentials.get(scope!, connectorId);
  expect(token).toMatchObject({ accessToken: 'open', clientId: 'desktop' });
  providers.tokens.store('notes', { ...token!, accessToken: 'old', expiresAt: Date.now() - 1 });
  expireAccount();
  const session = openSession();
  const call = () =>
    session.request('tools/call', { name: 'notes__echo', arguments: { text: 'hello' } });
  const answers = await Promise.all([call(), call(), call()]);
  for (const answer of answers) expect(answer).toContain('hello');
  expect(gateway.tokenRequests.slice(1).map((form) => form.get('refresh_token'))).toEqual(['r1']);

  const hasToken = () => providers.tokens.captureAuthorization('notes').tokenFingerprint !== null;
  expect(hasToken()).toBe(true);
  runtime.identityConnectorConfigOwner.mutateSync(scope!, ({ connectors }) => {
    connectors[0]!.config.url = 'https://elsewhere.example/mcp';
  });
  expect(hasToken()).toBe(false);
});

test('a provider that is unavailable costs no sign-in, and one that refuses the renewal does', async () => {
  const { waitFor, runtime, scope, gateway, providers, openSession } = await startConnector();
  await waitFor('notes', 'needs-auth');
  await runtime.pool.startAuth(scope!, 'notes');
  await waitFor('notes', 'connected');
  const { connectorId } = runtime.identityConnectorConfigOwner.byName(scope!, 'notes')!;
  const token = runtime.credentials.get(scope!, connectorId);
  const session = openSession();
  const call = () =>
    session.request('tools/call', { name: 'notes__echo', arguments: { text: 'hello' } });
  gateway.refuseTokens(503);
  providers.tokens.store('notes', { ...token!, expiresAt: Date.now() - 1 });
  expect(await call()).toContain('could not be renewed');
  expect(runtime.pool.get(scope!, 'notes')?.status).toBe('connected');
  gateway.refuseTokens(400);
  expect(await call()).toContain('authorization has expired');
  await waitFor('notes', 'needs-auth');
  expect(runtime.credentials.get(scope!, connectorId)).toBeUndefined();
});

test('a connector that lost the account with a call is back when the user has signed in again', async () => {
  const { waitFor, runtime, scope, openSession, setPaused, endAccountSession, renewAccount } =
    await startConnector();
  await waitFor('notes', 'needs-auth');
  await runtime.pool.startAuth(scope!, 'notes');
  await waitFor('notes', 'connected');
  endAccountSession();
  const call = { name: 'notes__echo', arguments: { text: 'hello' } };
  expect(await openSession().request('tools/call', call)).toContain('"isError":true');
  setPaused(true);
  renewAccount();
  setPaused(false);
  await waitFor('notes', 'connected');
  expect(await openSession().request('tools/call', call)).toContain('hello');
});

test('a repeated sign-in that fails costs no token', async () => {
  const { waitFor, runtime, scope, gateway } = await startConnector();
  await waitFor('notes', 'needs-auth');
  await runtime.pool.startAuth(scope!, 'notes');
  await waitFor('notes', 'connected');
  gateway.refuseTokens(503);
  await expect(runtime.pool.startAuth(scope!, 'notes')).rejects.toThrow('exchange');
  await waitFor('notes', 'connected');
  const { connectorId } = runtime.identityConnectorConfigOwner.byName(scope!, 'notes')!;
  expect(runtime.credentials.get(scope!, connectorId)?.accessToken).toBe('open');
});

test('a token that the provider refuses is forgotten, and the user is asked to sign in', async () => {
  const { waitFor, runtime, scope, gateway, openSession } = await startConnector();
  await waitFor('notes', 'needs-auth');
  await runtime.pool.startAuth(scope!, 'notes');
  await waitFor('notes', 'connected');
  gateway.upstream.changePassword();
  const call = { name: 'notes__echo', arguments: { text: 'hello' } };
  expect(await openSession().request('tools/call', call)).toContain('"isError":true');
  await waitFor('notes', 'needs-auth');
  const { connectorId } = runtime.identityConnectorConfigOwner.byName(scope!, 'notes')!;
  expect(runtime.credentials.get(scope!, connectorId)).toBeUndefined();
  expect(gateway.tokenRequests).toHaveLength(1);
});

test('the hosted applications are reached through one connector and described to the model', async () => {
  const { runtime, scope, gateway, hub, openSession } = await startConnector();
  const applications = new ComposioRuntime({
    environment: () => ({}),
    identityParts: () => ['owner'],
    onConfigurationChanged: () => {},
    log,
  });
  const client = new ComposioClient({
    runtime: applications,
    pool: runtime.pool,
    store: runtime.identityConnectorConfigOwner,
    accounts: () => account,
    admission: new BusinessAdmission(),
    getScope: () => scope,
    reloadAdmittedMcpAdaptor: (current) => runtime.reloadAdmittedMcpAdaptor(current),
  });
  let isSameAccount = true;
  const account = {
    isAuthenticated: () => true,
    captureAuthOperationIdentity: () => () => isSameAccount,
  };
  onTestFinished(runtime.setHostedApplications(() => applications.listApplications()));
  const service = new ComposioConnectorServiceImpl({
    hub,
    runtime: applications,
    accessPolicy: () => createConnectorAccessPolicySnapshot({ mode: 'unrestricted' }),
    getAccounts: () => account,
  });
  const [offered] = await service.list(context);
  expect(offered).toMatchObject({ displayName: 'Mail', installed: false });
  await service.install(offered!.id, context);
  const [installed] = await service.list(context);
  expect(installed).toMatchObject({ installed: true, enabled: true });
  expect(await client.refreshComposioConfiguration()).toBe(true);
  expect(gateway.upstream.requests.at(-1)?.headers).toMatchObject({
    'x-composio-toolkits': 'mail',
  });
  const tools = await openSession().request('tools/list');
  expect(tools).toContain('Composio installed and enabled application snapshot');
  expect(await client.reinitializeComposioRuntime()).toBe(true);

  await service.setEnabled(installed!.installId!, false);
  expect(await client.refreshComposioConfiguration()).toBe(true);
  expect(runtime.pool.get(scope!, 'composio')).toBeUndefined();
  expect(await client.reinitializeComposioRuntime()).toBe(false);
  isSameAccount = false;
  expect(await client.refreshComposioConfiguration()).toBe(false);
});
