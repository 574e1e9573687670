import * as z from 'zod';
import { failureOfResponse, ModelFailure } from '#platform/agent-sdk/model/model-failure.ts';
import { DeadlineError } from '#shared/async/deadline.ts';
import { errorCode, hasErrorCode } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import { MODEL_SERVER_SETUP_ERROR_CODE } from '#shared/messages/agent-error-codes.ts';
import {
  ENGINE_FAILURE_SCHEMA_VERSION,
  type EngineFailure,
  type EngineFailureKind,
  engineFailureKindSchema,
  engineFailureSourceSchema,
} from '#shared/messages/engine-failure.ts';
import { fieldsOf, hostMetadataOf, lenient } from '../events/wire-values.ts';
import {
  AcpStopError,
  AcpTransportError,
  EngineLaunchError,
  JSON_RPC_CODES,
  JsonRpcError,
} from './acp-errors.ts';
import {
  createEngineFailure,
  type EngineFailureDecoder,
  type EngineFailureObservation,
} from './engine-failure.ts';
import { hasMalformedFailureSource, readServiceFailureDiagnostic } from './failure-source.ts';
import { nuvikMaaSFailureClassifier } from './maas-classifier.ts';
import { decodeModelFailure } from './sdk-failures.ts';

type Rule = (observation: EngineFailureObservation) => EngineFailure | undefined;

const DEFAULT_ENGINE_FAILURE_DECODER_PROFILE_ID = 'standard';
const SESSION_RESTORE_RULES: Partial<Record<string, Rule>> = {
  opencode: decodeSessionRestoreFailure,
  codex: decodeSessionRestoreFailure,
};
const LEGACY_RULES: Partial<Record<string, Rule>> = {
  codex: decodeCodexLegacyFailure,
  vudivadaz: decodeNuvikProviderFailure,
};

/** Returns a decoder that gives a record for every observation. The first rule that matches wins. */
export function createAcpFailureDecoder(
  profileId = DEFAULT_ENGINE_FAILURE_DECODER_PROFILE_ID,
): EngineFailureDecoder & { id: string } {
  const id = `acp:${profileId}`;
  const rules = [
    SESSION_RESTORE_RULES[profileId],
    decodeProxiedModelFailure,
    decodeProviderEnvelopeV1,
    decodeStandardEnvelopeV1,
    decodeStopReasonFailure,
    decodeAcpStandardFailure,
    LEGACY_RULES[profileId],
    decodeAcpInternalFailureMetadata,
    decodeProcessRuntimeFailure,
  ];
  return {
    id,
    decode(observation) {
      for (const rule of rules) {
        const failure = rule?.(observation);
        if (failure) return failure;
      }
      const { cause } = observation;
      const source = cause instanceof JsonRpcError ? rpcSource(cause) : undefined;
      return createEngineFailure({ observation, decoderId: id, kind: 'unknown', source });
    },
  };
}

function rpcSource({ rpcCode }: JsonRpcError): NonNullable<EngineFailure['source']> {
  return { namespace: 'acp-json-rpc', ...(rpcCode !== undefined && { code: rpcCode }) };
}

function decodeSessionRestoreFailure(observation: EngineFailureObservation) {
  const { cause } = observation;
  if (!(cause instanceof JsonRpcError)) return undefined;
  if (cause.method !== 'session/resume' && cause.method !== 'session/load') return undefined;
  return createEngineFailure({
    observation,
    decoderId: 'acp-session-restore',
    kind: 'protocol-error',
    retryDisposition: 'user-retryable',
    safeMessage: 'The engine could not restore its session',
    source: rpcSource(cause),
  });
}

function decodeProxiedModelFailure(observation: EngineFailureObservation) {
  if (!(observation.cause instanceof ModelFailure)) return undefined;
  const { kind, reason, source } = observation.cause;
  return decodeModelFailure(observation, kind, reason, source);
}

/** Engines put an envelope under our key in the data of an error or the metadata of a response. */
function envelopeOf({ cause }: EngineFailureObservation, name: string): unknown {
  const hasData = cause instanceof JsonRpcError || cause instanceof AcpStopError;
  return hasData ? hostMetadataOf(cause.data)[name] : undefined;
}

const envelopeSchema = z.object({
  schemaVersion: z.literal(ENGINE_FAILURE_SCHEMA_VERSION),
  message: lenient(z.string()),
  source: z
    .custom<Record<string, unknown>>(
      (value) => isRecord(value) && !hasMalformedFailureSource(value),
    )
    .pipe(engineFailureSourceSchema)
    .optional(),
});

function decodeProviderEnvelopeV1(observation: EngineFailureObservation) {
  return decodeProviderFailureObservation(observation, envelopeOf(observation, 'providerFailure'));
}

function decodeNuvikProviderFailure(observation: EngineFailureObservation) {
  const envelope = envelopeOf(observation, 'providerFailure');
  return envelope === undefined
    ? undefined
    : decodePresentProviderFailureObservation(observation, envelope);
}

/** Gives a record even for an envelope that cannot be read, so that its raw text is never shown. */
function decodePresentProviderFailureObservation(
  observation: EngineFailureObservation,
  envelope: unknown,
): EngineFailure {
  const { schemaVersion } = fieldsOf(envelope);
  const isOtherVersion =
    Number.isInteger(schemaVersion) && schemaVersion !== ENGINE_FAILURE_SCHEMA_VERSION;
  return (
    decodeProviderFailureObservation(observation, envelope) ??
    createEngineFailure({
      observation,
      decoderId: 'provider-envelope-v1-invalid',
      kind: 'unknown',
      safeMessage: 'Provider request failed',
      unclassifiedReason: isOtherVersion ? 'unsupported-schema' : 'invalid-envelope',
    })
  );
}

/** Decodes what the model's server answered, as the engine passes it on. */
function decodeProviderFailureObservation(observation: EngineFailureObservation, raw: unknown) {
  const envelope = envelopeSchema.safeParse(raw).data;
  if (!envelope?.source) return undefined;
  const { source, message = 'Provider request failed' } = envelope;
  const common = { observation, decoderId: 'provider-envelope-v1', safeMessage: message, source };
  if (source.namespace === 'nuvik-maas') {
    return createEngineFailure({
      ...common,
      kind: 'unknown',
      ...nuvikMaaSFailureClassifier.classify({ source }),
    });
  }
  const { httpStatus, code, type, networkPhase } = source;
  const body = JSON.stringify({ error: { code, type, message } });
  const withoutResponse = source.timeout ? 'timeout' : networkPhase ? 'network' : 'unknown';
  const kind = httpStatus ? failureOfResponse(httpStatus, body).kind : withoutResponse;
  return createEngineFailure({
    ...common,
    kind: kind === 'setup-required' ? 'dependency-unavailable' : kind,
    ...(kind === 'setup-required' && {
      stableCode: { namespace: 'nuvikwork-client', value: MODEL_SERVER_SETUP_ERROR_CODE },
    }),
  });
}

const standardEnvelopeSchema = envelopeSchema.extend({
  kind: engineFailureKindSchema,
  retryDisposition: lenient(z.enum(['non-retryable', 'user-retryable'])),
});

/** Decodes a failure that the engine has classified itself. */
function decodeStandardEnvelopeV1(observation: EngineFailureObservation) {
  const envelope = standardEnvelopeSchema.safeParse(envelopeOf(observation, 'failure')).data;
  if (!envelope) return undefined;
  const decoderId = 'standard-envelope-v1';
  return createEngineFailure({
    ...envelope,
    observation,
    decoderId,
    safeMessage: envelope.message,
  });
}

const kindsByStopReason = new Map<string, EngineFailureKind>([
  ['refusal', 'content-policy'],
  ['max_turn_requests', 'runtime-limit'],
  ['error', 'unknown'],
]);

export function isFailingStopReason(stopReason: string): boolean {
  return kindsByStopReason.has(stopReason);
}

function decodeStopReasonFailure(observation: EngineFailureObservation) {
  if (!(observation.cause instanceof AcpStopError)) return undefined;
  const { stopReason } = observation.cause;
  return createEngineFailure({
    observation,
    decoderId: 'acp-stop-reason',
    kind: kindsByStopReason.get(stopReason) ?? 'unknown',
    source: { namespace: 'acp-stop-reason', code: stopReason },
  });
}

const kindsByRpcCode = new Map<unknown, EngineFailureKind>([
  [JSON_RPC_CODES.authenticationRequired, 'authentication-required'],
  [JSON_RPC_CODES.invalidRequest, 'protocol-error'],
  [JSON_RPC_CODES.methodNotFound, 'protocol-error'],
  [JSON_RPC_CODES.invalidParams, 'invalid-request'],
  [JSON_RPC_CODES.resourceNotFound, 'invalid-request'],
]);

function decodeAcpStandardFailure(observation: EngineFailureObservation) {
  const { cause } = observation;
  if (!(cause instanceof JsonRpcError)) return undefined;
  const kind = kindsByRpcCode.get(cause.rpcCode);
  const source = rpcSource(cause);
  return kind && createEngineFailure({ observation, decoderId: 'acp-standard', kind, source });
}

function decodeCodexLegacyFailure(observation: EngineFailureObservation) {
  const { cause } = observation;
  if (!(cause instanceof JsonRpcError) || !/^\s*usageLimitExceeded:/.test(cause.message)) {
    return undefined;
  }
  return createEngineFailure({
    observation,
    decoderId: 'codex-legacy-0.0.46',
    kind: 'credit-exhausted',
    retryDisposition: 'non-retryable',
    safeMessage: 'Codex usage limit was exceeded',
    source: { namespace: 'codex-acp', code: 'usageLimitExceeded', httpStatus: 402 },
  });
}

function decodeAcpInternalFailureMetadata(observation: EngineFailureObservation) {
  const { cause, phase } = observation;
  if (!(cause instanceof JsonRpcError) || cause.rpcCode !== JSON_RPC_CODES.internalError) {
    return undefined;
  }
  const data = fieldsOf(cause.data);
  const service = z.string().min(1).max(64).safeParse(data.service).data;
  if (!service) return undefined;
  const isOfDirectory = phase === 'session-create' && service === 'directory';
  const failure = createEngineFailure({
    observation,
    decoderId: 'acp-internal-metadata',
    kind: 'unknown',
    ...(isOfDirectory && { reason: 'session-create-directory' }),
    safeMessage: 'ACP engine request failed',
    source: { ...rpcSource(cause), type: service },
  });
  const serviceFailure = readServiceFailureDiagnostic(data.serviceFailure);
  return serviceFailure
    ? { ...failure, diagnostics: { ...failure.diagnostics, serviceFailure } }
    : failure;
}

function decodeProcessRuntimeFailure(observation: EngineFailureObservation) {
  const { cause, processExit } = observation;
  const common = {
    observation,
    decoderId: 'process-runtime',
    retryDisposition: 'user-retryable',
  } as const;
  if (processExit) {
    const code = processExit.signal ?? processExit.code ?? undefined;
    const source = { namespace: 'engine-process-exit', code };
    const safeMessage = `The engine stopped unexpectedly (${processExit.signal ?? `exit status ${code}`})`;
    return createEngineFailure({ ...common, kind: 'process-exited', safeMessage, source });
  }
  if (cause instanceof EngineLaunchError) {
    const source = { namespace: 'engine-process-launch', code: errorCode(cause.cause) };
    return createEngineFailure({ ...common, kind: 'dependency-unavailable', source });
  }
  if (hasErrorCode(cause, 'ENGINE_WORKSPACE_UNSAFE')) {
    const source = { namespace: 'desktop-host', code: errorCode(cause) };
    const retryDisposition = 'non-retryable';
    return createEngineFailure({ ...common, kind: 'unknown', retryDisposition, source });
  }
  if (cause instanceof AcpTransportError) {
    return createEngineFailure({
      ...common,
      observation: { ...observation, phase: 'transport' },
      kind: cause.reason === 'health-timeout' ? 'process-exited' : 'protocol-error',
      source: { namespace: 'engine-transport', code: cause.reason },
    });
  }
  if (!(cause instanceof DeadlineError)) return undefined;
  const source = { namespace: 'acp-session', code: 'ACP_REQUEST_TIMEOUT' };
  return createEngineFailure({ ...common, kind: 'timeout', reason: 'request-timeout', source });
}
