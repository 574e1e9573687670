import { expect, test } from 'vitest';
import { Emitter } from '#shared/async/emitter.ts';
import {
  disposeCliIdentityTicketOwner,
  openCliIdentityTicketOwner,
} from './cli-identity-tickets.ts';

test('tickets are valid until the machine sleeps or their owner ends', () => {
  const resumed = new Emitter();
  const open = () => openCliIdentityTicketOwner({ onResumed: resumed.on });
  const owner = open();
  expect(open()).toBe(owner);
  const subject = { identityKey: 'ann', connectorId: 'one', configRevision: 1 };
  const ticket = owner.issue(subject);
  expect(owner.resolve(ticket)).toEqual(subject);
  const { generation } = owner;
  resumed.emit();
  expect(owner.resolve(ticket)).toBeUndefined();
  expect(owner.generation).toBeGreaterThan(generation);

  const later = owner.issue(subject);
  let isCleanedUp = false;
  owner.onDispose(() => (isCleanedUp = true));
  disposeCliIdentityTicketOwner();
  expect({ isCleanedUp, subject: owner.resolve(later) }).toEqual({ isCleanedUp: true });
  const next = open();
  expect(next).not.toBe(owner);
  disposeCliIdentityTicketOwner();
});
