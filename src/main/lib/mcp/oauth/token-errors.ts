import { sanitizeLogUrl } from '#main/lib/logging/log-redaction.ts';
import { readBoundedBody } from '#main/lib/system/bounded-body.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { CodedError } from '#shared/errors.ts';

export type TokenOperation = 'exchange code for tokens' | 'refresh token';

interface TokenRequestDiagnostics {
  endpoint: string;
  status: number;
  statusText: string;
  /** Has no secrets and is cut to a few thousand characters. */
  responseBody: string;
  responseHeaders: Record<string, string>;
  refreshTokenFingerprint?: string;
  clientId?: string;
}

/** The authorisation server has refused a token request. */
export class OAuthTokenRequestError extends CodedError {
  readonly operation: TokenOperation;
  readonly diagnostics: TokenRequestDiagnostics;

  constructor(operation: TokenOperation, diagnostics: TokenRequestDiagnostics) {
    super('MCP_OAUTH_TOKEN_REQUEST_FAILED', {
      message: `Failed to ${operation}: ${diagnostics.status} ${diagnostics.statusText}`.trim(),
    });
    this.operation = operation;
    this.diagnostics = diagnostics;
  }
}

interface RequestSecrets {
  refreshToken?: string;
  secrets?: readonly (string | undefined)[];
  clientId?: string;
}

const maxBodyBytes = 1024 * 1024;
const maxBodyLength = 4000;
const diagnosticHeaders = [
  'content-type',
  'date',
  'retry-after',
  'server',
  'www-authenticate',
  'x-request-id',
];

/** Reads a refused response into an error from which every secret of the request is removed. */
export async function createTokenRequestError(
  operation: TokenOperation,
  endpoint: string | URL,
  response: Response,
  { refreshToken, secrets = [], clientId }: RequestSecrets,
): Promise<OAuthTokenRequestError> {
  const redact = createRedactor([refreshToken, ...secrets]);
  // Without a readable body, the status still tells what happened.
  const bytes = await readBoundedBody(response, maxBodyBytes).catch(() => new Uint8Array());
  const body = redact(Buffer.from(bytes).toString('utf8'));
  const isLong = body.length > maxBodyLength;
  const headers = diagnosticHeaders.flatMap((name) => {
    const value = response.headers.get(name);
    return value === null ? [] : [[name, redact(value)] as const];
  });
  return new OAuthTokenRequestError(operation, {
    endpoint: sanitizeLogUrl(endpoint),
    status: response.status,
    statusText: response.statusText,
    responseBody: isLong
      ? `${body.slice(0, maxBodyLength)}...[truncated]`
      : body || '<empty response>',
    responseHeaders: Object.fromEntries(headers),
    ...(refreshToken && { refreshTokenFingerprint: sha256Hex(refreshToken).slice(0, 16) }),
    ...(clientId && { clientId }),
  });
}

/** Longer secrets are replaced first, because one may contain another. */
function createRedactor(secrets: readonly (string | undefined)[]): (text: string) => string {
  const known = secrets.filter((secret) => !!secret).sort((a, b) => b!.length - a!.length);
  return (text) =>
    known.reduce<string>((result, secret) => result.replaceAll(secret!, '[REDACTED]'), text);
}

export interface RefreshFailure {
  /** After a permanent failure the user has to sign in again. */
  kind: 'permanent' | 'transient';
  reason: string;
}

export function classifyRefreshFailure(error: unknown): RefreshFailure {
  if (error instanceof OAuthTokenRequestError) {
    const { status, responseBody } = error.diagnostics;
    if (responseBody.includes('invalid_grant')) {
      return { kind: 'permanent', reason: 'invalid_grant' };
    }
    const kind = status === 400 || status === 401 ? 'permanent' : 'transient';
    return { kind, reason: `token endpoint returned ${status}` };
  }
  return { kind: 'transient', reason: error instanceof Error ? error.name : 'unknown error' };
}

/** Returns whether the server no longer knows the client that sent the request. */
export function isClientForgotten(error: unknown): boolean {
  return (
    error instanceof OAuthTokenRequestError &&
    /invalid_client|unauthorized_client/.test(error.diagnostics.responseBody)
  );
}

/** Returns an OAuth failure for the log of an installation whose identities keep their sign-ins from each other. */
export function oauthErrorName(error: unknown): { name: string } {
  return { name: error instanceof Error ? error.name : 'OAuthError' };
}

/** Returns an OAuth failure for the log, with all that is known of it. */
export function formatOAuthError(error: unknown): Record<string, unknown> {
  if (typeof error === 'string') return { message: error };
  if (!(error instanceof Error)) return { message: String(error), value: error };
  const { name, message, stack, cause } = error;
  return {
    name,
    message,
    stack,
    ...('diagnostics' in error && { diagnostics: error.diagnostics }),
    ...(cause !== undefined && {
      cause:
        cause instanceof Error
          ? { name: cause.name, message: cause.message, stack: cause.stack }
          : cause,
    }),
  };
}
