import { expect, test, vi } from 'vitest';
import { createNonce } from '#shared/embedded-apps/protocol.ts';
import { eventually } from '#test/eventually.ts';
import { connectPages, createPage } from '../test/page-windows.ts';
import { subscribePortalDocumentInfo } from './document-info.ts';
import { PortalAppTransport } from './portal-app-transport.ts';
import { PortalRelayClient } from './portal-relay.ts';
import { parseRelayHandshakeMessage, relayMessage } from './relay-messages.ts';

const [attemptId, relayNonce, appNonce] = [createNonce(), createNonce(), createNonce()];
const hostOrigin = 'https://portal.example';
const port = {} as MessagePort;
const prefix = 'nuvikwork/transport/relay/';

test.each<[string, object, MessagePort[], 'valid' | 'invalid' | 'other']>([
  ['a message of somebody else', { type: 'resize' }, [], 'other'],
  ['an announcement', relayMessage('available'), [], 'valid'],
  [
    'a document with an attempt',
    { type: `${prefix}app-ready`, attemptId, appNonce, hostOrigin },
    [],
    'valid',
  ],
  ['a document without one', { type: `${prefix}app-ready`, appNonce, hostOrigin }, [], 'valid'],
  [
    'an offer with its port',
    relayMessage('offer', { attemptId, relayNonce, appNonce, hostOrigin }),
    [port],
    'valid',
  ],
  [
    'an offer without its port',
    relayMessage('offer', { attemptId, relayNonce, appNonce, hostOrigin }),
    [],
    'invalid',
  ],
  ['a probe with a port', relayMessage('probe', { attemptId }), [port], 'invalid'],
  [
    'an end with half of its names',
    relayMessage('abort', { attemptId, relayNonce, reason: 'closed' }),
    [],
    'invalid',
  ],
  [
    'an end for no known reason',
    { type: `${prefix}abort`, attemptId, reason: 'bored' },
    [],
    'invalid',
  ],
  ['an unknown kind', { type: `${prefix}toString` }, [], 'invalid'],
  ['another member', { ...relayMessage('available'), more: 1 }, [], 'invalid'],
  [
    'an origin with a path',
    { type: `${prefix}app-ready`, appNonce, hostOrigin: `${hostOrigin}/` },
    [],
    'invalid',
  ],
  [
    'a message that is too long',
    { ...relayMessage('available'), more: 'x'.repeat(4096) },
    [],
    'invalid',
  ],
])('%s is checked', (_name, data, ports, expected) => {
  let answer: unknown;
  try {
    answer = parseRelayHandshakeMessage(data, ports);
  } catch (error) {
    answer = (error as Error).message;
  }
  const answers = { valid: data, invalid: 'Relay connection failed', other: undefined };
  expect(answer).toEqual(answers[expected]);
});

function createPair() {
  const [outer, inner] = [createPage(hostOrigin), createPage('https://app.example')];
  const { aInB, bInA } = connectPages(outer, inner);
  const target = { window: bInA, origin: 'https://app.example', portalOrigin: hostOrigin };
  const local = outer as unknown as Window;
  const transport = new PortalAppTransport({
    portal: aInB,
    portalOrigin: hostOrigin,
    local: inner as unknown as Window,
  });
  return { outer, inner, aInB, bInA, target: { ...target, local }, transport };
}

test('a transport carries messages until its portal closes, and ends once', async () => {
  const { target, transport } = createPair();
  const relay = new PortalRelayClient(target, () => true);
  const { port1, port2 } = new MessageChannel();
  relay.bind({ openPort: async () => port2 });
  await transport.start();
  await expect(transport.start()).rejects.toThrow('only start once');
  const received: unknown[] = [];
  const errors: string[] = [];
  const closed = vi.fn<() => void>();
  transport.onmessage = (message) => received.push(message);
  transport.onerror = (error) => errors.push(error.message);
  transport.onclose = closed;
  const message = { jsonrpc: '2.0', method: 'ping' } as const;
  port1.postMessage(message);
  port1.postMessage('noise');
  await eventually(() => received).toEqual([message]);
  await eventually(() => errors).toEqual(['Invalid JSON-RPC transport message']);
  const sent = new Promise((resolve) => {
    port1.addEventListener('message', ({ data }) => resolve(data));
    port1.start();
  });
  await transport.send(message);
  expect(await sent).toEqual(message);
  relay.close();
  await eventually(() => closed.mock.calls.length).toBe(1);
  await transport.close();
  expect(closed).toHaveBeenCalledTimes(1);
  await expect(transport.send(message)).rejects.toThrow('not started');
});

test('a document learns that its portal has no host', async () => {
  const { target, transport } = createPair();
  const relay = new PortalRelayClient(target, () => true);
  relay.bind({ openPort: () => Promise.reject(new Error('No host')) });
  await expect(transport.start()).rejects.toThrow('Relay connection failed');
  relay.close();
});

test('a portal ignores a target that has been replaced', async () => {
  const { target, transport } = createPair();
  const openPort = vi.fn<() => Promise<MessagePort>>();
  const relay = new PortalRelayClient(target, () => {
    throw new Error('The frame has gone');
  });
  relay.bind({ openPort });
  const started = transport.start();
  setTimeout(() => void transport.close(), 20);
  await expect(started).rejects.toThrow('Relay closed during start');
  expect(openPort).not.toHaveBeenCalled();
  relay.close();
});

test('only newer titles of the same connection count', async () => {
  const { outer, bInA, aInB } = createPair();
  const association = { attemptId, relayNonce, appNonce };
  const titles: string[] = [];
  const subscription = subscribePortalDocumentInfo({
    local: outer as unknown as Window,
    portal: bInA,
    portalOrigin: 'https://app.example',
    association,
    isCurrent: () => true,
    onInfo: ({ title }) => titles.push(title),
  });
  subscription.start();
  const tell = (sequence: number, title: string, changes = {}): void =>
    aInB.postMessage(
      {
        namespace: 'nuvikwork/document-info',
        version: 1,
        type: 'snapshot',
        icons: [],
        ...association,
        sequence,
        title,
        ...changes,
      },
      hostOrigin,
    );
  tell(2, 'Second');
  tell(1, 'First');
  tell(3, 'Of another page', { appNonce: createNonce() });
  tell(4, 'Last');
  await eventually(() => titles.at(-1)).toBe('Last');
  expect(titles).toEqual(['Second', 'Last']);
  subscription.close();
});
