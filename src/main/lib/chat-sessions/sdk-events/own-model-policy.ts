import {
  MODEL_SERVER_SETUP_ERROR_CODE,
  OWN_MODEL_FAILURE_NAMESPACE,
} from '#shared/messages/agent-error-codes.ts';
import type { EngineFailure, EngineFailureKind } from '#shared/messages/engine-failure.ts';
import type { ApiErrorPolicy } from './api-error-policy.ts';

const keysByKind: Partial<Record<EngineFailureKind, string>> = {
  'authentication-required': 'own-model-key',
  'credit-exhausted': 'own-model-credit',
  'context-window-exceeded': 'own-model-overflow',
  'model-not-found': 'own-model-setup',
  network: 'own-model-unreachable',
  timeout: 'own-model-unreachable',
};

export function isOwnModelFailure({ source }: EngineFailure): boolean {
  return source?.namespace === OWN_MODEL_FAILURE_NAMESPACE;
}

/** Returns the policy for a failure of the user's own server, where our credits and sign-in play no part. */
export function policyForOwnModel(failure: EngineFailure): ApiErrorPolicy {
  const errorKey = findErrorKey(failure);
  return errorKey
    ? { errorKey, actions: ['open-model-settings', 'retry'], disposition: 'keep' }
    : {
        errorKey: 'own-model-failed',
        actions: ['retry', 'open-model-settings'],
        disposition: 'keep',
      };
}

function findErrorKey({ kind, source, stableCode }: EngineFailure): string | undefined {
  if (source?.code === 'CUSTOM_MODEL_KEY_UNAVAILABLE') return 'own-model-key-lost';
  if (source?.httpStatus === 401 || source?.httpStatus === 403) return 'own-model-key';
  return stableCode?.value === MODEL_SERVER_SETUP_ERROR_CODE ? 'own-model-setup' : keysByKind[kind];
}
