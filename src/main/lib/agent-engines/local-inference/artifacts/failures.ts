import { CodedError } from '#shared/errors.ts';

export function refuse(message: string, cause?: unknown): CodedError {
  return new CodedError('LOCAL_ARTIFACT_REFUSED', {
    message,
    ...(cause !== undefined && { cause }),
  });
}

/** Callers tell an abort from a failure by this name. */
export function abortError(message = 'Artifact preparation was aborted'): DOMException {
  return new DOMException(message, 'AbortError');
}

export function isAbort(error: unknown): boolean {
  return error instanceof Error && error.name === 'AbortError';
}

export function assertNotAborted(signal: AbortSignal | undefined, message?: string): void {
  if (signal?.aborted) throw abortError(message);
}
