import { expect, test } from 'vitest';
import { silentLogger as log } from '#shared/logger.ts';
import { type NotificationEvents, NotificationManager } from './notification-manager.ts';

const listChange = { notificationId: 'n', deviceId: 'd', changeType: 'added', occurredAt: 'now' };
const owner = { sessionId: 's', revision: '1', industry: '', ownerType: 'user' };
const im = { connectionId: 'c', eventId: 'e', ts: 1 };

test.each<[keyof NotificationEvents, object, object | undefined]>([
  ['desktop_session_list_changed', listChange, listChange],
  ['desktop_session_list_changed', { ...listChange, occurredAt: '  ' }, undefined],
  ['session_feed_changed', { reason: 'read', region: 1, other: 1 }, { reason: 'read' }],
  ['session_owner_changed', owner, owner],
  ['session_owner_changed', { ...owner, ownerType: 'team' }, undefined],
  ['session_status', { sessionId: 's', sessionStatus: ' ' }, undefined],
  [
    'session_status',
    { sessionId: 's', sessionStatus: 'idle', deviceId: ' ' },
    { sessionId: 's', sessionStatus: 'idle' },
  ],
  ['im_connection_status_changed', { ...im, reason: '' }, im],
  ['im_connection_status_changed', { ...im, ts: Infinity }, undefined],
  [
    'sandbox_status',
    { sessionId: 's', sandbox_status: 'running', ts: 'x' },
    { sessionId: 's', status: 'running' },
  ],
  ['sandbox_status', { sessionId: 's', status: 'odd', sandbox_status: 'running' }, undefined],
])('reads "%s" from %j', (method, params, expected) => {
  const manager = new NotificationManager({ connect: () => new Promise(() => {}), log });
  const events: unknown[] = [];
  manager.on(method, (event) => events.push(event));
  manager.receive({ method, params });
  manager.receive({ method: 'toString', params });
  expect(events).toEqual(expected ? [expected] : []);
});
