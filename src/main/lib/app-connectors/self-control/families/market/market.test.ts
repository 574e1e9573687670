import { expect, test } from 'vitest';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { createTestCapabilities } from '#main/lib/capabilities/test/capabilities.ts';
import { startTestBackend } from '#services/local-backend/test-backend.ts';
import { browse } from '#main/lib/mcp/test/browser.ts';
import { startOidcEchoServer } from '#main/lib/mcp/test/oidc-echo-server.ts';
import { createConnectorAccessPolicySnapshot } from '#main/lib/mcp/access/access-policy.ts';
import { echoProgram, startTestRuntime } from '#main/lib/mcp/test/runtime.ts';
import { startTestMarkets } from '#main/lib/mcp/markets/test/markets.ts';
import { getDefaultRelayStatus } from '#shared/app-connectors/browser-relay.ts';
import { silentLogger as log } from '#shared/logger.ts';
import type { StoredServerConfig } from '#shared/mcp/server-config.ts';
import { getAgentMarketNativeSourceItems, type NativeSourceItem } from './native-items.ts';
import { registerConnectorMarket } from './register.ts';
import { ServerSignIn } from './server-sign-in.ts';

const root = 'nuvikwork.settings.connector';
const apple: NativeSourceItem = {
  sourceKind: 'native',
  key: `${root}.builtin.apple`,
  id: 'apple',
  name: 'Apple',
  displayName: 'Apple',
  type: 'builtin',
  installed: false,
  enabled: false,
  status: 'disabled',
  category: 'featured',
};

async function startConnectors(options?: Parameters<typeof startTestMarkets>[1]) {
  const started = await startTestMarkets(await startTestBackend(), options);
  const { runtime, markets, asUser } = started;
  const { call, user } = createTestCapabilities((context) =>
    registerConnectorMarket(context, {
      runtime,
      markets,
      listNativeItems: async () => [apple],
      listOtherItems: () => [],
      log,
    }),
  );
  const callAsUser = (...request: Parameters<typeof call>) => asUser(() => call(...request));
  return { ...started, call: callAsUser, user };
}

test('the built-in connectors keep their order, also if one cannot be read', async () => {
  const unavailable = (): never => {
    throw new Error('Not available');
  };
  const list = (blockedIds: string[] = []) =>
    getAgentMarketNativeSourceItems({
      apple: async () => ({
        getAppleConnectorsStatus: async () => ({ isMacOS: true, connectors: [] }),
      }),
      microsoft: () => ({ getStatus: unavailable }),
      browser: async () => ({
        getExtensionRelayStatus: async () => ({
          ...getDefaultRelayStatus(),
          mode: 'relay',
          installed: true,
          ready: false,
          enabled: true,
        }),
      }),
      computerUse: unavailable,
      accessPolicy: () => createConnectorAccessPolicySnapshot({ mode: 'unrestricted', blockedIds }),
      log,
    });
  expect((await list()).map(({ id, enabled, status }) => [id, enabled, status])).toEqual([
    ['apple', false, 'disabled'],
    ['ms365', false, 'unavailable'],
    ['browser', true, 'pending'],
    ['computer-use', false, 'unknown'],
  ]);
  expect(await list(['apple', 'ms365', 'browser'])).toMatchObject([
    { key: `${root}.builtin.computer_use`, agentCanEnable: false },
  ]);
});

test("an agent switches on the user's own server only once the user has seen what it runs", async () => {
  const { call, user, service, scope, waitFor } = await startConnectors();
  const { command = '', args: program = [] }: StoredServerConfig = echoProgram();
  const env = { NODE_OPTIONS: '--no-warnings', API_KEY: 'typed' };
  const args = [...program, '--region', 'eu', '--password', 'typed', '--token=typed', '--key=x'];
  await service.createCustomMcpServer(scope!, 'echo', { command, args, env });
  const typed = { command, args: args.slice(0, -1), env: { API_KEY: 'typed' } };
  service.customServers.noteTypedValues(scope!, 'echo', typed);
  await waitFor('echo', 'connected');
  const key = `${root}.custom.echo`;
  const isOn = () => service.getServers(scope!)[0]?.enabled;

  user.refuse();
  expect(await call(key, 'disable')).toMatchObject({ success: false });
  expect(isOn()).toBe(true);
  user.agree();
  expect(await call(key, 'disable')).toMatchObject({ success: true });
  expect(isOn()).toBe(false);

  // Meanwhile somebody makes the server run another program.
  user.decide = async () => {
    const edit = { command: '/bin/false', env: { NODE_OPTIONS: null, API_KEY: '--import=x' } };
    await service.updateCustomMcpServer(scope!, 'echo', edit);
    return true;
  };
  expect(await call(key, 'enable')).toMatchObject({
    success: false,
    error: expect.stringContaining('was changed'),
  });
  expect(isOn()).toBe(false);
  await expect(call(`${root}.custom.other`, 'enable')).rejects.toThrow('not found: other');
  user.refuse();
  await call(key, 'enable');
  const [before, after] = user.questions.filter(({ action }) => action === 'enable');
  expect(before).toMatchObject({
    subject:
      [command, ...program].join(' ') +
      ' --region eu --password (a value that you have entered yourself)' +
      ' --token=(a value that you have entered yourself) --key=x',
    details: [
      { name: 'Variable NODE_OPTIONS', value: '--no-warnings' },
      { name: 'Variable API_KEY', value: '(a value that you have entered yourself)' },
    ],
  });
  expect(after?.details?.[1]).toMatchObject({ value: '--import=x' });
});

test('an agent finds a connector in the market, installs it and removes it', async () => {
  const { call, user } = await startConnectors();
  const key = `${root}.market.github`;
  expect(await call(key, 'uninstall')).toMatchObject({
    success: true,
    message: 'Market MCP server "github" is already uninstalled',
  });
  expect(await call(`${root}.market.nowhere`, 'disable')).toMatchObject({
    error: 'Market MCP server not found: nowhere',
  });
  const find = async () =>
    (await call(`${root}.market`, 'query', { keyword: 'pull request', category: 'projects' })).data;
  expect(await find()).toMatchObject({
    total: 1,
    items: [{ key, type: 'market', installed: false, enabled: false, status: 'disabled' }],
  });
  const all = await call(`${root}.market`, 'query');
  expect(all.data).toHaveProperty('items.0.name', 'apple');

  expect(await call(key, 'install')).toMatchObject({ success: true });
  expect(user.questions.at(-1)).toMatchObject({ subject: expect.stringContaining('github') });
  expect(await call(key, 'install')).toMatchObject({
    message: expect.stringContaining('"github" is already installed. '),
  });
  expect(await find()).toMatchObject({ items: [{ installed: true, enabled: true }] });

  user.refuse();
  expect(await call(key, 'disable')).toMatchObject({ success: false });
  expect(await find()).toMatchObject({ items: [{ enabled: true }] });
  user.agree();
  expect(await call(key, 'disable')).toMatchObject({ success: true });
  expect(await call(key, 'disable')).toMatchObject({
    message: 'Market MCP server "github" is already disabled',
  });
  expect(await call(key, 'uninstall')).toMatchObject({ success: true });
  expect(await find()).toMatchObject({ items: [{ installed: false }] });
});

test('an agent proposes the folder of a connector, which the user sees before', async () => {
  const { call, user } = await startConnectors();
  const key = `${root}.market.filesystem`;
  const install = (parameters: object) => call(key, 'install', { parameters });
  user.refuse();
  expect(await install({ FOLDER: '/home/ann/Offers' })).toMatchObject({ success: false });
  expect(user.questions.at(-1)).toMatchObject({ subject: expect.stringContaining('/Offers') });
  await expect(install({ folder: '/' })).rejects.toThrow('It takes: ');
});

test('an agent learns what became of a connector in the words of the window', async () => {
  const { service, scope, call } = await startConnectors();
  const { command = '', args = [] }: StoredServerConfig = echoProgram();
  await service.createCustomMcpServer(scope!, 'echo', { command, args });
  await service.createCustomMcpServer(scope!, 'time', { command: 'uvx', env: { PATH: '/none' } });
  for (const name of ['echo', 'time']) await service.setServerEnabled(scope!, name, false);
  const enable = (name: string) => call(`${root}.custom.${name}`, 'enable');
  expect(await enable('echo')).toMatchObject({
    message: expect.stringMatching(/connected and has/),
  });
  expect(await enable('time')).toMatchObject({ message: expect.stringMatching(/It needs uv/) });
});

test('an agent starts a sign-in, which the user completes, and resets it', async (context) => {
  const server = await startOidcEchoServer(context);
  let page = '';
  const { runtime, service, scope, waitFor } = await startTestRuntime({
    openSignInPage: async (url) => void (page = url),
  });
  await service.createCustomMcpServer(scope!, 'crm', { url: server.url, authType: 'oauth' });
  await waitFor('crm', 'needs-auth');
  const signIn = new ServerSignIn({
    signIn: service.signIn,
    pool: runtime.pool,
    authTokens: runtime.authTokens,
    accessPolicy: runtime.executionPolicy.getSnapshot,
    log,
  });
  const read = () => runtime.identityConnectorConfigOwner.byName(scope!, 'crm')!;
  const start = () => runWithChatIdentityScope(scope!, () => signIn.start(read()));
  const reset = () => runWithChatIdentityScope(scope!, () => signIn.reset(read(), 'Server'));

  expect(await reset()).toMatchObject({
    error: 'Server "crm" does not have an OAuth token to reset.',
  });
  expect(await start()).toMatchObject({ success: true });
  await browse(page);
  await waitFor('crm', 'connected');
  expect(await reset()).toMatchObject({
    message: 'OAuth token cleared and server "crm" reconnected.',
  });
  await waitFor('crm', 'needs-auth');
  await service.setServerEnabled(scope!, 'crm', false);
  expect(await start()).toMatchObject({ error: 'Enable "crm" before signing in.' });
});
