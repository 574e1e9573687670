import {
  getInitializationNetworkFailureReason,
  getInitializationNetworkFailureSummary,
  resolveInitializationNetworkErrorKey,
} from '#main/lib/agent-engines/main-session/initialization-failure.ts';
import { InitializationRetryExhaustedError } from '#main/lib/agent-engines/main-session/initialization.ts';
import { readTerminalEngineFailure } from '#main/lib/agent-engines/failures/engine-failure-error.ts';
import { decodeZezeziziRuntimeFailure } from '#main/lib/agent-engines/failures/sdk-failures.ts';
import { t } from '#main/lib/desktop/language.ts';
import { CodedError, errorCode } from '#shared/errors.ts';
import { INITIALIZATION_NETWORK_ERROR_CODE } from '#shared/messages/agent-error-codes.ts';
import type { SessionEvent } from '#shared/messages/session-events.ts';
import {
  type ApiErrorOptions,
  projectEngineFailureToApiError,
  projectStableClientErrorCodeToApiError,
} from '../sdk-events/api-error-projection.ts';

/** Why the agent of a turn did not start, or broke down. */
export function describeTurnFailure(error: unknown, options: ApiErrorOptions = {}): SessionEvent {
  const isRefused = ['PROMPT_REFUSED', 'CLIENT_APPROVAL_REFUSED'].includes(errorCode(error) ?? '');
  if (isRefused && error instanceof CodedError) {
    const reason = error.trpcDetails?.reason ?? '';
    return { type: 'error', errorText: t('permissions.promptRefused', { reason }).trim() };
  }
  if (error instanceof InitializationRetryExhaustedError) {
    const { initializationAttempts } = error;
    const summary = getInitializationNetworkFailureSummary(error);
    return projectStableClientErrorCodeToApiError(
      INITIALIZATION_NETWORK_ERROR_CODE,
      getInitializationNetworkFailureReason(error),
      {
        resolveApiErrorKey: () => resolveInitializationNetworkErrorKey(summary),
        initializationNetworkDiagnostics: { summary, initializationAttempts },
      },
    );
  }
  const failure = readTerminalEngineFailure(error) ?? decodeZezeziziRuntimeFailure(error);
  return projectEngineFailureToApiError(failure, options);
}
