import { expect, onTestFinished, test } from 'vitest';
import type { AgentEvent, AgentEventErrorCode } from '#shared/embedded-apps/agent-event-records.ts';
import { AGENT_EVENTS_V1_EXTENSION } from '#shared/embedded-apps/protocol.ts';
import { eventually } from '#test/eventually.ts';
import { AppHostConnection } from '../app-connection/app-host-connection.ts';
import { MessagePortTransport } from '../transports/message-port-transport.ts';
import {
  type AgentEventObserver,
  agentEventHostCapabilities,
  bindAgentEventSource,
} from './bind-agent-event-source.ts';

const info = { name: 'test', version: '1' };
const eventOf = (reason: string): AgentEvent => ({
  type: 'content_blocked',
  session_id: 'session',
  reason,
});

/** Connects both ends, whose messages travel over a real port. */
async function connect(isAvailable: () => boolean = () => true, appCapabilities = {}) {
  const observers: AgentEventObserver[] = [];
  const counts = { stopped: 0 };
  const host = new AppHostConnection('host', info, { experimental: agentEventHostCapabilities() });
  const options = {
    async observe(_id: string, observer: AgentEventObserver) {
      if (!isAvailable()) throw new Error('No conversation');
      observers.push(observer);
      return () => void (counts.stopped += 1);
    },
    report: () => undefined,
  };
  bindAgentEventSource(host, options);
  expect(() => bindAgentEventSource(host, options)).toThrow('bound once');
  const app = new AppHostConnection('app', info, appCapabilities);
  const ends: string[] = [];
  app.addErrorListener((error) => ends.push(String((error as { code?: string }).code)));
  onTestFinished(async () => {
    await Promise.allSettled([host.close(), app.close()]);
  });
  const { port1, port2 } = new MessageChannel();
  await host.connect(new MessagePortTransport(port1));
  await app.connect(new MessagePortTransport(port2));
  await eventually(() => host.getState()).toBe('ready');
  return { host, app, observers, counts, ends };
}

test('a document gets the events in order while it listens', async () => {
  const { app, observers, counts } = await connect();
  expect(observers).toEqual([]);
  const seen: number[] = [];
  const listener = ({ sequenceNumber }: { sequenceNumber: number }): void =>
    void seen.push(sequenceNumber);
  app.addAgentEventListener(listener);
  await eventually(() => observers.length).toBe(1);
  observers[0]!.receive(Array.from({ length: 40 }, (_, index) => eventOf(`${index}`)));
  await eventually(() => seen.length).toBe(40);
  expect(seen).toEqual(Array.from({ length: 40 }, (_, index) => index + 1));
  app.removeAgentEventListener(listener);
  await eventually(() => counts.stopped).toBe(1);
  // A later listener begins anew.
  app.addAgentEventListener(listener);
  await eventually(() => observers.length).toBe(2);
  observers[1]!.receive([eventOf('again')]);
  await eventually(() => seen.at(-1)).toBe(1);
});

test('an older document gets the events without asking', async () => {
  const v1 = { receive: true, format: { type: 'nuvikwork/agent-event', version: '1' } };
  const capabilities = { experimental: { [AGENT_EVENTS_V1_EXTENSION]: v1 } };
  const { app, observers } = await connect(undefined, capabilities);
  await eventually(() => observers.length).toBe(1);
  const seen: unknown[] = [];
  app.addAgentEventListener(({ event }) => seen.push(event));
  observers[0]!.receive([eventOf('one')]);
  await eventually(() => seen.length).toBe(1);
  expect(seen).toEqual([eventOf('one')]);
});

test.each<[string, AgentEventErrorCode, (observer: AgentEventObserver) => void]>([
  ['the source ends', 'SOURCE_UNAVAILABLE', ({ end }) => end('SOURCE_UNAVAILABLE')],
  [
    'an event is too large',
    'EVENT_TOO_LARGE',
    ({ receive }) => receive([eventOf('x'.repeat(2 ** 20))]),
  ],
])('the document learns that %s', async (_name, code, act) => {
  const { app, observers, counts, ends } = await connect();
  app.addAgentEventListener(() => undefined);
  await eventually(() => observers.length).toBe(1);
  act(observers[0]!);
  await eventually(() => ends).toEqual([code]);
  expect(counts.stopped).toBe(1);
});

test('a document learns that there is nothing to follow', async () => {
  const { app, ends } = await connect(() => false);
  app.addAgentEventListener(() => undefined);
  await eventually(() => ends.length).toBe(1);
  expect(ends).toEqual(['SOURCE_UNAVAILABLE']);
});
