import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import { classifyNetworkError } from '#main/lib/network/network-error.ts';
import type { ModelFailure } from '#platform/agent-sdk/model/model-failure.ts';
import { errorCode } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import { lookupTable } from '#shared/lookup-table.ts';
import {
  IMAGE_INPUT_TOO_LARGE_ERROR_CODE,
  MODEL_SERVER_SETUP_ERROR_CODE,
  OWN_MODEL_FAILURE_NAMESPACE,
  WORKING_DIRECTORY_MISSING_ERROR_CODE,
} from '#shared/messages/agent-error-codes.ts';
import {
  type EngineFailure,
  type EngineFailureKind,
  engineFailureKindSchema,
  type EngineFailureSource,
} from '#shared/messages/engine-failure.ts';
import type { SdkFailureSource, SdkResultMessage } from '#shared/model-api/sdk-messages.ts';
import { createEngineFailure, type EngineFailureObservation } from './engine-failure.ts';
import { phaseForCode } from './failure-source.ts';

/** The error codes with which a turn can fail before the model is called. */
const kindsByCode = lookupTable<EngineFailureKind>({
  UNAUTHORIZED: 'authentication-required',
  WORKING_DIRECTORY_MISSING: 'dependency-unavailable',
  CLIENT_APPROVAL_UNREACHABLE: 'dependency-unavailable',
  AGENT_SESSION_EXPIRED: 'process-exited',
  AGENT_RUNTIME_EXITED: 'process-exited',
  model_catalog_unavailable: 'model-unavailable',
  model_catalog_schema_invalid: 'model-unavailable',
  model_route_missing: 'model-not-found',
  model_route_protocol_unsupported: 'model-not-found',
  model_route_limits_incomplete: 'model-not-found',
  model_route_catalog_scope_mismatch: 'model-not-found',
});

export const imageTooLargeMessage = 'The image exceeds the local size limit';

/** Decodes an error thrown while the in-process agent was starting or running. */
export function decodeZezeziziRuntimeFailure(
  error: unknown,
  phase: EngineFailure['phase'] = 'turn',
): EngineFailure {
  const code = errorCode(error);
  const observation = { phase, protocol: 'zezezizi-sdk', cause: error } as const;
  if (code === 'MODEL_REQUEST_FAILED') {
    const { kind, reason, source } = error as ModelFailure;
    return decodeModelFailure(observation, kind, reason, source);
  }
  if (code === 'CUSTOM_MODEL_KEY_UNAVAILABLE') {
    return decodeModelFailure(observation, 'setup-required', code, { code, own_key: true });
  }
  if (isRecord(error) && error.message === imageTooLargeMessage) {
    return createEngineFailure({
      observation,
      decoderId: 'zezezizi-runtime',
      kind: 'invalid-request',
      retryDisposition: 'non-retryable',
      source: { namespace: 'zezezizi-runtime' },
      stableCode: clientCode(IMAGE_INPUT_TOO_LARGE_ERROR_CODE),
    });
  }
  const network = classifyNetworkError(error);
  const isOfNetwork = network.type !== 'unknown';
  const ofSignIn = error instanceof LocalIdentityError && 'authentication-required';
  return createEngineFailure({
    observation,
    decoderId: 'zezezizi-runtime',
    kind: ofSignIn || (kindsByCode[code ?? ''] ?? (isOfNetwork ? 'network' : 'unknown')),
    source: {
      namespace: 'zezezizi-runtime',
      ...(code && { code: code.slice(0, 256) }),
      ...(isOfNetwork && {
        code: network.code,
        networkPhase: phaseForCode(network.code ?? '', network.type.startsWith('proxy')),
      }),
    },
    ...(code === 'WORKING_DIRECTORY_MISSING' && {
      reason: 'session-create-directory',
      stableCode: clientCode(WORKING_DIRECTORY_MISSING_ERROR_CODE),
    }),
  });
}

/** Decodes the failure in an error result of the agent SDK. */
export function decodeZezeziziResultFailure(result: SdkResultMessage): EngineFailure {
  const { terminal_reason, errors = [], result: text = '', error_source } = result;
  const message = errors.join('\n') || text;
  const observation = { phase: 'turn', protocol: 'zezezizi-sdk' } as const;
  return decodeModelFailure(observation, terminal_reason ?? 'unknown', message, error_source);
}

/** Decodes a failed model request. All engines use it, so that the same failure reads the same on each. */
export function decodeModelFailure(
  observation: EngineFailureObservation,
  sdkKind: string,
  safeMessage: string,
  { code, type = sdkKind, http_status, request_id, own_key }: SdkFailureSource = {},
): EngineFailure {
  const isSetup = sdkKind === 'setup-required';
  const kind = isSetup ? 'dependency-unavailable' : engineFailureKindSchema.safeParse(sdkKind).data;
  const source: EngineFailureSource = {
    namespace: own_key ? OWN_MODEL_FAILURE_NAMESPACE : 'zezezizi-result',
    ...(code !== undefined && { code }),
    type: type.slice(0, 256),
    ...(http_status !== undefined && { httpStatus: http_status }),
    ...(request_id && { requestId: request_id.slice(0, 256) }),
    ...(kind === 'network' && { networkPhase: phaseForCode(String(code), false) }),
    // The server never responded, so the deadline was the agent's own.
    ...(kind === 'timeout' &&
      http_status === undefined && {
        timeout: { origin: 'client', operation: 'response', deadlineOwner: 'harness' },
      }),
  };
  return createEngineFailure({
    observation,
    decoderId: 'zezezizi-result',
    kind: kind ?? 'unknown',
    safeMessage,
    source,
    ...(isSetup && { stableCode: clientCode(MODEL_SERVER_SETUP_ERROR_CODE) }),
  });
}

function clientCode(value: number): EngineFailure['stableCode'] {
  return { namespace: 'nuvikwork-client', value };
}
