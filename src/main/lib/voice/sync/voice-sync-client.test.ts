import { expect, onTestFinished, test, vi } from 'vitest';
import type {
  GatewayEvent,
  GatewayState,
} from '#main/lib/device-sync/gateway/device-gateway-client.ts';
import type { GatewayConnectionLease } from '#main/lib/device-sync/gateway/gateway-connection.ts';
import { GatewayError } from '#main/lib/device-sync/gateway/gateway-error.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { VOICE_ROUTE } from '#shared/voice/voice-gateway.ts';
import { VoiceSyncClient } from './voice-sync-client.ts';

/** Connects over a gateway whose answers the test gives. */
function connect(answer: (route: string) => object) {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const events = new Emitter<GatewayEvent>();
  const calls: string[] = [];
  const gateway = {
    state: 'ready' as GatewayState,
    unavailable: false,
    getState: () => gateway.state,
    async call(route: string) {
      if (gateway.state !== 'ready') throw new GatewayError('NOT_CONNECTED', 'Not connected');
      calls.push(route);
      return { status: 200, payload: Buffer.from(JSON.stringify(answer(route))) };
    },
  };
  const become = (state: GatewayState): void => {
    gateway.state = state;
    events.emit({ kind: 'state', state });
  };
  const client = new VoiceSyncClient({
    lease: { client: gateway, connection: {} } as unknown as GatewayConnectionLease,
    environment: 'staging',
    onGatewayEvent: events.on,
    onChanged: () => {},
    log,
  });
  onTestFinished(() => client.stop('test'));
  client.start();
  return { client, calls, become };
}

test('connects again if the recognition service was not ready, and repeats calls without an answer', async () => {
  const refusals = [VOICE_ROUTE.connect, VOICE_ROUTE.connect, VOICE_ROUTE.drain];
  const { client, calls } = connect((route) => {
    if (route !== refusals[0]) return { sid: 's' };
    refusals.shift();
    throw new Error(`${route} timed out`);
  });
  const answer = client.request(VOICE_ROUTE.drain, {});
  await vi.advanceTimersByTimeAsync(10_000);
  expect(client.getSessionSnapshot()).toMatchObject({ scope: 'sync-recovery', sid: 's' });
  expect(await answer).toMatchObject({ status: 200 });
  const { connect: connecting, drain } = VOICE_ROUTE;
  expect(calls).toEqual([connecting, connecting, connecting, drain, drain]);
});

test('gives tasks up after a minute without a connection, however often that is tried', async () => {
  const { client, become } = connect(() => ({ sid: 's' }));
  await vi.advanceTimersByTimeAsync(0);
  const onLost = vi.fn<(reason: string) => void>();
  const request = { language: 'en', hotwords: [] };
  client.openChannel('a', { request, onMessage: () => {}, onLost });
  for (let seconds = 0; seconds < 60; seconds += 10) {
    become('registering');
    become('backoff');
    expect(onLost).not.toHaveBeenCalled();
    await vi.advanceTimersByTimeAsync(10_000);
  }
  expect(onLost).toHaveBeenCalledOnce();
});
