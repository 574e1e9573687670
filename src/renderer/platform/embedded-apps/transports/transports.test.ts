import type { JSONRPCMessage } from '@modelcontextprotocol/client';
import { expect, test, vi } from 'vitest';
import { eventually } from '#test/eventually.ts';
import type { AppTransport } from './app-transport.ts';
import {
  DirectWindowTransport,
  type DirectWindowTransportOptions,
} from './direct-window-transport.ts';
import { MessagePortTransport } from './message-port-transport.ts';
import { TransportDeadline } from './transport-deadline.ts';

const ping: JSONRPCMessage = { jsonrpc: '2.0', id: 1, method: 'ping' };

function observe(transport: AppTransport): unknown[] {
  const events: unknown[] = [];
  transport.onmessage = (message) => events.push(message);
  transport.onerror = (error) => events.push(error.message);
  transport.onclose = () => events.push('closed');
  return events;
}

test('a message port carries JSON-RPC, reports everything else and serves one transport only', async () => {
  const { port1, port2 } = new MessageChannel();
  const transport = new MessagePortTransport(port1);
  const events = observe(transport);
  await expect(transport.send(ping)).rejects.toThrow('Transport is not started');
  await transport.start();
  await expect(transport.start()).rejects.toThrow('Transport can only start once');

  const sent: unknown[] = [];
  port2.addEventListener('message', ({ data }) => sent.push(data));
  port2.start();
  // The library's messages may have members that JSON does not know.
  const notification = { jsonrpc: '2.0', method: 'x', params: { at: new Date(0) } } as const;
  await transport.send(notification);
  await expect(transport.send({ text: 'x' } as never)).rejects.toThrow('Invalid outgoing');
  port2.postMessage(ping);
  port2.postMessage({ jsonrpc: '2.0', id: 1, method: 'ping', params: { at: new Date() } });
  port2.postMessage('hello');
  await eventually(() => events).toHaveLength(3);
  const invalid = 'Invalid JSON-RPC transport message';
  expect(events).toEqual([ping, invalid, invalid]);
  const params = { at: '1970-01-01T00:00:00.000Z' };
  expect(sent).toEqual([{ jsonrpc: '2.0', method: 'x', params }]);

  const closing = transport.close();
  expect(events).toHaveLength(3);
  expect(transport.close()).toBe(closing);
  await closing;
  expect(events.slice(3)).toEqual(['closed']);
  expect(() => new MessagePortTransport(port1)).toThrow('already belongs to a Transport');
  expect(() => new MessagePortTransport({} as MessagePort)).toThrow('A usable MessagePort');
});

test('a transport closes when its receiver has lost a message', async () => {
  const { port1, port2 } = new MessageChannel();
  const transport = new MessagePortTransport(port1);
  const events = observe(transport);
  transport.onmessage = () => {
    throw new Error('lost');
  };
  await transport.start();
  port2.postMessage(ping);
  await eventually(() => events.at(-1)).toBe('closed');
  expect(events).toEqual(['Transport message callback failed', 'closed']);
});

const nonce = 'a'.repeat(32);

function createWindows(options: Partial<DirectWindowTransportOptions> = {}) {
  const localWindow = new EventTarget();
  const posted: [message: unknown, origin: unknown][] = [];
  const peerWindow = {
    postMessage: (message: unknown, origin?: unknown) => posted.push([message, origin]),
  };
  const transport = new DirectWindowTransport({
    localWindow: localWindow as unknown as Window,
    peerWindow: peerWindow as unknown as Window,
    peerOrigin: 'https://app.example',
    connectionNonce: nonce,
    wireVersion: 2,
    consumeControl: () => false,
    ...options,
  });
  const dispatch = (data: unknown, from: Partial<MessageEventInit> = {}): void => {
    const fields = { data, source: peerWindow, origin: 'https://app.example', ports: [], ...from };
    localWindow.dispatchEvent(Object.assign(new Event('message'), fields));
  };
  return { transport, events: observe(transport), posted, dispatch };
}

const envelope = { namespace: 'nuvikwork/transport/direct', version: 1, nonce, message: ping };
const invalid = 'Invalid JSON-RPC transport message';

test.each<[string, unknown, unknown[], unknown[]]>([
  ['an envelope', envelope, [], [ping]],
  ['an envelope with a fifth member', { ...envelope, more: 1 }, [], [invalid]],
  ['an envelope of another connection', { ...envelope, nonce: 'b'.repeat(32) }, [], []],
  ['a bare message', ping, [ping], []],
  ['bare data of another kind', { hello: 1 }, [invalid], [invalid]],
  ['a relay host message', { namespace: 'nuvikwork/relay-host', ...ping }, [], []],
  ['a relay control message', { type: 'nuvikwork/transport/relay/abort' }, [], []],
])('two windows: %s', async (_name, data, version1, version2) => {
  for (const [wireVersion, expected] of [
    [1, version1],
    [2, version2],
  ] as const) {
    const { transport, events, dispatch } = createWindows({ wireVersion });
    await transport.start();
    dispatch(data);
    dispatch(data, { source: null });
    dispatch(data, { origin: 'https://other.example' });
    expect(events).toEqual(expected);
  }
});

test('two windows: closes ports that nobody asked for and addresses only the exact origin', async () => {
  let isCurrent = true;
  const { transport, events, posted, dispatch } = createWindows({ isCurrent: () => isCurrent });
  await transport.start();
  const { port1 } = new MessageChannel();
  const close = vi.spyOn(port1, 'close');
  dispatch(envelope, { ports: [port1] });
  expect(close).toHaveBeenCalled();
  expect(events).toEqual([invalid]);
  await transport.send(ping);
  expect(posted).toEqual([[envelope, 'https://app.example']]);
  isCurrent = false;
  dispatch(envelope);
  await expect(transport.send(ping)).rejects.toThrow(
    'The registered document is no longer current',
  );
  expect(events).toHaveLength(1);
});

test.each<Partial<DirectWindowTransportOptions>>([
  { peerOrigin: '*' },
  { peerOrigin: 'https://app.example/' },
  { connectionNonce: 'short' },
  { wireVersion: 3 as 2 },
])('two windows: refuses %j', (options) => {
  expect(() => createWindows(options)).toThrow('Direct messaging requires fixed windows');
});

test('a deadline fires once, at the earlier of its two limits', () => {
  vi.useFakeTimers();
  const onTimeout = vi.fn<() => void>();
  const limited = new TransportDeadline({
    timeoutMs: 1000,
    deadline: performance.now() + 100,
    onTimeout,
  });
  const completed = new TransportDeadline({ timeoutMs: 1000, onTimeout });
  vi.advanceTimersByTime(99);
  expect(limited.canContinue()).toBe(true);
  expect(completed.complete()).toBe(true);
  vi.advanceTimersByTime(2000);
  expect(limited.complete()).toBe(false);
  expect(onTimeout).toHaveBeenCalledTimes(1);
  vi.useRealTimers();
});
