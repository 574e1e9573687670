import { HarnessSafetyAdmissionError } from '#main/lib/agent-engines/admission/compatibility.ts';
import { LocalRuntimeUnavailableError } from '#main/lib/agent-engines/local-inference/sessions/local-model-runtime.ts';
import {
  getInitializationNetworkFailureReason,
  getInitializationNetworkFailureSummary,
  resolveInitializationNetworkErrorKey,
} from '#main/lib/agent-engines/main-session/initialization-failure.ts';
import { InitializationRetryExhaustedError } from '#main/lib/agent-engines/main-session/initialization.ts';
import { readTerminalEngineFailure } from '#main/lib/agent-engines/failures/engine-failure-error.ts';
import { decodeZezeziziRuntimeFailure } from '#main/lib/agent-engines/failures/sdk-failures.ts';
import { t } from '#main/lib/desktop/language.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import { hasErrorCode } from '#shared/errors.ts';
import {
  INITIALIZATION_NETWORK_ERROR_CODE,
  SESSION_CONTEXT_IRREDUCIBLE_OVERFLOW_ERROR_KEY,
  SESSION_HISTORY_RECOVERY_ERROR_CODE,
  SESSION_HISTORY_RECOVERY_OVERFLOW_ERROR_KEY,
} from '#shared/messages/agent-error-codes.ts';
import type { SessionEvent } from '#shared/messages/session-events.ts';
import { SessionContextBudgetError } from '../context-budget/session-context-budget-service.ts';
import {
  type ApiErrorOptions,
  projectEngineFailureToApiError,
  projectStableClientErrorCodeToApiError,
} from '../sdk-events/api-error-projection.ts';
import { isPromptRefusal } from '../turns/prompt-approval.ts';

/** Both keys make the page offer a model with a larger context window. */
const budgetErrors = {
  session_context_input_too_large: {
    code: 80411,
    key: SESSION_CONTEXT_IRREDUCIBLE_OVERFLOW_ERROR_KEY,
  },
  session_context_recovery_unavailable: {
    code: SESSION_HISTORY_RECOVERY_ERROR_CODE,
    key: SESSION_HISTORY_RECOVERY_OVERFLOW_ERROR_KEY,
  },
};

/** Converts the error that ended a turn to the event that the answer shows. */
export function describeTurnFailure(error: unknown, options: ApiErrorOptions = {}): SessionEvent {
  if (hasErrorCode(error, 'ENGINE_UNAVAILABLE')) {
    return { type: 'error', errorText: t('chatSession.engineUnavailable') };
  }
  if (hasErrorCode(error, 'PLUGIN_SKILL_UNAVAILABLE')) {
    return { type: 'error', errorText: t('chatSession.pluginSkillUnavailable') };
  }
  if (hasErrorCode(error, 'WORKBENCH_UNAVAILABLE')) {
    return { type: 'error', errorText: t('chatSession.workbenchUnavailable') };
  }
  if (error instanceof AgentCapabilityError) {
    const isRefusedMention = error.code === 'INVALID_INPUT';
    const reason = isRefusedMention ? 'mentionUnavailable' : 'applicationUnavailable';
    return { type: 'error', errorText: t(`chatSession.${reason}`) };
  }
  if (hasErrorCode(error, 'RUNTIME_LIMIT_REACHED', 'ACTIVE_TURN_LIMIT_REACHED')) {
    return { type: 'error', errorText: t('chatSession.tooManyEngines') };
  }
  if (hasErrorCode(error, 'LOCAL_MODEL_SESSION_OCCUPIED')) {
    return { type: 'error', errorText: t('localModel.failure.occupied') };
  }
  if (hasErrorCode(error, 'LOCAL_MODEL_SESSION_ENDED')) {
    return { type: 'error', errorText: t('localModel.failure.ended') };
  }
  if (error instanceof LocalRuntimeUnavailableError) {
    const isOtherModel = error.cause === 'LOCAL_MODEL_SESSION_MODEL_MISMATCH';
    const reason = isOtherModel ? 'otherModel' : 'unavailable';
    return { type: 'error', errorText: t(`localModel.failure.${reason}`) };
  }
  if (error instanceof HarnessSafetyAdmissionError) {
    return {
      type: 'error',
      errorText: t('chatSession.engineIncompatible', { reason: error.message }),
    };
  }
  if (error instanceof SessionContextBudgetError) {
    const { code, key } = budgetErrors[error.code];
    return projectStableClientErrorCodeToApiError(code, t('chatSession.contextBudgetExceeded'), {
      resolveApiErrorKey: () => key,
    });
  }
  if (isPromptRefusal(error)) {
    const { kind, reason = '' } = error.trpcDetails ?? {};
    const text =
      kind === 'userHook' ? 'permissions.promptRefusedByUserHook' : 'permissions.promptRefused';
    return { type: 'error', errorText: t(text, { reason }).trim() };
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
