import { CodedError } from '#shared/errors.ts';

export function fail(message: string): never {
  throw new CodedError('WORKSPACE_BROWSER_FAILED', { message });
}
