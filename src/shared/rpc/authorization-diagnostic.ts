import * as z from 'zod';
import { errorCode } from '../errors.ts';
import { isRecord } from '../json.ts';

/** Where an authorisation ended, for the page that asked and for whoever helps its user. */
const authorizationDiagnosticSchema = z.object({
  /** "client" when this side refused, "unknown" when nobody can tell, else what the server says. */
  source: z.string().min(1),
  stage: z.string().min(1),
  code: z.string().min(1),
  httpStatus: z.int().optional(),
  requestId: z.string().optional(),
  method: z.string().optional(),
  endpoint: z.string().optional(),
});

export type AuthorizationDiagnostic = z.infer<typeof authorizationDiagnosticSchema>;

/** Failures that are decided on this side, before any server is asked. */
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

/** As the cause of a failed call, it brings its diagnostic to the page. */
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

/** The diagnostic in an error of either side: the one that was thrown, or what a page received of it. */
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
