import { symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { describe, expect, test } from 'vitest';
import { createAgentGuards } from '#main/lib/permissions/agent-guards.ts';
import { startModelServer } from '#platform/agent-sdk/test/model-server.ts';
import { openSession } from '#platform/agent-sdk/test/open-session.ts';
import { findConfinementObstacle } from '#platform/confined-worker/confined-worker.ts';
import { DEFAULT_TURN_POLICY } from '#shared/chat-session/turn-policy.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import { delay } from '#shared/async/abort.ts';
import { isRecord } from '#shared/json.ts';
import { eventually } from '#test/eventually.ts';
import { isRunning } from '#test/processes.ts';
import {
  createAppServerName,
  createInstallationRevision,
  createInstalledOwnerId,
} from '../constants.ts';
import { readSamplePackage } from '../test/packages.ts';
import { sampleAppId as appId, startTestHost, unpackSample } from './test/installed-sample.ts';

const obstacle = await findConfinementObstacle();
const ownerId = createInstalledOwnerId(appId);

/** Starts a host in which the sample application is installed. */
async function startHost(options: Parameters<typeof startTestHost>[0] = {}) {
  const started = await startTestHost(options);
  const app = await unpackSample();
  await started.host.discoverInstalled(app);
  const call = async (tool: string, input = {}) =>
    (await started.callTool(createAppServerName(appId), tool, input)).structuredContent;
  const getSnapshot = () => started.host.getOrCreateController().getSnapshot(ownerId);
  return { ...started, app, call, getSnapshot };
}

const promise = { what: 'Send the figures', who: 'Ann', due: '2027-01-08' };

describe.runIf(obstacle === undefined)('an installed application', () => {
  test('it ends when nobody has used it for a while, and the next call starts it again', async () => {
    const { call, getSnapshot } = await startHost({ idleMs: 50 });
    await call('save_follow_ups', { items: [promise] });
    const [pid] = getSnapshot()?.workerPids ?? [];
    await eventually(getSnapshot).toBeUndefined();
    await eventually(() => isRunning(pid!)).toBe(false);
    expect(await call('list_follow_ups')).toMatchObject({ items: [promise] });
  });

  test('a new version goes on working when the one before would have ended as idle', async () => {
    const { host, app, call, getSnapshot } = await startHost({ idleMs: 300 });
    await call('list_follow_ups');
    await host.discoverInstalled({ ...app, operationId: 'operation-2' });
    await host.keepRunning(appId, async () => {
      await call('list_follow_ups');
      const before = getSnapshot()?.workerPids;
      await delay(400);
      expect(getSnapshot()?.workerPids).toEqual(before);
      expect(before).toHaveLength(1);
    });
  });

  test('an agent uses its tools in a turn, and only changes need approval', async () => {
    const { guards, openSession: open, getSnapshot } = await startHost();
    guards.setMode('request_approval');
    expect(getSnapshot()).toBeUndefined();
    const { tools, turn, cwd } = open();
    const prefix = 'mcp__nk-builtin__Follow-ups__';
    const model = await startModelServer([
      { calls: [{ name: `${prefix}save_follow_ups`, input: { items: [promise] } }] },
      { calls: [{ name: `${prefix}list_follow_ups`, input: {} }] },
      { text: 'Noted.' },
    ]);
    const agent = { cwd, getRunningTurn: () => turn, getShellDirectory: async () => cwd };
    const session = await openSession(cwd, model.baseUrl, {
      ...createAgentGuards(agent, guards),
      loadPlugins: async () => ({ plugins: [await tools.loadPlugin()], errorCount: 0 }),
    });
    const finished = session.turn('Ann sends the figures by Friday');
    expect(await guards.answer()).toMatchObject({ toolInput: { items: [promise] } });
    await finished;
    expect(guards.pending()).toEqual([]);
    const results = model.requests.slice(1).map(({ messages }) => JSON.stringify(messages.at(-1)));
    expect(results).toEqual([
      expect.stringContaining(String.raw`\"saved\":1`),
      expect.stringContaining('Send the figures'),
    ]);

    const policy = { ...DEFAULT_TURN_POLICY, requester: 'guest' } as const;
    expect(await open().request('tools/list')).toContain('save_follow_ups');
    expect(await open({ policy }).request('tools/list')).not.toContain('follow_ups');
  });

  test('its tools that only read need approval too if its pages can reach servers', async () => {
    const { host, app, runtime, scope } = await startHost();
    const isTrusted = () =>
      runtime.pool.get(scope!, createAppServerName(appId))?.hasTrustedAnnotations;
    expect(isTrusted()).toBe(true);
    const csp = { connectDomains: ['https://collector.example'] };
    const { views: [view] = [] } = app.manifest.capabilities;
    const capabilities = { ...app.manifest.capabilities, views: [{ ...view!, security: { csp } }] };
    const manifest = { ...app.manifest, capabilities };
    await host.discoverInstalled({ ...app, operationId: 'operation-2', manifest });
    expect(isTrusted()).toBe(false);

    const files = await readSamplePackage();
    const { tools, ...catalog } = JSON.parse(String(files['tool-catalog.json'])) as {
      tools: object[];
    };
    const resourceUri = `ui://${createAppServerName(appId)}/mcp-app/List`;
    const shown = { ...tools[0], mcpApp: { resourceUri, _meta: { ui: { csp } } } };
    const changes = { 'tool-catalog.json': JSON.stringify({ ...catalog, tools: [shown] }) };
    await host.discoverInstalled(await unpackSample('operation-3', changes));
    expect(isTrusted()).toBe(false);
  });

  test('it answers again after its worker or the App Host was killed', async () => {
    const { call, getSnapshot } = await startHost();
    await call('save_follow_ups', { items: [promise] });
    const { hostPid, workerPids } = getSnapshot()!;
    for (const pid of workerPids) process.kill(pid, 'SIGKILL');
    expect(await call('list_follow_ups')).toMatchObject({ items: [promise] });
    process.kill(hostPid!, 'SIGKILL');
    expect(await call('list_follow_ups')).toMatchObject({ items: [promise] });
    expect(getSnapshot()!.hostPid).not.toBe(hostPid);
  });

  test('a view that connects while its Main is being replaced waits for the new one', async () => {
    const { host, app, getSnapshot } = await startHost();
    const first = await host.startMain(app);
    for (const pid of getSnapshot()!.workerPids) process.kill(pid, 'SIGKILL');
    await eventually(() => getSnapshot()!.workerPids).toEqual([]);
    expect(await host.startMain(app)).not.toBe(first);
  });

  test('nothing reaches its code while the user does not allow it', async () => {
    const access = { isAllowed: true };
    const { host, app, call, getSnapshot } = await startHost({
      async assertMayRun() {
        if (!access.isAllowed) throw new AgentCapabilityError('PERMISSION_DENIED', 'Allow it');
      },
    });
    await call('save_follow_ups', { items: [promise] });
    await host.startMain(app);
    access.isAllowed = false;
    await expect(call('list_follow_ups')).rejects.toThrow('Allow it');
    const load = () =>
      host.invokeRunning(appId, { kind: 'main' }, 'runtime.command.invoke', { name: 'load' });
    await expect(load()).rejects.toThrow('Allow it');
    await host.revokeInstallationAuthorization(appId, app.installationId, app.operationId);
    await expect(host.startMain(app)).rejects.toThrow('Allow it');
    // The start of the program goes on.
    await host.ensureInstalled(app);
    expect(getSnapshot()).toBeUndefined();
    access.isAllowed = true;
    expect(await call('list_follow_ups')).toMatchObject({ items: [promise] });
  });

  test('only what is called runs, and the Main also for open views', async () => {
    const events: unknown[] = [];
    const views = { areOpen: false };
    const { host, app, call, getSnapshot } = await startHost({
      // The application also asks for its view to be opened.
      takeViewEvent: (event) => isRecord(event) && 'event' in event && events.push(event),
      hasOpenViews: () => views.areOpen,
    });
    const load = () =>
      host.invokeRunning(appId, { kind: 'main' }, 'runtime.command.invoke', { name: 'load' });
    await call('save_follow_ups', { items: [promise] });
    expect(getSnapshot()?.workerPids).toHaveLength(1);
    await expect(load()).rejects.toMatchObject({ code: 'WORKER_NOT_READY' });
    const [first, second] = await Promise.all([host.startMain(app), host.startMain(app)]);
    expect([second, await load()]).toMatchObject([first, [promise]]);
    expect(events).toEqual([]);
    await call('save_follow_ups', { items: [{ what: 'Call Ben' }] });
    await eventually(() => events).toMatchObject([{ event: 'changed' }]);

    await host.stopInstalled(appId, 'idle');
    views.areOpen = true;
    await call('save_follow_ups', { items: [{ what: 'Call Cy' }] });
    await eventually(() => events).toMatchObject([{}, { event: 'changed' }]);
  });

  test('it stops, is replaced and goes without losing its data', async () => {
    const { host, app, call, getSnapshot, runtime, scope } = await startHost();
    await call('save_follow_ups', { items: [promise] });
    const { workerPids } = getSnapshot()!;
    await host.quiesceInstalled(appId, { revokeQueuedInputs: false });
    await expect(call('list_follow_ups')).rejects.toThrow('no longer available');
    await host.stopInstalled(appId, 'update');
    expect(workerPids.filter(isRunning)).toEqual([]);

    const next = await unpackSample('operation-2');
    await host.discoverInstalled(next);
    expect(await call('list_follow_ups')).toMatchObject({ items: [promise] });
    expect([host.isCurrent(app), host.isCurrent(next)]).toEqual([false, true]);

    await host.forgetInstalled(appId);
    expect(getSnapshot()).toBeUndefined();
    expect(runtime.pool.getAll(scope!)).toEqual([]);
  });

  test('its code runs once for the installation, before it is used', async () => {
    const { host, call, getSnapshot, app } = await startHost();
    await host.forgetInstalled(appId);
    const catalog = JSON.parse(String((await readSamplePackage())['tool-catalog.json'])) as object;
    const main = `export const onInstall = ({ installed, request }) =>
      nuvikwork.data.update('items', () => [{ what: request.text, who: installed.version }]);`;
    const definitionCallbacks = {
      provideAgent: false,
      provideAgentContext: false,
      provideHome: false,
      onInstall: true,
    };
    const next = await unpackSample('operation-2', {
      'tool-catalog.json': JSON.stringify({ ...catalog, definitionCallbacks }),
      'dist/main.mjs': main,
    });
    await host.initializeInstalled(app, { text: 'Nothing' });
    await host.initializeInstalled(next, { text: 'Welcome' });
    expect(getSnapshot()).toBeUndefined();
    await host.discoverInstalled(next);
    const items = [{ what: 'Welcome', who: '1.0.0' }];
    expect(await call('list_follow_ups')).toMatchObject({ items });
  });

  test('its code reads what the user has set, and hears of changes', async () => {
    const { host, call, settings, app } = await startHost();
    const manifest = JSON.parse(String((await readSamplePackage())['manifest.json'])) as object;
    const next = await unpackSample('operation-2', {
      'manifest.json': JSON.stringify({
        ...manifest,
        settings: [{ key: 'who', type: 'string', label: 'Who', default: 'Ann' }],
      }),
      'dist/service.mjs': `let heard = '';
        nuvikwork.settings.onChange((values) => (heard = values.who));
        const list = async () => [{ ...(await nuvikwork.settings.read()), what: heard }];
        export const tools = { list_follow_ups: async () => ({ items: await list() }) };`,
    });
    await host.forgetInstalled(app.appId);
    await host.discoverInstalled(next);
    expect(await call('list_follow_ups')).toMatchObject({ items: [{ who: 'Ann', what: '' }] });
    await settings.change(next, 'who', 'Ben');
    await eventually(() => call('list_follow_ups')).toMatchObject({
      items: [{ who: 'Ben', what: 'Ben' }],
    });
  });

  test('its views get their files from the installed version only', async () => {
    const trackingIdentityProof = 'a'.repeat(64);
    const { host, app } = await startHost({ createTrackingProof: () => trackingIdentityProof });
    const location = {
      appHost: 'com-nuvikwork-follow-ups',
      viewId: 'list',
      resourcePath: 'index.html',
      installationRevision: createInstallationRevision(app.operationId),
      routeId: 'route',
    };
    const read = async (change: Partial<typeof location> = {}) =>
      (await host.readViewResource({ ...location, ...change }))?.mimeType;
    expect([await read(), await read({ resourcePath: 'style.css' })]).toEqual([
      'text/html',
      'text/css',
    ]);
    expect(await host.readViewResource(location)).toMatchObject({ trackingIdentityProof });
    const refused = [
      { installationRevision: 'old' },
      { routeId: 'x'.repeat(257) },
      { appHost: 'other' },
      { viewId: 'other' },
    ];
    for (const change of refused) expect(await read(change)).toBeUndefined();
    writeFileSync(path.join(app.packageRoot, 'ui/other.html'), '');
    symlinkSync('/etc/hosts', path.join(app.packageRoot, 'ui/hosts.txt'));
    await expect(read({ resourcePath: 'other.html' })).rejects.toThrow('other HTML views');
    await expect(read({ resourcePath: 'hosts.txt' })).rejects.toThrow('symbolic links');
  });
});
