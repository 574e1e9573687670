import { JsonRpcError } from '#main/lib/agent-engines/failures/acp-errors.ts';
import { createAcpFailureDecoder } from '#main/lib/agent-engines/failures/acp-failures.ts';
import { SESSION_METHOD } from '#shared/cloud-sessions/protocol.ts';
import { isRecord } from '#shared/json.ts';
import { MODEL_SERVER_SETUP_ERROR_CODE } from '#shared/messages/agent-error-codes.ts';
import type { EngineFailure, EngineFailureKind } from '#shared/messages/engine-failure.ts';
import type { CloudSessionEvent } from './session-events.ts';

interface SessionError {
  kind: Exclude<EngineFailureKind, 'unknown'> | 'unknown_error';
  code?: string | number;
  /** In seconds. */
  retryAfter?: number;
  httpStatus?: number;
  /** The form in which the failures of other tasks are stored and shown. */
  failure: EngineFailure;
}

/** The reasons for which the service could not run the agent. */
const kindsByCode = new Map<unknown, SessionError['kind']>([
  ['SANDBOX_UNAVAILABLE', 'dependency-unavailable'],
  ['MODEL_REQUIRED', 'model-not-found'],
  ['SIGNED_OUT', 'authentication-required'],
]);

/** Says why a turn has failed. Returns undefined for an event that is no error. */
export function classifySessionError({
  type,
  error,
}: Pick<CloudSessionEvent, 'type' | 'error'>): SessionError | undefined {
  if (type !== 'error' || !error) return undefined;
  // The tasks run the same agent as here.
  const failure = createAcpFailureDecoder('vudivadaz').decode({
    phase: 'turn',
    protocol: 'acp',
    cause: new JsonRpcError(SESSION_METHOD.prompt, error),
  });
  // The agent passes on the status of a server that is not set up, but not our code for it.
  if (failure.source?.httpStatus === MODEL_SERVER_SETUP_ERROR_CODE)
    failure.stableCode = { namespace: 'nuvikwork-client', value: MODEL_SERVER_SETUP_ERROR_CODE };
  const { code: ownCode, retryAfter } = isRecord(error.data) ? error.data : {};
  const { httpStatus, code = error.code } = failure.source ?? {};
  const kind = failure.kind === 'unknown' ? 'unknown_error' : failure.kind;
  return {
    kind: kindsByCode.get(ownCode) ?? kind,
    code: typeof ownCode === 'string' ? ownCode : code,
    ...(typeof retryAfter === 'number' && { retryAfter }),
    ...(httpStatus !== undefined && { httpStatus }),
    failure,
  };
}
