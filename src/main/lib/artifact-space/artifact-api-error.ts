/** Reports a refused or failed artifact operation. Pages read its code as `artifactCode`. */
export class ArtifactApiError extends Error {
  override readonly name = 'ArtifactApiError';
  readonly status: number;
  readonly code: string;
  readonly requestId: string | undefined;
  readonly retryAfterMs: number | undefined;
  readonly trpcDetails: Record<string, string>;

  constructor(status: number, code: string, requestId?: string, retryAfterMs?: number) {
    super(`Artifact request failed (${status}: ${code})`);
    this.status = status;
    this.code = code;
    this.requestId = requestId;
    this.retryAfterMs = retryAfterMs;
    this.trpcDetails = {
      artifactCode: code,
      httpStatus: String(status),
      ...(requestId !== undefined && { requestId }),
      ...(retryAfterMs !== undefined && { retryAfterMs: String(retryAfterMs) }),
    };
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
