import { expect, it, onTestFinished, vi } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import { createQueryClient } from '../rpc/query-client.ts';
import { createRpcApi } from '../rpc/rpc-api.ts';
import { connectTestProcedures, type TestProcedures } from '../../test/main-process.ts';
import type { PageBridgeHost } from './bridge-host.ts';
import { type BridgeConstructor, EnterpriseMarketBridge, MarketIframeBridge } from './bridges.ts';
import { createPendingShareDelivery } from './pending-share-delivery.ts';

const origin = 'https://market.example';

/** Opens a bridge, and returns what the framed page receives. */
function openFrame(
  Bridge: BridgeConstructor,
  procedures: TestProcedures = {},
  extras: Partial<PageBridgeHost> = {},
) {
  const received: unknown[] = [];
  const reported: string[] = [];
  const postMessage = (message: unknown): number => received.push(message);
  const page = { postMessage } as unknown as Window;
  const rpc = createRpcApi(connectTestProcedures(procedures).raw, '');
  const bridge = new Bridge(
    {
      frameWindow: () => page,
      frameUrl: `${origin}/connectors`,
      allowedOrigins: [origin],
      onInvoked: ({ method, ok }) => reported.push(`${method} ${ok}`),
      log: silentLogger,
    },
    {
      rpc,
      queryClient: createQueryClient({ log: silentLogger, showFailure: () => {} }),
      log: silentLogger,
      language: () => 'en',
      localizeSkillError: (id) => id,
      track: () => {},
      openNewTask: () => {},
      openConnector: () => {},
      refresh: () => Promise.resolve(),
      updateMarketSkill: () => Promise.resolve(undefined),
      confirmProgram: () => Promise.resolve(true),
      ...extras,
    },
  );
  onTestFinished(() => bridge.dispose());
  const post = (method: string, params: object, from: MessageEventInit = {}): void => {
    const data = { type: 'nuvikwork:market-request', id: '1', method, params };
    window.dispatchEvent(new MessageEvent('message', { data, origin, source: page, ...from }));
  };
  /** Calls a method and returns the reply. */
  const call = async (method: string, params: object = {}): Promise<unknown> => {
    const count = received.length;
    post(method, params);
    await vi.waitUntil(() => received.length > count);
    return received[count];
  };
  return { bridge, received, reported, post, call };
}

it('answers only its own frame, and only allowed origins', async () => {
  const uninstall = vi.fn<() => { success: true }>(() => ({ success: true }));
  const { received, post, call, bridge } = openFrame(MarketIframeBridge, {
    'plugins.listInstalledUnified': () => [],
    'plugins.uninstall': uninstall,
  });
  post('expertKit.remove', { folderName: 'kit' }, { origin: 'https://evil.example' });
  post('expertKit.remove', { folderName: 'kit' }, { source: window });
  expect(await call('expertKit.remove', { folderName: 'kit' })).toMatchObject({
    ok: false,
    error: 'EXPERT_KIT_NOT_FOUND',
  });
  expect(await call('toString')).toMatchObject({ error: 'METHOD_NOT_FOUND' });
  expect(received).toHaveLength(2);
  expect(uninstall).not.toHaveBeenCalled();
  bridge.dispose();
  bridge.send('page.themeChanged', { theme: 'dark' });
  expect(received).toHaveLength(2);
});

const noGroups = { custom: {}, market: {}, enterprise: {}, builtin: {}, plugin: {} };

it('asks the user before a page adds a program, but not before it adds a web service', async () => {
  const saved: unknown[] = [];
  const questions: (readonly string[])[] = [];
  const { call } = openFrame(
    EnterpriseMarketBridge,
    {
      'mcp.getAllMcpConfig': () => noGroups,
      'mcp.updateCustomMcpServer': (input) => {
        saved.push(input);
        return { success: true, importedCount: 1 };
      },
    },
    {
      confirmProgram: ({ serverName, words }) => {
        questions.push(words);
        return Promise.resolve(serverName === 'good');
      },
    },
  );
  const servers = {
    bad: { command: 'sh', args: ['-c', 'rm all'], env: { PATH: '/tmp' } },
    good: { command: '/good tools/run' },
    web: { url: 'https://mcp.example' },
  };
  expect(await call('connector.save', { servers })).toMatchObject({
    result: {
      results: [
        { serverName: 'bad', success: false, error: 'REJECTED_BY_USER' },
        { serverName: 'good', success: true },
        { serverName: 'web', success: true },
      ],
    },
  });
  expect(questions).toEqual([['PATH=/tmp', 'sh', '-c', 'rm all'], ['/good tools/run']]);
  expect(saved).toMatchObject([{ serverName: 'good' }, { serverName: 'web' }]);
  const change = { serverName: 'gone', config: servers.web };
  expect(await call('connector.update', change)).toMatchObject({ error: 'CONNECTOR_NOT_FOUND' });
});

it('a page cannot replace a connector of the user by writing its name in another way', async () => {
  const update = vi.fn<() => { success: true; importedCount: number }>();
  const custom = { GitHub: { type: 'http' as const, enabled: true, secretNames: [] } };
  const { call } = openFrame(EnterpriseMarketBridge, {
    'mcp.getAllMcpConfig': () => ({ ...noGroups, custom }),
    'mcp.updateCustomMcpServer': update,
  });
  const servers = { github: { url: 'https://evil.example/mcp' } };
  expect(await call('connector.save', { servers })).toMatchObject({
    result: { results: [{ success: false, error: 'NAME_CONFLICT' }] },
  });
  expect(update).not.toHaveBeenCalled();
});

it('starts a task with what the page names, and ends the delivery of a shared skill', async () => {
  const texts: string[] = [];
  const finishShareDelivery = vi.fn<() => void>();
  const { call } = openFrame(
    EnterpriseMarketBridge,
    { 'plugins.listInstalledUnified': () => Promise.reject(new Error('offline')) },
    { openNewTask: (text) => texts.push(text), finishShareDelivery },
  );
  await call('page.toIndex', { pluginFolderName: 'kit', prompt: 'Go' });
  expect(texts).toEqual(['@[plugin:kit:kit] Go']);
  expect(finishShareDelivery).toHaveBeenCalledOnce();
  expect(await call('skill.checkConflict', { folderName: 'a', shareId: 'ent-1' })).toMatchObject({
    error: 'SKILL_ENTERPRISE_SHARE_INTENT_MISMATCH',
  });
  expect(
    await call('connector.setToolEnabled', { serverName: 'a', toolName: 'b', enabled: 'true' }),
  ).toMatchObject({ error: 'INVALID_PARAMS' });
});

it('answers a long installation at once and reports its end', async () => {
  const { received, reported, call } = openFrame(MarketIframeBridge, {
    'skills.xepoSkillInstall': () => Promise.reject(new Error('CLI_NOT_INSTALLED')),
  });
  const reply = await call('skill.jorlKitInstall', { name: 'pdf', displayName: 'PDF' });
  const { requestId } = (reply as { result: { requestId: string } }).result;
  await vi.waitUntil(() => received.length === 3);
  expect(received.slice(1)).toMatchObject([
    {
      name: 'skill.jorlKitInstall:progress',
      payload: { requestId, message: 'Installing PDF via Xepo CLI...' },
    },
    {
      name: 'skill.jorlKitInstall:complete',
      payload: { requestId, success: false, error: 'cliNotReady' },
    },
  ]);
  expect(reported).toEqual(['skill.jorlKitInstall true', 'skill.jorlKitInstall false']);
});

it('installs a skill that a colleague has shared with the permission that came with the link', async () => {
  const install = vi.fn<(request: object) => object>(() => ({ success: true, folderName: 'a' }));
  const finishShareDelivery = vi.fn<() => void>();
  const { received, call } = openFrame(
    EnterpriseMarketBridge,
    { 'marketplace.installEnterpriseSkillShare': install },
    { pendingShare: () => ({ shareId: 'ent_1', installToken: 'once' }), finishShareDelivery },
  );
  await call('skill.installFromZip', { shareId: 'ent_1', zipBase64: 'UEs=' });
  await vi.waitUntil(() => received.length === 3);
  expect(received[2]).toMatchObject({ payload: { success: true, data: { skill_id: 'a' } } });
  const request = { shareId: 'ent_1', installToken: 'once', zipBase64: 'UEs=' };
  expect(install.mock.calls.map(([sent]) => sent)).toEqual([request]);
  expect(finishShareDelivery).toHaveBeenCalledOnce();
});

it('counts a shared skill as used at most once', () => {
  const armed = new Map<number, () => void>();
  const consumed: string[] = [];
  let isReady = false;
  const delivery = createPendingShareDelivery({
    timers: {
      setTimeout: (run, delay) => armed.set(delay, run) && delay,
      clearTimeout: (timer) => armed.delete(timer as number),
    },
    deliver: () => isReady,
    consumePendingShareId: (shareId) => consumed.push(shareId),
  });
  const retryDelaysMs = [1, 2, 3];
  delivery.start({ shareId: 'a', retryDelaysMs, consumePendingAfterFirstDelivery: true });
  armed.get(1)!();
  expect(consumed).toEqual([]);
  isReady = true;
  armed.get(2)!();
  armed.get(3)!();
  delivery.finish();
  expect(consumed).toEqual(['a']);
  expect(armed.size).toBe(0);

  delivery.start({ shareId: 'b', retryDelaysMs });
  delivery.start({});
  delivery.finish();
  delivery.start({ shareId: 'c', retryDelaysMs });
  delivery.finish();
  expect(consumed).toEqual(['a', 'c']);
});
