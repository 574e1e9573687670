import { expect, test } from 'vitest';
import { errorCode } from '#shared/errors.ts';
import { defaultRenameRetry, renameWithRetry } from './rename-retry.ts';

const briefly = { delaysMs: [1, 1], codes: ['EBUSY'] };

test.each([
  { failures: ['EBUSY', 'EBUSY'], attempts: 3, code: undefined },
  { failures: ['EBUSY', 'EBUSY', 'EBUSY'], attempts: 3, code: 'EBUSY' },
  { failures: ['ENOSPC'], attempts: 1, code: 'ENOSPC' },
  { policy: defaultRenameRetry('win32'), failures: ['EPERM'], attempts: 2, code: undefined },
  { policy: defaultRenameRetry('linux'), failures: ['EPERM'], attempts: 1, code: 'EPERM' },
])('a rename that fails with $failures is tried $attempts times', async (expected) => {
  let attempts = 0;
  const rename = async (): Promise<void> => {
    const code = expected.failures[attempts++];
    if (code) throw Object.assign(new Error(code), { code });
  };
  const code = await renameWithRetry('a', 'b', expected.policy ?? briefly, rename).catch(errorCode);
  expect({ attempts, code }).toEqual({ attempts: expected.attempts, code: expected.code });
});
