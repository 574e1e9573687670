import { afterEach, beforeEach, expect, test } from 'vitest';
import type { NuvikWorkApiSession } from '#main/auth/api/api-session.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { serviceOrigins } from '#shared/profile/origins.ts';
import { errorMessage } from '#shared/errors.ts';
import { silentLogger as log } from '#shared/logger.ts';
import type {
  ConnectorCard,
  ConnectorInstallConfig,
  HubInstall,
} from '#shared/skill-hub/connector-records.ts';
import { skillHubPath } from '#shared/skill-hub/paths.ts';
import { startServer } from '#test/http-servers.ts';
import { installTestIdentity } from '#test/identity.ts';
import { createConnectorAccessPolicySnapshot } from '../../access/access-policy.ts';
import { ComposioConnectorServiceImpl } from './composio-connectors.ts';
import {
  composioIdentityUuid,
  composioMcpPath,
  ComposioRuntime,
  resolveGatewayUrl,
} from './composio-runtime.ts';
import { HubRequests } from './hub-requests.ts';
import { readPublicCliPackage, toInstallRecord } from './install-config.ts';
import { parseStatus, requestNangoData } from './nango.ts';

let signOut: Dispose;
beforeEach(() => (signOut = installTestIdentity()));
afterEach(() => signOut());

const context = { code: 'work', assertCurrent: () => {} };

const card = (slug: string): ConnectorCard => ({
  id: `id-${slug}`,
  server_key: `composio-${slug}`,
  connector_kind: 'composio',
});

const install = (slug: string, more: Partial<HubInstall> = {}): HubInstall => ({
  id: `install-${slug}`,
  resource_type: 'connector',
  resource_id: `id-${slug}`,
  ...more,
});

/** Starts the service against a hub that lists mail and notes, and on whose list an installed chat is missing. */
function startComposio() {
  const sent: string[] = [];
  let installs = [install('mail'), install('chat', { enabled: false })];
  let toolkit = 'notes';
  let blockedIds: string[] = [];
  let isSameAccount = true;
  const applied: unknown[] = [];
  const request = async ({
    method,
    path,
    query = {},
    json,
  }: Parameters<ReturnType<HubRequestsSession>['request']>[0]) => {
    const name = path.replace(`${skillHubPath}/`, '');
    sent.push(`${method} ${name}`);
    const answer = (data: unknown) => ({
      status: 200,
      headers: new Headers(),
      data,
      requestId: undefined,
    });
    if (name === 'connectors') {
      const cards = query.installed ? [card('mail'), card('chat')] : [card('mail'), card('notes')];
      const page = Number(query.page);
      return answer({ items: cards.slice(page - 1, page), pagination: { max_page: cards.length } });
    }
    if (name.endsWith('/install-config')) {
      return answer({ ...card('notes'), toolkit_slug: toolkit, gateway_path: composioMcpPath });
    }
    if (method === 'GET') return answer({ items: installs });
    const { enabled } = json as { enabled: boolean };
    const slug = method === 'POST' ? 'notes' : name.replace('installs/install-', '');
    installs = [
      ...installs.filter(({ id }) => id !== `install-${slug}`),
      install(slug, { enabled }),
    ];
    return answer(install(slug, { enabled }));
  };
  const runtime = new ComposioRuntime({
    environment: () => ({}),
    identityParts: () => ['owner'],
    onConfigurationChanged: () => applied.push(runtime.getConfiguration()?.config.headers),
    log,
  });
  const service = new ComposioConnectorServiceImpl({
    hub: new HubRequests({
      baseUrl: serviceOrigins.api,
      createSession: () => ({ request }),
      getClientHeaders: () => ({}),
    }),
    runtime,
    accessPolicy: () => createConnectorAccessPolicySnapshot({ mode: 'unrestricted', blockedIds }),
    getAccounts: () => accounts,
  });
  const accounts = { captureAuthOperationIdentity: () => () => isSameAccount };
  return {
    service,
    runtime,
    sent,
    applied,
    block: (...ids: string[]) => (blockedIds = ids),
    setToolkit: (slug: string) => (toolkit = slug),
    leaveAccount: () => (isSameAccount = false),
  };
}
type HubRequestsSession = () => Pick<NuvikWorkApiSession, 'request'>;

test('installed applications are listed and reached through one connector', async () => {
  const { service, runtime, applied } = startComposio();
  const views = await service.list(context);
  const shown = views.map((view) => [view.serverKey, view.enabled, view.marketVisible]);
  expect(shown).toEqual([
    ['composio-mail', true, true],
    ['composio-notes', false, true],
    ['composio-chat', false, false],
  ]);
  await service.install('id-notes', context);
  await service.setEnabled('install-mail', false);
  const user = { 'X-Composio-User-Id': composioIdentityUuid(['owner']) };
  expect(applied).toEqual([
    { ...user, 'X-Composio-Toolkits': 'mail' },
    { ...user, 'X-Composio-Toolkits': 'mail,notes' },
    { ...user, 'X-Composio-Toolkits': 'notes' },
  ]);
  expect(runtime.getInstall('install-mail')).toMatchObject({ enabled: false });
});

test('an answer about another application changes nothing', async () => {
  const { service, sent, setToolkit } = startComposio();
  setToolkit('mail');
  await expect(service.install('id-notes', context)).rejects.toThrow(
    'MCP_MARKET_RESOURCE_CONFLICT',
  );
  expect(sent).not.toContain('POST installs');
});

test('forbidden applications leave the runtime, and so does a changed account', async () => {
  const { service, runtime, block, leaveAccount } = startComposio();
  await service.list(context);
  block('mail');
  await service.setEnabled('install-mail', false);
  expect(runtime.getInstall('install-mail')).toBeUndefined();
  expect(await service.list(context)).toHaveLength(3);
  leaveAccount();
  await expect(service.list(context)).rejects.toThrow('IDENTITY_SCOPE_STALE');
});

test('an outdated list does not overwrite a newer change', () => {
  const { runtime } = startComposio();
  const expectedRevision = runtime.captureRevision();
  runtime.reset({ refreshConfigurations: false });
  expect(runtime.replaceInstalls([], { expectedRevision })).toBe(false);
});

test('the hosted provider is off unless its gateway address is safe', () => {
  const resolve = (base: string) =>
    resolveGatewayUrl({ NUVIKWORK_MCP_GATEWAY_BASE_URL: base }, log);
  expect(resolve('https://a.example/x')).toBe(`https://a.example${composioMcpPath}`);
  for (const base of ['http://a.example', 'https://a.example:8443', 'https://me@a.example', 'a']) {
    expect(resolve(base)).toBeUndefined();
  }
  expect(composioIdentityUuid(['a', 'b'])).toMatch(/^[\da-f]{8}-[\da-f]{4}-5[\da-f]{3}-[89ab]/);
  expect(composioIdentityUuid(['a', 'b'])).not.toBe(composioIdentityUuid(['ab']));
});

test('a command-line package names its version, and an application keeps its hub id', () => {
  const config = { cli_package: { version: '2.1' }, gateway: undefined };
  const record: ConnectorInstallConfig = {
    id: 'id-x',
    server_key: 'x',
    connector_kind: 'cli',
    external_ref: 'x',
    config,
  };
  expect(toInstallRecord(record, {})).toMatchObject({ connector_id: 'x', version: '2.1' });
  const application = { ...record, connector_kind: 'application' as const };
  expect(toInstallRecord(application, { name: 'X' })).toMatchObject({
    connector_id: 'id-x',
    connector_name: 'X',
    version: undefined,
  });
});

test('a client registration accepts only complete answers of its own server', async () => {
  let answer: [number, string] = [200, '{"data":{"status":"denied"}}'];
  const port = await startServer((request, response) => {
    request.resume().once('end', () => {
      response.writeHead(answer[0], { location: '/elsewhere' }).end(answer[1]);
    });
  });
  const ask = (signal?: AbortSignal) =>
    requestNangoData(`http://127.0.0.1:${port}/`, 'token', { fetch, signal, body: {} });
  expect(parseStatus(await ask())).toEqual({ status: 'denied' });
  const failures: [number, string, string][] = [
    [302, '', 'request-failed'],
    [500, 'no', 'request-failed'],
    [200, 'no', 'invalid-response'],
    [200, '{}', 'request-failed'],
  ];
  for (const [status, body, code] of failures) {
    answer = [status, body];
    await expect(ask()).rejects.toMatchObject({ code });
  }
  const reason = new Error('stopped');
  await expect(ask(AbortSignal.abort(reason))).rejects.toBe(reason);

  const pending = {
    status: 'pending',
    registration_id: 'r',
    phase: 'app_registration',
    verification_uri_complete: 'https://a.example',
    expires_at: '2030-01-01T00:00:00Z',
    interval: 5,
  };
  expect(parseStatus(pending)).toMatchObject({ registrationId: 'r', intervalSeconds: 5 });
  const broken = [
    { ...pending, interval: 0 },
    { status: 'success', providerConfigKey: 'k' },
    { status: 'x' },
  ];
  for (const data of broken) expect(() => parseStatus(data)).toThrow('invalid-response');
});

test.each([
  ['cli', { url: 'https://tools.example/plan.zip', sha256: 'abc' }, 'plan.zip abc'],
  ['cli', { url: 'https://tools.example/plan.zip' }, 'MCP_MARKET_RESOURCE_CONFLICT'],
  ['mcp', { url: 'https://tools.example/plan.zip', sha256: 'abc' }, 'MCP_MARKET_RESOURCE_CONFLICT'],
])('the package of a %s connector with %j', async (connector_kind, cli_package, expected) => {
  const config = { id: 'tool.plan', server_key: 'plan', connector_kind, config: { cli_package } };
  const answer = { status: 200, headers: new Headers(), data: config, requestId: undefined };
  const hub = new HubRequests({
    baseUrl: serviceOrigins.api,
    createSession: () => ({ request: async () => answer }),
    getClientHeaders: () => ({}),
  });
  const outcome = readPublicCliPackage('tool.plan', context, hub).then(
    ({ address, sha256 }) => `${address} ${sha256}`,
    errorMessage,
  );
  expect(await outcome).toContain(expected);
});
