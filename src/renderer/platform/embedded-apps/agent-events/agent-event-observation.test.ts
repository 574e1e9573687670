import { expect, test } from 'vitest';
import { withAgentEventSelection } from '#shared/embedded-apps/agent-event-capabilities.ts';
import {
  AGENT_EVENT_FORMAT,
  type AgentEventDemand,
} from '#shared/embedded-apps/agent-event-records.ts';
import { measureJson } from '#shared/embedded-apps/json-data.ts';
import { eventually } from '#test/eventually.ts';
import { AgentEventObservation } from './agent-event-observation.ts';

const v1 = 'nuvikwork/agent-events/v1';
const v2 = 'nuvikwork/agent-events/v2';
const hostEntry = {
  send: true,
  demand: true,
  formats: [AGENT_EVENT_FORMAT],
  source: 'desktop',
  sourceVersion: 1,
};

function createEvents(first: number, count = 1, text = ''): object[] {
  return Array.from({ length: count }, (_, index) => ({
    format: AGENT_EVENT_FORMAT,
    source: 'desktop',
    sourceVersion: 1,
    sequenceNumber: first + index,
    event: { type: 'content_blocked', session_id: 's', reason: text },
  }));
}

function observe(version: 'v1' | 'v2', { answersDemands = true } = {}) {
  const host = { experimental: { [version === 'v1' ? v1 : v2]: hostEntry } };
  const demands: (AgentEventDemand & { answer: (result?: Partial<AgentEventDemand>) => void })[] =
    [];
  const reported: string[] = [];
  const failures: Error[] = [];
  const memory = { reserved: 0 };
  const observation = new AgentEventObservation(withAgentEventSelection({}), {
    report: (error) => reported.push(error.message),
    captureReporter: () => (error) => reported.push(error.message),
    reserve: (value) => {
      memory.reserved += 1;
      return { value: structuredClone(value), release: () => (memory.reserved -= 1) };
    },
    canReceive: () => true,
    demand: (demand) =>
      new Promise((resolve) => {
        const answer = (result?: Partial<AgentEventDemand>): void =>
          resolve({ ...demand, ...result });
        demands.push({ ...demand, answer });
        if (answersDemands) answer();
      }),
    stopFailed: (error) => failures.push(error),
  });
  const received: number[] = [];
  const listener = (event: { sequenceNumber: number }): void => {
    received.push(event.sequenceNumber);
  };
  const send = (events: object[]): void => {
    const subscriptionId = demands.findLast(({ active }) => active)?.subscriptionId;
    observation.receive(version === 'v1' ? { events } : { subscriptionId, events }, false, version);
  };
  return { observation, host, demands, reported, failures, memory, received, listener, send };
}

test('version 2: subscribes with the first listener and stops with the last', async () => {
  const { observation, host, demands, received, listener, send, memory } = observe('v2', {
    answersDemands: false,
  });
  observation.ready(host);
  observation.add(listener);
  expect(demands).toMatchObject([{ revision: 1, active: true }]);
  send(createEvents(1, 2));
  expect(received).toEqual([]);
  expect(memory.reserved).toBe(1);
  demands[0]!.answer();
  await eventually(() => received).toEqual([1, 2]);
  expect(memory.reserved).toBe(0);
  send(createEvents(3));
  observation.receive({ subscriptionId: 'f'.repeat(32), events: createEvents(9) });
  expect(received).toEqual([1, 2, 3]);

  observation.remove(listener);
  observation.add(listener);
  const [first, stop, second] = demands;
  expect(stop).toMatchObject({ revision: 2, active: false, subscriptionId: first!.subscriptionId });
  expect(second).toMatchObject({ revision: 3, active: true });
  expect(second!.subscriptionId).not.toBe(first!.subscriptionId);
});

test.each<[string, (send: (events: object[]) => void) => void, string]>([
  ['a sequence that starts at 2', (send) => send(createEvents(2)), 'PROTOCOL_ERROR'],
  ['another source', (send) => send([{ ...createEvents(1)[0], source: 'web' }]), 'PROTOCOL_ERROR'],
  ['an invalid event', (send) => send([{ ...createEvents(1)[0], event: {} }]), 'PROTOCOL_ERROR'],
  [
    'too large a message',
    (send) => send(createEvents(1, 1, 'x'.repeat(2 ** 20))),
    'EVENT_TOO_LARGE',
  ],
])('version 2: %s ends the subscription', async (_name, breach, code) => {
  const { observation, host, demands, reported, received, listener, send } = observe('v2');
  observation.ready(host);
  observation.add(listener);
  breach(send);
  await eventually(() => reported).toEqual([`Agent event observation ended: ${code}`]);
  expect(received).toEqual([]);
  expect(demands.at(-1)).toMatchObject({ revision: 2, active: false });
});

test('version 2: accepts a message of exactly 1 MiB', async () => {
  const { observation, host, demands, received, listener, send, memory } = observe('v2');
  observation.ready(host);
  observation.add(listener);
  const { subscriptionId } = demands[0]!;
  const params = { subscriptionId, events: createEvents(1) };
  const size = measureJson({ jsonrpc: '2.0', method: `${v2}/events`, params })!;
  send(createEvents(1, 1, 'x'.repeat(2 ** 20 - size)));
  await eventually(() => received.length).toBe(1);
  expect(memory.reserved).toBe(0);
});

test('version 2: queues 256 events before the answer, and no more', async () => {
  const { observation, host, reported, listener, send, memory } = observe('v2', {
    answersDemands: false,
  });
  observation.ready(host);
  observation.add(listener);
  for (let batch = 0; batch < 16; batch += 1) send(createEvents(1 + batch * 16, 16));
  expect(memory.reserved).toBe(16);
  expect(reported).toEqual([]);
  send(createEvents(257));
  expect(reported).toEqual(['Agent event observation ended: DELIVERY_OVERFLOW']);
  expect(memory.reserved).toBe(0);
});

test.each<[Partial<AgentEventDemand>, string]>([
  [{ active: false }, 'SOURCE_UNAVAILABLE'],
  [{ revision: 7 }, 'PROTOCOL_ERROR'],
])('version 2: the answer %j ends the subscription', async (result, code) => {
  const { observation, host, demands, reported, listener } = observe('v2', {
    answersDemands: false,
  });
  observation.ready(host);
  observation.add(listener);
  demands[0]!.answer(result);
  await eventually(() => reported.length).toBe(1);
  expect(reported).toEqual([`Agent event observation ended: ${code}`]);
});

test('version 2: a host that does not confirm a stop fails the connection', async () => {
  const { observation, host, demands, failures, listener } = observe('v2', {
    answersDemands: false,
  });
  observation.ready(host);
  observation.add(listener);
  observation.remove(listener);
  demands[1]!.answer({ active: true });
  await eventually(() => failures.length).toBe(1);
  expect(failures[0]).toMatchObject({
    name: 'TransportError',
    message: 'Unable to stop Agent event observation',
  });
});

test('a host without agent events is reported to the first listener', () => {
  const { observation, demands, reported, listener } = observe('v2');
  observation.ready({});
  observation.add(listener);
  expect(reported).toEqual(['Agent event observation ended: CAPABILITY_UNSUPPORTED']);
  expect(demands).toEqual([]);
});

test('version 1: events wait for a relay that is being prepared', async () => {
  const { observation, host, received, listener, send, reported } = observe('v1');
  const relay = observation.prepareRelay();
  expect(() => observation.prepareRelay()).toThrow('Prepare one Agent relay before connecting');
  observation.ready(host);
  send(createEvents(1, 2));
  const ends: string[] = [];
  const onEnd = ({ code }: { code: string }): void => void ends.push(code);
  relay.subscribe(listener, onEnd);
  expect(received).toEqual([1, 2]);
  relay.finishHandshake();
  observation.add(() => {
    throw new Error('broken listener');
  });
  send(createEvents(3));
  await eventually(() => reported).toEqual(['SDK listener failed']);
  expect(received).toEqual([1, 2, 3]);

  // The only subscription has ended for good, so a later subscriber learns why.
  observation.receive({ reason: { code: 'SOURCE_UNAVAILABLE' } }, true, 'v1');
  relay.subscribe(listener, onEnd);
  expect(ends).toEqual(['SOURCE_UNAVAILABLE', 'SOURCE_UNAVAILABLE']);
  relay.dispose();
  expect(() => relay.subscribe(listener, onEnd)).toThrow('Agent relay is closed');
});

test('closing tells every relay subscriber and asks nothing more of the host', () => {
  const { observation, host, demands, listener } = observe('v2');
  const relay = observation.prepareRelay();
  observation.ready(host);
  const ends: string[] = [];
  relay.subscribe(listener, ({ code }) => void ends.push(code));
  expect(relay.getProtocol()).toBe('v2');
  observation.stop();
  observation.stop();
  expect(ends).toEqual(['SOURCE_UNAVAILABLE']);
  expect(demands).toHaveLength(1);
  expect(relay.getProtocol()).toBeUndefined();
});
