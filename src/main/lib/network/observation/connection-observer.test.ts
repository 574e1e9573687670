import { Socket } from 'node:net';
import type { buildConnector } from 'undici';
import { expect, it, vi } from 'vitest';
import {
  type ConnectionObservation,
  findFailedConnectionId,
  observeConnector,
  runInConnectionObservation,
} from './connection-observer.ts';

function setUp(connector: buildConnector.connector) {
  const emit = vi.fn<ConnectionObservation['emit']>(() => {
    throw new Error('The statistics are down');
  });
  const endAttempt = vi.fn<() => void>();
  const done = vi.fn<buildConnector.Callback>();
  const target = { hostname: 'a.test', protocol: 'https:', port: '443' };
  const connect = () =>
    runInConnectionObservation({ source: 'system-dns', emit, onAttempt: () => endAttempt }, () =>
      observeConnector(connector)(target, done),
    );
  return { connect, done, endAttempt, reported: () => emit.mock.lastCall![0] };
}

it('links a failed request to the event of its connection, even if reporting fails', () => {
  const cause = new Error('refused');
  const { connect, done, reported } = setUp((_target, callback) => callback(cause, null));
  connect();
  expect(done).toHaveBeenCalledWith(cause, null);
  const id = findFailedConnectionId(new Error('fetch failed', { cause }));
  expect(reported()).toMatchObject({ outcome: 'failure', connection_id: id });
});

it('links a later error of an open connection too', () => {
  const socket = new Socket().on('error', () => {});
  const { connect, reported } = setUp((_target, callback) => callback(null, socket));
  connect();
  const reset = new Error('reset');
  socket.emit('error', reset);
  const id = findFailedConnectionId(reset);
  expect(reported()).toMatchObject({ outcome: 'success', connection_id: id });
});

it('ends the attempt of a connector that throws', () => {
  const { connect, endAttempt, reported } = setUp(() => {
    throw new Error('invalid port');
  });
  expect(connect).toThrow('invalid port');
  expect(reported().outcome).toBe('failure');
  expect(endAttempt).toHaveBeenCalledOnce();
});
