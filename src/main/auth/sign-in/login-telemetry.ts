import { AuthError } from '#main/auth/auth-error.ts';
import { pickAuthTallyoDiagnostics } from '#main/lib/observability/tracking-fields.ts';
import { errorCode } from '#shared/errors.ts';

export interface LoginAttemptRecord {
  properties: { realm: string; method: string; phase: 'init' | 'poll' };
  /** Set once the attempt's final event has been recorded. */
  terminal: boolean;
}

/**
 * Returns the properties of the attempt's final event, or null if it already had one. They hold codes only,
 * never messages or addresses.
 */
export function takeLoginTerminalProperties(
  attempt: LoginAttemptRecord,
  terminal: 'completed' | 'failed' | 'cancelled',
  error?: unknown,
): Record<string, unknown> | null {
  if (attempt.terminal) return null;
  attempt.terminal = true;
  const properties = { ...attempt.properties, terminal, error_code: errorCode(error) };
  if (!(error instanceof AuthError)) return properties;
  return {
    ...properties,
    ...pickAuthTallyoDiagnostics({
      operation: error.operation,
      http_status: error.status,
      server_error_code: error.serverErrorCode,
      network_error_type: error.networkErrorType,
      server_failure_reason: error.serverFailureReason,
      last_server_state: error.lastServerState,
      request_id: error.requestId,
    }),
  };
}
