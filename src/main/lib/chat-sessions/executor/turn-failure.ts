import {
  getInitializationNetworkFailureReason,
  getInitializationNetworkFailureSummary,
  resolveInitializationNetworkErrorKey,
} from '#main/lib/agent-engines/main-session/initialization-failure.ts';
import { InitializationRetryExhaustedError } from '#main/lib/agent-engines/main-session/initialization.ts';
import { readTerminalEngineFailure } from '#main/lib/agent-engines/failures/engine-failure-error.ts';
import { decodeZezeziziRuntimeFailure } from '#main/lib/agent-engines/failures/sdk-failures.ts';
import { t } from '#main/lib/desktop/language.ts';
import { hasErrorCode } from '#shared/errors.ts';
import { INITIALIZATION_NETWORK_ERROR_CODE } from '#shared/messages/agent-error-codes.ts';
import type { SessionEvent } from '#shared/messages/session-events.ts';
import { SessionContextBudgetError } from '../context-budget/session-context-budget-service.ts';
import {
  type ApiErrorOptions,
  projectEngineFailureToApiError,
  projectStableClientErrorCodeToApiError,
} from '../sdk-events/api-error-projection.ts';
import { isPromptRefusal } from './prompt-approval.ts';

/** Converts the error that ended a turn to the event that the answer shows. */
export function describeTurnFailure(error: unknown, options: ApiErrorOptions = {}): SessionEvent {
  if (hasErrorCode(error, 'ENGINE_UNAVAILABLE')) {
    return { type: 'error', errorText: t('chatSession.engineUnavailable') };
  }
  if (error instanceof SessionContextBudgetError) {
    return { type: 'error', errorText: t('chatSession.contextBudgetExceeded') };
  }
  if (isPromptRefusal(error)) {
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
