import { readFile } from 'node:fs/promises';
import path from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { echoProgram, testSecrets } from '#main/lib/mcp/test/runtime.ts';
import { OrphanWatchdog } from '#main/lib/system/orphan-watchdog.ts';
import { DEFAULT_TURN_POLICY } from '#shared/chat-session/turn-policy.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import type { AgentSpec } from '../agents/definitions/agent-spec.ts';
import { resolveAgentPolicy } from '../agents/policy/agent-profile.ts';
import { AppAgentConnectors } from './agent-connectors.ts';
import type { InstalledApp } from './installed-app.ts';
import { sampleAppId as appId, startTestHost, unpackSample } from './test/installed-sample.ts';

const serverName = 'echo';

async function start() {
  const { host, runtime, scope, openSession } = await startTestHost();
  const sample = await unpackSample();
  const app = { ...sample, manifest: { ...sample.manifest, permissions: ['agent.connectors'] } };
  await host.discoverInstalled(app);
  const dataDirectory = temporaryDirectory();
  const secrets = testSecrets();
  const keyring = { isLocked: false };
  const decrypt = secrets.decrypt.bind(secrets);
  secrets.decrypt = (bytes) => {
    if (keyring.isLocked) throw new Error('The keyring is locked');
    return decrypt(bytes);
  };
  const user = { agrees: true, questions: 0 };
  const open = () => {
    const connectors = new AppAgentConnectors({
      scope: scope!,
      dataDirectory,
      getSecrets: () => secrets,
      clients: runtime.pool.applications,
      environment: { fetch: globalThis.fetch, watchdog: new OrphanWatchdog() },
      findTools: (name) => runtime.findApplicationTools(name),
      findInstalled: (id) => host.findInstalled(id),
      isCurrent: (installed) => host.isCurrent(installed),
      confirm: async () => {
        user.questions += 1;
        return user.agrees;
      },
      readHostCliCatalog: async () => [],
      log,
    });
    onTestFinished(() => connectors.dispose());
    return connectors;
  };
  const openAgent = async (connectors: AppAgentConnectors, id: string) => {
    const capabilities = { tools: [], skills: [], subagents: [] };
    const spec = { id, version: '1', instructions: 'Help', capabilities } as unknown as AgentSpec;
    const { application } = await resolveAgentPolicy({ appId, appSessionId: 'one' }, spec, {
      skills: { resolve: () => Promise.reject(new Error('No skills')) },
      listInstalledSkills: async () => [],
      findApplicationTools: (name) => runtime.findApplicationTools(name),
      findConnectorTools: (...agent) => connectors.findTools(...agent),
    });
    return openSession({}, { policy: { ...DEFAULT_TURN_POLICY, application } });
  };
  const call = (connectors: AppAgentConnectors, operation: string, payload = {}) =>
    connectors.serve(app as InstalledApp, operation, payload, {} as never);
  return { app, host, dataDirectory, keyring, user, open, openAgent, openSession, call };
}

test('an agent uses the server that its application has connected, and nobody else does', async () => {
  const { dataDirectory, user, open, openAgent, openSession, call } = await start();
  const connectors = open();
  const request = { serverName, config: echoProgram(), agentIds: ['main'] };
  user.agrees = false;
  await expect(call(connectors, 'save', request)).rejects.toMatchObject({
    code: 'PERMISSION_DENIED',
  });
  expect(await connectors.findTools(appId, 'main')).toEqual([]);
  user.agrees = true;
  await call(connectors, 'save', request);
  expect(await connectors.findTools(appId, 'other')).toEqual([]);
  const tools = await connectors.findTools(appId, 'main');
  const name = tools.find((tool) => tool.originalToolName === 'echo')!.adaptorToolName;
  const input = { name, arguments: { text: 'Hello' } };
  const agent = await openAgent(connectors, 'main');
  expect(await agent.request('tools/call', input)).toContain('You said: Hello');
  for (const session of [await openAgent(connectors, 'other'), openSession()]) {
    expect(await session.request('tools/call', input)).not.toContain('You said');
    expect(await session.request('tools/list')).not.toContain(name);
  }
  const stored = await readFile(path.join(dataDirectory, appId, 'host/connectors.json'), 'utf8');
  expect(stored).not.toContain('hidden');
});

test('an agent works without a server that does not answer, and its application learns of that', async () => {
  const { open, call } = await start();
  const connectors = open();
  const config = { command: '/missing/program' };
  await call(connectors, 'save', { serverName, config, agentIds: ['main'] });
  const failures: unknown[] = [];
  expect(await connectors.findTools(appId, 'main', (one) => failures.push(one))).toEqual([]);
  expect(failures).toMatchObject([{ serverName, type: 'nkapp', stage: 'connect' }]);
});

test('what the user has agreed to holds after a restart, until the application changes it', async () => {
  const { app, host, user, open, call } = await start();
  const request = { serverName, config: echoProgram(), agentIds: ['main'] };
  await call(open(), 'save', request);
  const connectors = open();
  expect(await connectors.findTools(appId, 'main')).not.toEqual([]);
  await call(connectors, 'save', { ...request, enabled: false });
  expect(user.questions).toBe(1);
  expect(await connectors.findTools(appId, 'main')).toEqual([]);
  await call(connectors, 'save', { ...request, config: echoProgram('writer') });
  expect(user.questions).toBe(2);
  expect(await call(connectors, 'list')).toEqual({
    connectors: [{ serverName, enabled: true, agentIds: ['main'] }],
  });
  await call(connectors, 'remove', { serverName });
  expect(await connectors.findTools(appId, 'main')).toEqual([]);
  await call(connectors, 'save', { ...request, config: { url: 'http://127.0.0.1:9/mcp' } });
  const failures: unknown[] = [];
  for (const count of [1, 2]) {
    const report = (failure: unknown): void => void failures.push(failure);
    expect(await connectors.findTools(appId, 'main', report)).toEqual([]);
    expect(failures).toHaveLength(count);
  }
  expect(failures[1]).toMatchObject({ serverName, stage: 'connect' });
  const oauth = { url: 'https://example.com/mcp', authType: 'oauth' };
  await expect(call(connectors, 'save', { ...request, config: oauth })).rejects.toThrow('sign in');

  await host.discoverInstalled({ ...app, operationId: 'operation-2' });
  await expect(call(connectors, 'save', request)).rejects.toMatchObject({
    code: 'CAPABILITY_REVOKED',
  });
});

test('nobody inherits the servers of an application that was removed and left its data', async () => {
  const { app, host, open, call } = await start();
  const connectors = open();
  await call(connectors, 'save', { serverName, config: echoProgram(), agentIds: ['main'] });
  const other = { ...app, installationId: 'other', operationId: 'operation-2' };
  await host.discoverInstalled(other);
  for (const each of [connectors, open()]) {
    expect(await each.findTools(appId, 'main')).toEqual([]);
    const listed = await each.serve(other as InstalledApp, 'list', {}, {} as never);
    expect(listed).toEqual({ connectors: [] });
  }
});

test('servers that cannot be decrypted for now survive a change of another one', async () => {
  const { keyring, open, call } = await start();
  const save = (connectors: AppAgentConnectors, name: string) =>
    call(connectors, 'save', { serverName: name, config: echoProgram(), agentIds: ['main'] });
  await save(open(), serverName);
  keyring.isLocked = true;
  const connectors = open();
  expect(await call(connectors, 'list')).toEqual({ connectors: [] });
  await save(connectors, 'other');
  keyring.isLocked = false;
  expect(await call(connectors, 'list')).toMatchObject({
    connectors: [{ serverName }, { serverName: 'other' }],
  });
});
