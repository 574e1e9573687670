import { randomUUID } from 'node:crypto';
import { CodedError, errorCode } from '#shared/errors.ts';
import { isRecord, parseJson } from '#shared/json.ts';

/** Describes a background task that the application sends to a model itself, without an engine. */
export interface HostDirectSpec {
  routeKey: string;
  purpose: string;
  modelLevel: 'standard' | 'lite';
  triggerKind: string;
  maxOutputTokens: number;
  timeoutMs: number;
  temperature?: number;
}

/** The policy's decision on who runs a background task. */
export interface HostDirectPolicyLease {
  routeKey: string;
  owner: string;
  enabled: boolean;
  sourceScope: string;
  revision: string | number;
  capabilityRevision?: string | number;
}

export type HostDirectOutputFormat = 'text' | 'voice-learning-json' | 'single-suggestion-json';
export type HostDirectValidationCode =
  | 'output_too_large'
  | 'empty_output'
  | 'output_schema_invalid';

export class HostDirectAuxiliaryValidationError extends CodedError {
  constructor(code: HostDirectValidationCode, message: string) {
    super(code, { message });
  }
}

/** Raise it when the meaning of a route key changes, so that records of the two meanings can be told apart. */
const mapRevision = 1;
const safeName = /^[\w.-]{1,80}$/;

/** Throws unless the policy has given this very task to the application. */
export function createHostDirectInvocationContext(request: {
  spec: HostDirectSpec;
  policyLease: HostDirectPolicyLease;
  invocationId?: string;
  now?: () => number;
}) {
  const { spec, policyLease: lease, invocationId = randomUUID(), now = Date.now } = request;
  const { routeKey, purpose, modelLevel, triggerKind } = spec;
  if (lease.routeKey !== routeKey || lease.owner !== 'host-direct' || !lease.enabled) {
    throw new Error(`Invalid Host Direct policy lease for ${routeKey}`);
  }
  const { sourceScope, revision: policyRevision, capabilityRevision } = lease;
  return Object.freeze({
    invocationId,
    routeKey,
    businessSubTask: routeKey,
    purpose,
    modelLevel,
    triggerKind,
    sourceScope,
    policyRevision,
    ...(capabilityRevision !== undefined && { capabilityRevision }),
    mapRevision,
    executionOwner: 'devizovev',
    executorKind: 'host-direct-logical',
    createdAtMs: now(),
  });
}

/** Returns what may be logged of an error. Its message may quote the user's text. */
export function getHostDirectAuxiliaryErrorDiagnostics(error: unknown): {
  errorName: string;
  errorCode?: string;
  errorStatus?: number;
} {
  const name = error instanceof Error ? error.name : 'NonError';
  const code = errorCode(error) ?? '';
  const status = isRecord(error) && Number.isSafeInteger(error.status) ? Number(error.status) : -1;
  return {
    errorName: safeName.test(name) ? name : 'Error',
    ...(safeName.test(code) && { errorCode: code }),
    ...(status >= 0 && status <= 999 && { errorStatus: status }),
  };
}

/** Returns the trimmed output. Throws a `HostDirectAuxiliaryValidationError` if it does not fit its format. */
export function validateOutput(
  text: string,
  format: HostDirectOutputFormat,
  maxCharacters: number,
): string {
  if (text.length > maxCharacters) {
    const message = `Host Direct auxiliary output exceeds ${maxCharacters} characters`;
    throw new HostDirectAuxiliaryValidationError('output_too_large', message);
  }
  const output = text.trim();
  if (!output) {
    throw new HostDirectAuxiliaryValidationError(
      'empty_output',
      'Host Direct auxiliary output is empty',
    );
  }
  if (format === 'voice-learning-json') assertVoiceLearningJSON(output);
  if (format === 'single-suggestion-json' && output.includes('\0')) {
    throw invalid('Host Direct prompt suggestion output contains an invalid character');
  }
  return output;
}

function assertVoiceLearningJSON(text: string): void {
  const value = parseJson(text);
  if (value === undefined) throw invalid('Host Direct voice learning output is not strict JSON');
  if (!isRecord(value)) throw invalid('Host Direct voice learning output must be a JSON object');
  for (const field of ['hotwords', 'memories']) {
    if (field in value && !Array.isArray(value[field])) {
      throw invalid(`Host Direct voice learning ${field} must be an array`);
    }
  }
}

function invalid(message: string): Error {
  return new HostDirectAuxiliaryValidationError('output_schema_invalid', message);
}
