import { createServer, type IncomingMessage } from 'node:http';
import { setImmediate } from 'node:timers/promises';
import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { WebSocketServer } from 'ws';
import { sendWithRenewal } from '#main/auth/api/api-session.ts';
import { announceNetworkReturn } from '#main/lib/network/network-return.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { listen } from '#test/http-servers.ts';
import { createPushConnection } from '../dorpa/gateway/push-connection.ts';
import { TeamsWsClient } from '../msteams/gateway/teams-ws-client.ts';
import { teamsBot } from '../msteams/test/teams-gateway-stand-in.ts';
import { createStreamConnection } from '../tamblo/connection/stream-connection.ts';

/** Lets the sockets work. Both ends are in this process, so they need turns of its event loop and no time. */
async function settle(): Promise<void> {
  for (let turn = 0; turn < 50; turn += 1) await setImmediate();
}

/** Accepts the credential "new" only. */
async function startGateway() {
  const server = createServer();
  let isDown = false;
  const sockets = new WebSocketServer({
    server,
    verifyClient: ({ req }: { req: IncomingMessage }, accept) => {
      gateway.attempts += 1;
      const credential = req.headers.authorization ?? req.url;
      accept(!isDown && /\bnew$/.test(credential ?? ''), isDown ? 503 : 401);
    },
  });
  sockets.on('connection', (socket) => {
    gateway.connections += 1;
    if (gateway.cutsAtOnce) socket.terminate();
  });
  const port = await listen(server);
  const gateway = {
    url: `ws://127.0.0.1:${port}`,
    attempts: 0,
    connections: 0,
    cutsAtOnce: false,
    setDown: (value: boolean) => (isDown = value),
    cut: () => sockets.clients.forEach((socket) => socket.terminate()),
    /** Leaves the connections open, as a lost network does. */
    fallSilent: () => sockets.clients.forEach((socket) => socket.pause()),
  };
  return gateway;
}

type Gateway = Awaited<ReturnType<typeof startGateway>>;

const platforms: [string, (gateway: Gateway) => Promise<unknown>][] = [
  [
    'Tamblo',
    async ({ url }) => {
      const tickets = ['old', 'new'];
      const connection = createStreamConnection({
        openConnection: async () => `${url}/${tickets.shift() ?? 'new'}`,
        onEvent: async () => {},
        onStatus() {},
        onFailed() {},
        log,
      });
      onTestFinished(() => connection.stop());
      connection.start();
    },
  ],
  [
    'Dorpa',
    async ({ url }) => {
      const connection = createPushConnection({
        gateway: {
          baseUrl: url,
          sendInSession: (send) => sendWithRenewal('old', send, async () => 'new'),
        },
        onMessage: async () => {},
        report() {},
        log,
      });
      onTestFinished(() => connection.stop());
      await connection.connect();
    },
  ],
  [
    'Teams',
    async ({ url }) => {
      const client = new TeamsWsClient({
        url,
        gatewaySessionToken: 'old',
        credentials: teamsBot,
        instanceId: 'computer-1',
        refreshSessionToken: async () => 'new',
        onDelivery: async () => {},
        log,
      });
      onTestFinished(() => client.stop());
      await client.start();
    },
  ],
];

describe.each(platforms)('the socket of %s', (_name, connect) => {
  let gateway: Gateway;
  const passSeconds = async (seconds: number, isEnough = () => false): Promise<void> => {
    await settle();
    for (let passed = 0; passed < seconds && !isEnough(); passed += 1) {
      await vi.advanceTimersByTimeAsync(1000);
      await settle();
    }
  };
  const reconnectsWithin = async (seconds: number): Promise<void> => {
    const { connections } = gateway;
    await passSeconds(seconds, () => gateway.connections > connections);
    expect(gateway.connections).toBe(connections + 1);
  };

  beforeEach(async () => {
    gateway = await startGateway();
    vi.useFakeTimers({
      toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date'],
    });
    onTestFinished(() => void vi.useRealTimers());
    void connect(gateway);
  });

  it('survives a refusal, a cut, silence and a sleep', async () => {
    await passSeconds(3);
    expect(gateway).toMatchObject({ attempts: 2, connections: 1 });
    gateway.cut();
    await reconnectsWithin(5);
    await passSeconds(120);
    gateway.fallSilent();
    await reconnectsWithin(55);
    gateway.fallSilent();
    announceNetworkReturn();
    await reconnectsWithin(23);

    gateway.setDown(true);
    gateway.cut();
    await passSeconds(30);
    gateway.setDown(false);
    announceNetworkReturn();
    await reconnectsWithin(0);
  });

  it('asks a gateway that cuts each connection less and less often', async () => {
    gateway.cutsAtOnce = true;
    await passSeconds(120);
    expect(gateway.connections).toBeGreaterThan(4);
    expect(gateway.connections).toBeLessThan(12);
  });
});
