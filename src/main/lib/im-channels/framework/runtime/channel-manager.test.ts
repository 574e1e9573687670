import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { createIdentityEncryptionProvider } from '#main/lib/mcp/connectors/connector-encryption.ts';
import { testSecrets } from '#main/lib/mcp/test/runtime.ts';
import { watchNetworkReturn } from '#main/lib/network/network-return.ts';
import { errorMessage } from '#shared/errors.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { openTestDatabase } from '#test/database.ts';
import { installTestIdentity, runWithTestIdentity, testIdentityScope } from '#test/identity.ts';
import { sentOutcome } from '../platform-adapter/delivery-outcome.ts';
import type { FinalMessageRequest } from '../plugins/reply-records.ts';
import { createChannelConfigFacet } from '../configuration/config-facet.ts';
import { IdentityChannelConfigRepository } from '../configuration/config-repository.ts';
import { ChannelStateRepository } from '../configuration/state-repository.ts';
import { deriveMessageCapabilities } from '../platform-adapter/message-capabilities.ts';
import type { ChannelPluginInput, ChannelRuntimeContext } from '../plugins/channel-plugin.ts';
import { ChannelPluginRegistry } from '../plugins/channel-plugin-registry.ts';
import { defineChannelPlugin } from '../plugins/define-channel-plugin.ts';
import { ChannelManager } from './channel-manager.ts';

const complete = { enabled: true, token: 'xoxb-1' };

beforeEach(() => {
  vi.useFakeTimers();
  openTestDatabase();
  onTestFinished(installTestIdentity());
});
afterEach(() => vi.useRealTimers());

/** Creates a manager with one channel. `starts` has the context of each start, `stops` the reason of each stop. */
function createManager({
  lifecycle = {},
  config = {},
  stop = async () => {},
}: {
  lifecycle?: Partial<ChannelPluginInput['lifecycle']>;
  config?: Partial<ChannelPluginInput['config']>;
  stop?: (reason: string) => Promise<void>;
} = {}) {
  const encryption = createIdentityEncryptionProvider(() => secrets);
  const secrets = testSecrets();
  const starts: ChannelRuntimeContext[] = [];
  const stops: string[] = [];
  const received: string[] = [];
  const blocked = new Set<string>();
  const manager = new ChannelManager({
    plugins: new ChannelPluginRegistry({ log }),
    configs: new IdentityChannelConfigRepository(encryption),
    states: new ChannelStateRepository({ encryption, log }),
    getUnavailableReason: (id) => (blocked.has(id) ? 'Ask your administrator' : undefined),
    host: {
      handleInboundEnvelope: async ({ messageId }) => void received.push(messageId),
      handleCardPress: () => true,
      createMediaDirectory: () => '/media',
      fetch: globalThis.fetch,
      createLogger: () => log,
    },
    describeFailure: errorMessage,
    onChanged: () => {},
    stopTimeoutMs: 1000,
    now: Date.now,
    random: () => 0.5,
    log,
  });
  const plugin = defineChannelPlugin({
    id: 'chat',
    capabilities: { chatTypes: ['direct'] },
    config: {
      ...createChannelConfigFacet({ isConfigured: ({ token }) => Boolean(token) }),
      ...config,
    },
    lifecycle: {
      async start(context) {
        starts.push(context);
        return {
          async stop(reason) {
            stops.push(reason);
            await stop(reason);
          },
        };
      },
      ...lifecycle,
    },
    message: {
      capabilities: deriveMessageCapabilities(
        { streaming: false, progressUpdates: false, media: false },
        false,
        false,
      ),
      adapter: {
        sendFinal: async ({ target }) =>
          sentOutcome([{ channelId: target.channelId, platformMessageId: 'm1', timestamp: 1 }]),
      },
    },
    security: { supportedAccessPolicies: ['open'], belongsToOnePerson: false },
  });
  manager.register(plugin);
  return { manager, starts, stops, received, blocked };
}

const settle = () => vi.advanceTimersByTimeAsync(0);
const message = {
  target: { channelId: 'chat', conversationId: 'c1', conversationType: 'direct' },
  presentation: { kind: 'text', text: 'Hi' },
} as FinalMessageRequest;

it('runs a channel only while it is configured, enabled and allowed', async () => {
  const { manager, starts, stops, blocked } = createManager();
  expect(manager.getStatus('chat')).toBe('unconfigured');
  await manager.saveConfig('chat', { enabled: true });
  expect([manager.getStatus('chat'), starts.length]).toEqual(['unconfigured', 0]);
  await manager.saveConfig('chat', { ...complete, enabled: 'true' });
  expect([manager.getStatus('chat'), starts.length]).toEqual(['stopped', 0]);

  await manager.saveConfig('chat', complete);
  expect([manager.getStatus('chat'), starts.length]).toEqual(['connecting', 1]);
  starts[0]!.report('connected');
  expect(manager.getStatus('chat')).toBe('connected');

  blocked.add('chat');
  await manager.reconcileWithPolicy();
  expect([manager.getStatus('chat'), stops]).toEqual(['stopped', ['policy-change']]);
  expect(manager.getChannelErrors()).toEqual({ chat: 'Ask your administrator' });
  blocked.clear();
  await manager.reconcileWithPolicy();
  expect([manager.getStatus('chat'), starts.length]).toEqual(['connecting', 2]);
});

it('connects again with growing delays, and at once after a success', async () => {
  const { manager, starts, stops } = createManager();
  await manager.saveConfig('chat', complete);
  for (const delay of [1000, 2000, 4000]) {
    const { length } = starts;
    starts.at(-1)!.report('failed', 'refused');
    expect([manager.getStatus('chat'), manager.getChannelErrors().chat]).toEqual([
      'failed',
      'refused',
    ]);
    await vi.advanceTimersByTimeAsync(delay - 1);
    expect(starts).toHaveLength(length);
    await vi.advanceTimersByTimeAsync(1);
    expect(starts).toHaveLength(length + 1);
  }
  expect(stops).toEqual(['reconnect', 'reconnect', 'reconnect']);
  starts.at(-1)!.report('connected');
  starts.at(-1)!.report('failed');
  await vi.advanceTimersByTimeAsync(1000);
  expect(starts).toHaveLength(5);

  // The client's own reconnection makes ours unnecessary, if it succeeds.
  starts.at(-1)!.report('failed');
  starts.at(-1)!.report('connected');
  await vi.advanceTimersByTimeAsync(600_000);
  expect(starts).toHaveLength(5);
  starts.at(-1)!.report('connecting', 'offline');
  await vi.advanceTimersByTimeAsync(120_000);
  expect([manager.getStatus('chat'), manager.getChannelErrors().chat]).toEqual([
    'failed',
    'offline',
  ]);
  await vi.advanceTimersByTimeAsync(1000);
  expect(starts).toHaveLength(6);
});

it('connects early when the network returns, unless only the user can help', async () => {
  const { manager, starts } = createManager();
  let addresses = '10.0.0.2';
  onTestFinished(
    watchNetworkReturn({
      isNeeded: () => manager.hasFailedChannels(),
      // Whoever notices it may still run as the previous identity.
      onReturn: () =>
        runWithChatIdentityScope(testIdentityScope('bob'), () => manager.reconnectEarly()),
      readAddresses: () => addresses,
    }),
  );
  await manager.saveConfig('chat', complete);
  for (let attempt = 0; attempt < 10; attempt++) {
    starts.at(-1)!.report('failed');
    await vi.advanceTimersByTimeAsync(300_000);
  }
  starts.at(-1)!.report('failed');
  const { length } = starts;
  await vi.advanceTimersByTimeAsync(20_000);
  expect(starts).toHaveLength(length);
  addresses = '10.0.0.3';
  await vi.advanceTimersByTimeAsync(10_000);
  expect(starts).toHaveLength(length + 1);

  starts.at(-1)!.report('failed', 'Signed out', { needsUser: true });
  manager.reconnectEarly();
  await vi.advanceTimersByTimeAsync(600_000);
  expect(starts).toHaveLength(length + 1);
  for (const earlier of starts.slice(0, -1)) earlier.report('connected');
  expect(manager.getStatus('chat')).toBe('failed');
});

it('starts once when settings are saved repeatedly', async () => {
  const { manager, starts } = createManager({ lifecycle: { options: { restartDelayMs: 50 } } });
  const saves = [1, 2, 3].map((token) => manager.saveConfig('chat', { ...complete, token }));
  await vi.advanceTimersByTimeAsync(200);
  await Promise.all(saves);
  expect(starts.map(({ config }) => config.token)).toEqual([3]);
});

it('counts as connected once it can send, and closes a connection that comes too late', async () => {
  let open = (): void => {};
  const closed = vi.fn<() => void>();
  const { manager } = createManager({
    lifecycle: {
      async start(context) {
        context.report('connected');
        await new Promise<void>((resolve) => (open = resolve));
        return { stop: closed };
      },
    },
  });
  await manager.saveConfig('chat', complete);
  expect(manager.getStatus('chat')).toBe('connecting');
  open();
  await settle();
  expect(manager.getStatus('chat')).toBe('connected');

  await manager.saveConfig('chat', complete);
  closed.mockClear();
  await manager.stopChannel('chat', 'quit');
  open();
  await manager.waitForIdentityShutdown();
  expect(closed).toHaveBeenCalledOnce();
  expect(manager.getStatus('chat')).toBe('stopped');
});

it('keeps the next identity waiting for a connection that hangs, and no longer', async () => {
  let close = (): void => {};
  const closed = new Promise<void>((resolve) => (close = resolve));
  const { manager, stops } = createManager({ stop: () => closed });
  await manager.saveConfig('chat', complete);
  const stopped = manager.stopAll('identity-change').catch(errorMessage);
  await vi.advanceTimersByTimeAsync(1000);
  expect(await stopped).toContain('took longer');
  expect(manager.getStatus('chat')).toBe('failed');
  await expect(manager.waitForIdentityShutdown()).rejects.toThrow('IDENTITY_CHANNEL_CLOSE_FAILED');
  close();
  await settle();
  await manager.stopAll('identity-change');
  await manager.waitForIdentityShutdown();
  expect(stops).toEqual(['identity-change']);
});

it('gives a plugin nothing once its start is over', async () => {
  const { manager, starts, received } = createManager();
  await manager.saveConfig('chat', complete);
  const first = starts[0]!;
  const envelope = { channelId: 'chat', messageId: 'm1' } as Parameters<typeof first.receive>[0];
  await first.receive(envelope);
  await expect(first.receive({ ...envelope, channelId: 'slack' })).rejects.toThrow(
    'IDENTITY_CHANNEL_CONTEXT_REQUIRED',
  );
  // Settings that the channel stores itself do not end its start.
  await first.saveConfig({ ...complete, botName: 'Ada' });
  await first.receive(envelope);
  expect(received).toEqual(['m1', 'm1']);
  expect(manager.getConfig('chat')).toMatchObject({ botName: 'Ada' });

  await manager.restartChannel('chat');
  expect(first.signal.aborted).toBe(true);
  await expect(first.receive(envelope)).rejects.toThrow('aborted');
  expect(() => first.run(() => {})).toThrow('IDENTITY_CHANNEL_GENERATION_STALE');
  expect(received).toHaveLength(2);
});

it('never answers for one identity through the connection of another', async () => {
  const { manager } = createManager();
  await manager.saveConfig('chat', complete);
  expect(await manager.sendFinal(message)).toMatchObject({ status: 'sent' });
  const outcome = await runWithTestIdentity(() => manager.sendFinal(message), 'bob');
  expect(outcome).toMatchObject({ status: 'failed', receipts: [] });
  expect(runWithTestIdentity(() => manager.getConfig('chat'), 'bob')).toBeUndefined();
  const readStatus = () => manager.getStatus('chat');
  expect([readStatus(), runWithTestIdentity(readStatus, 'bob')]).toEqual([
    'connecting',
    'unconfigured',
  ]);
  await manager.stopChannel('chat', 'quit');
  expect(await manager.sendFinal(message)).toMatchObject({ status: 'failed' });
});

it('deletes settings only if nobody has changed them and the platform agrees', async () => {
  let action = 'keep';
  const { manager, starts } = createManager({
    config: { cleanupBeforeDelete: async () => ({ action }) },
  });
  await manager.saveConfig('chat', complete);
  manager.getState('chat').set('cursor', 7);
  await expect(manager.deleteConfig('chat')).rejects.toThrow('CHANNEL_DELETION_REFUSED');
  expect([manager.getConfig('chat'), starts.length]).toEqual([complete, 2]);

  action = 'proceed';
  const deletion = manager.deleteConfig('chat').catch(errorMessage);
  await manager.saveConfigOnly('chat', { ...complete, token: 'xoxb-2' });
  expect(await deletion).toBe('IDENTITY_CHANNEL_CONFIG_STALE');
  expect(manager.getConfig('chat')).toMatchObject({ token: 'xoxb-2' });
  expect(manager.getState('chat').get('cursor')).toBe(7);

  expect(manager.getStatus('chat')).toBe('connecting');

  await manager.deleteConfig('chat');
  expect([manager.getConfig('chat'), manager.getStatus('chat')]).toEqual([
    undefined,
    'unconfigured',
  ]);
  expect(manager.getState('chat').get('cursor')).toBeUndefined();
});
