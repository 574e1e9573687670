import * as z from 'zod';
import { errorCode } from '../errors.ts';
import { isRecord } from '../json.ts';

/** Describes where an authorization failed, for the calling page and for support staff. */
const authorizationDiagnosticSchema = z.object({
  /** "client" if this side refused, "unknown" for other local failures, otherwise the server's value. */
  source: z.string().min(1),
  stage: z.string().min(1),
  code: z.string().min(1),
  httpStatus: z.int().optional(),
  requestId: z.string().optional(),
  method: z.string().optional(),
  endpoint: z.string().optional(),
});

export type AuthorizationDiagnostic = z.infer<typeof authorizationDiagnosticSchema>;

/** The codes of failures that the client decides without asking a server. */
const clientCodes = new Set([
  'authorization_caller_invalid',
  'CAPABILITY_UNSUPPORTED',
  'credential_unavailable',
  'invalid_request',
  'invalid_url',
  'identity_changed',
  'environment_unavailable',
  'confirmation_required',
  'operation_in_progress',
  'operation_expired',
  'local_revoke_failed',
  'AUTHORIZATION_CANCELLED',
  'AUTHORIZATION_TIMEOUT',
  'INVALID_PARAMS',
  'TARGET_INVALID',
  'PERMISSION_DENIED',
  'TOO_MANY_REQUESTS',
]);

/** Carries a diagnostic to the page when it is the cause of an RPC error. */
export class AuthorizationDiagnosticError extends Error {
  override readonly name = 'AuthorizationDiagnosticError';
  readonly diagnostic: AuthorizationDiagnostic;
  readonly trpcDetails: Readonly<Record<string, string>>;

  constructor(diagnostic: AuthorizationDiagnostic, message = diagnostic.code) {
    super(message);
    this.diagnostic = authorizationDiagnosticSchema.parse(diagnostic);
    const { source, stage, code, httpStatus, requestId, method, endpoint } = this.diagnostic;
    this.trpcDetails = Object.freeze({
      authorizationSource: source,
      authorizationStage: stage,
      authorizationCode: code,
      ...(httpStatus !== undefined && { authorizationHttpStatus: String(httpStatus) }),
      ...(requestId && { authorizationRequestId: requestId }),
      ...(method && { authorizationMethod: method }),
      ...(endpoint && { authorizationEndpoint: endpoint }),
    });
  }
}

/** Returns the diagnostic of a thrown error, or of the RPC error that a page received for it. */
export function readAuthorizationDiagnostic(value: unknown): AuthorizationDiagnostic | undefined {
  if (!isRecord(value)) return undefined;
  const data = isRecord(value.data) ? value.data : {};
  const own = authorizationDiagnosticSchema.safeParse(value.diagnostic ?? data.diagnostic);
  if (own.success) return own.data;
  const details = isRecord(data.details) ? data.details : {};
  const status = details.authorizationHttpStatus;
  return authorizationDiagnosticSchema.safeParse({
    source: details.authorizationSource,
    stage: details.authorizationStage,
    code: details.authorizationCode,
    httpStatus: status === undefined ? undefined : Number(status),
    requestId: details.authorizationRequestId,
    method: details.authorizationMethod,
    endpoint: details.authorizationEndpoint,
  }).data;
}

export function localAuthorizationDiagnostic(
  error: unknown,
  stage: string,
): AuthorizationDiagnostic {
  const found = readAuthorizationDiagnostic(error);
  if (found) return found;
  const code = errorCode(error) ?? 'unknown';
  return { source: clientCodes.has(code) ? 'client' : 'unknown', stage, code };
}
