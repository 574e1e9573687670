import { expect, test } from 'vitest';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { startHookEndpoint } from '#main/lib/permissions/test/hook-server.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { connectorHeads, connectorPreferences } from './connectors/schema.ts';
import { redactServerConfig, sanitizeConnectorText } from './servers/sanitize-error.ts';
import { echoProgram, startTestRuntime } from './test/runtime.ts';

test('unreadable switches hide the tools, and the next switch turns on only its own tool', async () => {
  const { service, scope, waitFor, openSession } = await startTestRuntime();
  await service.createCustomMcpServer(scope!, 'echo', echoProgram());
  await waitFor('echo', 'connected');
  service.setConnectorToolEnabled(scope!, 'echo', 'echo', false);
  getDatabase()
    .update(connectorPreferences)
    .set({ encryptedValue: Buffer.from('damaged') })
    .run();
  // A new revision makes the store read the rows again, as it does after a restart.
  getDatabase().update(connectorHeads).set({ revision: 100 }).run();

  const { request } = openSession();
  const enabledTools = () => service.getServers(scope!)[0]?.tools.filter(({ enabled }) => enabled);
  expect(await request('tools/list')).not.toContain('echo__');
  expect(await request('tools/call', { name: 'echo__echo' })).toContain('There is no tool');
  expect(enabledTools()).toEqual([]);

  service.setConnectorToolEnabled(scope!, 'echo', 'processes', true);
  expect(enabledTools()).toMatchObject([{ name: 'processes' }]);
  expect((await request('tools/list')).match(/echo__\w+/g)).toEqual(['echo__processes']);
});

test('a connector is neither stored nor changed until the organisation approves it', async () => {
  const { service, scope, guards } = await startTestRuntime();
  const refusal = { text: '{"decision":"block"}' };
  const { asked, handler } = await startHookEndpoint([refusal, { text: '' }, refusal, refusal]);
  guards.setHooks({ ConnectorAdded: [{ hooks: [handler] }] });
  const config = echoProgram();
  const add = () => service.createCustomMcpServer(scope!, 'echo', config);
  await expect(add()).rejects.toThrow('CLIENT_APPROVAL_REFUSED');
  expect(service.getServers(scope!)).toEqual([]);
  expect(asked[0]?.body).toMatchObject({
    event: 'ConnectorAdded',
    connector: {
      name: 'echo',
      kind: 'mcp',
      config: {
        command: config.command,
        env: { ECHO_KEY: '[redacted]' },
        redacted_fields: ['env.ECHO_KEY'],
      },
    },
    content_digest: sha256Hex(JSON.stringify(config)),
  });

  await add();
  const edit = service.updateCustomMcpServer(scope!, 'echo', { command: 'other' });
  await expect(edit).rejects.toThrow('CLIENT_APPROVAL_REFUSED');
  // An embedded page may say so, but only a market installs reviewed connectors.
  const page = { url: 'https://crm.invalid/mcp', _installSource: 'connector-market' };
  await expect(service.customServers.saveCustomMcpServer(scope!, 'page', page)).rejects.toThrow(
    'CLIENT_APPROVAL_REFUSED',
  );
  expect(service.getServers(scope!)).toMatchObject([{ config: { command: config.command } }]);
});

test('a password in the address reaches neither the page nor the model', async () => {
  const { service, scope, waitFor, runtime } = await startTestRuntime();
  const url = 'http://user:hunter2@127.0.0.1:1/mcp?key=abc';
  await service.createCustomMcpServer(scope!, 'remote', { type: 'http', url });
  const { failure } = await waitFor('remote', 'failed');
  expect(failure?.message).toContain('http://127.0.0.1:1/mcp');
  const { signal } = new AbortController();
  const call = runtime.pool.instances.target(scope!, 'remote').callTool('any', {}, signal);
  const error: Error = await call.catch((reason) => reason);
  expect([failure?.message, error.message, String(error.cause)].join()).not.toMatch(/hunter2|abc/);
});

test('configured secrets are removed from texts and from the copy for the organisation', () => {
  const remote = { url: 'https://a.example/', headers: { authorization: 'Bearer s3cret-token' } };
  expect(sanitizeConnectorText('Bad token s3cret-token', remote)).toBe('Bad token [redacted]');
  expect(sanitizeConnectorText('at "https://a.example/b?c=d#e" (f)', remote)).toBe(
    'at "https://a.example/b" (f)',
  );
  // A server must not be able to keep the application busy with its errors.
  const long = '://'.repeat(200_000);
  expect(sanitizeConnectorText(long, remote)).toBe(long);
  const args = ['server', '--api-key', 'one', '--token=two', 'postgres://me:three@db/main'];
  expect(redactServerConfig({ command: 'run', args })).toMatchObject({
    args: ['server', '--api-key', '[redacted]', '--token=[redacted]', 'postgres://db/main'],
  });
});

test('only its own external client can replace the tools of a connector', async () => {
  const { service, scope, runtime, openSession, waitFor } = await startTestRuntime();
  await service.createCustomMcpServer(scope!, 'browser', { command: 'unused', enabled: false });
  const { instances } = runtime.pool;
  const client = {
    tools: [],
    executeTool: async (name: string) => ({
      content: [{ type: 'text' as const, text: `Did ${name}` }],
    }),
    readResource: async () => ({ contents: [] }),
  };
  const { connectorId } = service.getServers(scope!)[0]!;
  await runtime.pool.registerIdentityExternalClient(scope!, connectorId, client);
  await service.setServerEnabled(scope!, 'browser', true);
  await waitFor('browser', 'connected');
  const tools = [{ name: 'click', inputSchema: { type: 'object' as const } }];
  expect(instances.updateExternalTools(scope!, 'browser', { ...client }, tools)).toBe(false);
  expect(instances.updateExternalTools(scope!, 'browser', client, tools)).toBe(true);
  const { request } = openSession();
  expect(await request('tools/call', { name: 'browser__click' })).toContain('Did click');
});

test('stale diagnostics are removed from the stored connectors at sign-in', async () => {
  const { service, scope, runtime, signInAs, waitFor } = await startTestRuntime();
  const config = { ...echoProgram(), gatewayDiagnostics: { status: 500 } };
  await service.createCustomMcpServer(scope!, 'echo', config);
  await waitFor('echo', 'connected');
  const stored = () => runtime.pool.instances.snapshot(scope!)[0]?.record.config;
  expect(stored()).toHaveProperty('gatewayDiagnostics');
  signInAs(undefined);
  signInAs('owner');
  await waitFor('echo', 'connected');
  expect(stored()).toEqual({ ...echoProgram(), enabled: true });
});
