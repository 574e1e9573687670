import { expect, it } from 'vitest';
import { approvalResolution } from './interaction-settlement.ts';

it.each([
  [{}, 'resolved', 'user', 'User rejected the permission request.'],
  [{ message: 'Use the copy.' }, 'resolved', 'user', 'Use the copy.'],
  [
    { denialReason: 'timed-out', message: 'Ignored.' },
    'timed-out',
    'timeout',
    'Permission request timed out.',
  ],
  [
    { denialReason: 'cancelled' },
    'cancelled',
    'cancelled',
    'Permission request was cancelled before completion.',
  ],
] as const)(
  'a refusal with %o is settled as %s',
  (fields, settlementReason, auditSource, message) => {
    const resolution = approvalResolution({
      kind: 'approval',
      toolUseId: 'key',
      approved: false,
      ...fields,
    });
    expect(resolution).toMatchObject({
      settlementReason,
      auditSource,
      message,
      denial: { message },
    });
  },
);
