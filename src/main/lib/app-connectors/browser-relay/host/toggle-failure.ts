import { errorCode, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

const systemCalls = new Set(['rename', 'open', 'read', 'write', 'mkdir', 'chmod', 'unlink']);
const systemCodes = new Set([
  'EACCES',
  'EPERM',
  'ENOENT',
  'EIO',
  'EBUSY',
  'EROFS',
  'ENOSPC',
  'EMFILE',
  'ENFILE',
  'EEXIST',
  'EINVAL',
  'ETIMEDOUT',
]);
const identityMessages = new Set([
  'IDENTITY_REQUIRED',
  'IDENTITY_SCOPE_STALE',
  'IDENTITY_PROVIDER_INSTANCE_STALE',
  'IDENTITY_PROVIDER_REVISION_STALE',
  'IDENTITY_PROVIDER_CONFLICT',
  'IDENTITY_PROVIDER_NOT_INSTALLED',
  'IDENTITY_CONNECTOR_ENCRYPTION_UNAVAILABLE',
  'IDENTITY_CONNECTOR_MUTATION_BUSY',
  'IDENTITY_CONNECTOR_REVISION_STALE',
  'IDENTITY_CONNECTOR_INVALID_STORE',
  'IDENTITY_CONNECTOR_CONFLICT',
]);
const maxNumericCode = 32_768;

/** Logs why the connector could not be switched. Only known codes appear, because messages can hold paths. */
export function logRelayToggleFailure(
  log: CategoryLogger,
  operation: 'enable' | 'disable',
  stage: string,
  error: unknown,
): void {
  const { code, syscall } = (error ?? {}) as { code?: unknown; syscall?: unknown };
  const isNumeric = Number.isSafeInteger(code) && Math.abs(code as number) <= maxNumericCode;
  const message = errorMessage(error);
  const known = identityMessages.has(message) ? message : 'UNKNOWN';
  const isSystemCode = systemCodes.has(errorCode(error) ?? '');
  log.error('Browser Relay toggle failed', {
    operation,
    stage,
    errorCode: isSystemCode || isNumeric ? code : known,
    ...(typeof syscall === 'string' && systemCalls.has(syscall) && { syscall }),
  });
}
