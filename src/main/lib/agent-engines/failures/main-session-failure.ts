import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import { classifyNetworkError, mapToAttemptPhase } from '#main/lib/network/network-error.ts';
import { CodedError, errorCode } from '#shared/errors.ts';
import {
  type EngineFailure,
  type EngineFailureKind,
  engineFailureKindSchema,
  type NetworkFailurePhase,
  networkFailurePhaseSchema,
} from '#shared/messages/engine-failure.ts';
import { InitializationRetryExhaustedError } from '../main-session/initialization.ts';
import { createEngineFailure } from './engine-failure.ts';

/** By the codes with which a turn of the main session can fail before the model is asked. */
const kindsByCode: Record<string, EngineFailureKind> = {
  UNAUTHORIZED: 'authentication-required',
  WORKING_DIRECTORY_MISSING: 'invalid-request',
  MAIN_SESSION_NOT_STOPPED: 'dependency-unavailable',
  AGENT_SESSION_EXPIRED: 'process-exited',
  model_catalog_unavailable: 'model-unavailable',
  model_catalog_schema_invalid: 'model-unavailable',
  model_route_missing: 'model-not-found',
  model_route_protocol_unsupported: 'model-not-found',
  model_route_limits_incomplete: 'model-not-found',
  model_route_catalog_scope_mismatch: 'model-not-found',
};

/** Why the agent of the main session did not start, or broke down. */
export function decodeMainSessionFailure(
  thrown: unknown,
  phase: EngineFailure['phase'],
): EngineFailure {
  const error = thrown instanceof InitializationRetryExhaustedError ? thrown.cause : thrown;
  const code = errorCode(error) ?? '';
  const networkPhase = networkPhaseOf(error);
  return createEngineFailure({
    observation: { phase, protocol: 'zezezizi-sdk', cause: error },
    decoderId: 'main-session-v1',
    kind: modelFailureKind(error) ?? kindOf(error, code, networkPhase),
    // The working directory is the one thing that the user can put right.
    ...(code === 'WORKING_DIRECTORY_MISSING' && { reason: 'session-create-directory' }),
    source: {
      namespace: 'zezezizi-runtime',
      ...(code && { code: code.slice(0, 256) }),
      ...(networkPhase && { networkPhase }),
    },
  });
}

function kindOf(
  error: unknown,
  code: string,
  networkPhase: NetworkFailurePhase | undefined,
): EngineFailureKind {
  if (error instanceof LocalIdentityError) return 'authentication-required';
  return kindsByCode[code] ?? (networkPhase ? 'network' : 'unknown');
}

/** The agent SDK names its failures of the model like we do. */
function modelFailureKind(error: unknown): EngineFailureKind | undefined {
  if (!(error instanceof CodedError) || error.code !== 'MODEL_REQUEST_FAILED') return undefined;
  return engineFailureKindSchema.safeParse(error.trpcDetails?.kind).data;
}

function networkPhaseOf(error: unknown): NetworkFailurePhase | undefined {
  const classified = classifyNetworkError(error);
  if (classified.type === 'unknown') return undefined;
  if (classified.type === 'proxy_unreachable') return 'proxy_tcp_connect';
  const phase = mapToAttemptPhase(classified);
  return phase === 'read_body'
    ? 'response_body_read'
    : networkFailurePhaseSchema.catch('unknown').parse(phase);
}
