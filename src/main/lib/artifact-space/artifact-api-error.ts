import { CodedError, type ErrorCode } from '#shared/errors.ts';

/** Reports a refused or failed artifact operation. Pages read its code as `artifactCode`. */
export class ArtifactApiError extends CodedError {
  readonly status: number;
  readonly requestId: string | undefined;
  readonly retryAfterMs: number | undefined;

  constructor(status: number, code: string, requestId?: string, retryAfterMs?: number) {
    // The service's own codes pass through the same error.
    super(code as ErrorCode, {
      message: `Artifact request failed (${status}: ${code})`,
      details: {
        artifactCode: code,
        httpStatus: String(status),
        ...(requestId !== undefined && { requestId }),
        ...(retryAfterMs !== undefined && { retryAfterMs: String(retryAfterMs) }),
      },
    });
    this.status = status;
    this.requestId = requestId;
    this.retryAfterMs = retryAfterMs;
  }
}

export function notAllowed(): ArtifactApiError {
  return new ArtifactApiError(403, 'OPERATION_NOT_ALLOWED');
}

export function notFound(): ArtifactApiError {
  return new ArtifactApiError(404, 'RESOURCE_NOT_FOUND');
}

export function versionConflict(): ArtifactApiError {
  return new ArtifactApiError(409, 'VERSION_CONFLICT');
}

/** Returns a code or id that can be logged without leaking text, or undefined. */
export function safeCode(value: unknown): string | undefined {
  return typeof value === 'string' && /^[\w.:-]{1,128}$/.test(value) ? value : undefined;
}
