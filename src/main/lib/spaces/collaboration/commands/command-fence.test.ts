import { expect, it } from 'vitest';
import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import { errorCode } from '#shared/errors.ts';
import { createCommandProtection } from './command-fence.ts';

it('tells whether a collaboration command may have been executed', async () => {
  const protect = createCommandProtection({
    protect: (command) => command(),
    readDiagnosticData: (error, key) =>
      key === 'code' ? errorCode(error) : (error as { details?: unknown }).details,
    createImError: (code, details) => Object.assign(new Error(code), { details }),
  });
  const stale = new LocalIdentityError('IDENTITY_SCOPE_STALE');
  const notSent = Object.assign(new LocalIdentityError('IDENTITY_SCOPE_STALE'), {
    details: { executionUncertain: false },
  });
  const fail = (error: unknown) => () => {
    throw error;
  };
  const run = (check: () => void, command: () => Promise<unknown>) =>
    protect('op', check, command).catch((error: unknown) => error);
  const pass = async () => 'done';
  expect(await run(() => {}, pass)).toBe('done');
  expect(await run(fail(stale), pass)).toMatchObject({
    details: { operationId: 'op', executionUncertain: false },
  });
  expect(await run(() => {}, fail(stale))).toMatchObject({ details: { executionUncertain: true } });
  expect(await run(() => {}, fail(notSent))).toBe(notSent);
});
