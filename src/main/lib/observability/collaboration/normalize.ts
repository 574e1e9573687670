import { sha256Hex } from '#main/lib/system/digest.ts';
import {
  collaborationPhases,
  collaborationReasons,
  connectionFailureReasons,
  connectionFields,
} from '#shared/diagnostics/collaboration-states.ts';
import { isRecord } from '#shared/json.ts';

const maxChangedFields = 64;
const maxOperationLength = 4096;
const maxStatusFields = 32;
const maxStatusDepth = 3;
const sha256Pattern = /^[\da-f]{64}$/;
const timePattern = /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z$/;
/** The ids of the collaboration protocol. */
const opaqueIdPattern = /^[\w.:-]{1,128}$/;
/** The SDK's states are words. Anything with a digit could identify somebody. */
const stateWordPattern = /^[A-Za-z][A-Za-z_-]{0,63}$/;

interface ConnectionFailure {
  reason: string;
  changedFields: string[];
  occurredAt: string;
}

/** Reads an own property, so that neither a prototype nor a getter that throws has a say. */
function readOwn(value: unknown, key: string): unknown {
  if (typeof value !== 'object' || value === null) return undefined;
  try {
    return Object.getOwnPropertyDescriptor(value, key)?.value;
  } catch {
    return undefined;
  }
}

const oneOf = (values: readonly string[], value: unknown): string | undefined =>
  values.find((known) => known === value);

/** Returns null for what is neither true nor false, since the runtime does not know everything at any time. */
const toFlag = (value: unknown): boolean | null => (typeof value === 'boolean' ? value : null);

/** Returns undefined unless the failure is one that the runtime can have reported. */
export function connectionFailure(value: unknown): ConnectionFailure | undefined {
  const reason = oneOf(connectionFailureReasons, readOwn(value, 'reason'));
  const occurredAt = readOwn(value, 'occurredAt');
  if (!reason || typeof occurredAt !== 'string' || !timePattern.test(occurredAt)) return undefined;
  const time = Date.parse(occurredAt);
  // Some runtimes read 30 February as 1 March.
  if (Number.isNaN(time) || new Date(time).toISOString() !== occurredAt) return undefined;
  const fields = readOwn(value, 'changedFields');
  const size = readOwn(fields, 'length');
  const length = typeof size === 'number' ? Math.min(size, maxChangedFields) : 0;
  const changed = new Set(Array.from({ length }, (_, index) => readOwn(fields, String(index))));
  const changedFields = connectionFields.filter((field) => changed.has(field));
  return { reason, changedFields, occurredAt };
}

export function normalizeStartup(state: unknown): Record<string, unknown> {
  const reason = readOwn(state, 'reason') ?? null;
  const failure = connectionFailure(readOwn(state, 'connectionFailure'));
  const flags = [
    'frozen',
    'identityCalibrated',
    'officeEligible',
    'devSession',
    'rolloutEnabled',
    'ownerCreated',
    'contextReady',
  ];
  return {
    phase: oneOf(collaborationPhases, readOwn(state, 'phase')) ?? 'unknown',
    reason: reason === null ? null : (oneOf(collaborationReasons, reason) ?? 'UNKNOWN'),
    ...Object.fromEntries(flags.map((name) => [name, toFlag(readOwn(state, name))])),
    ...(failure && { connectionFailure: failure }),
  };
}

export function normalizeSelection(selection: unknown, binding: unknown): Record<string, unknown> {
  const flags = ['enabled', 'active', 'restartRequired', 'available', 'controlledByEnvironment'];
  const sources = ['environment', 'preference', 'profile'];
  return {
    ...Object.fromEntries(flags.map((name) => [name, toFlag(readOwn(selection, name))])),
    binding: oneOf(['legacy', 'group-id'], binding) ?? null,
    source: oneOf(sources, readOwn(selection, 'source')) ?? null,
  };
}

export function normalizeContracts(contracts: unknown): Record<string, number | null> {
  const names = ['sync', 'channelSync', 'retryPolicy', 'reliability'];
  const toVersion = (value: unknown): number | null =>
    Number.isInteger(value) && Number(value) >= 0 && Number(value) <= 100 ? Number(value) : null;
  return Object.fromEntries(names.map((name) => [name, toVersion(readOwn(contracts, name))]));
}

/** Keeps the flags, numbers and state names of the SDK's status. Texts that could identify somebody are left out. */
export function normalizeStatus(status: unknown, depth = 0): unknown {
  if (status === null || typeof status === 'boolean') return status;
  if (typeof status === 'number') return Number.isFinite(status) ? status : null;
  if (typeof status === 'string') return stateWordPattern.test(status) ? status : undefined;
  if (!isRecord(status) || depth === maxStatusDepth) return undefined;
  const entries = Object.keys(status)
    .filter((name) => stateWordPattern.test(name))
    .slice(0, maxStatusFields)
    .map((name) => [name, normalizeStatus(readOwn(status, name), depth + 1)] as const);
  return Object.fromEntries(entries.filter(([, value]) => value !== undefined));
}

/** Returns digests of the ids in a record, with which two logs can be matched without showing the ids. */
export function projectCollaborationDiagnosticIds(record: unknown): Record<string, string> {
  const isOpaqueId = (value: string): boolean => opaqueIdPattern.test(value);
  const isOperation = (value: string): boolean =>
    value !== '' && value.length <= maxOperationLength;
  const rules = [
    { hash: 'traceIdHash', sources: ['traceId'], accepts: isOpaqueId },
    { hash: 'requestIdHash', sources: ['requestId'], accepts: isOpaqueId },
    { hash: 'serverRequestIdHash', sources: ['serverRequestId'], accepts: isOpaqueId },
    { hash: 'operationHash', sources: ['operationId', 'commandId'], accepts: isOperation },
  ];
  const hashes: Record<string, string> = {};
  for (const { hash, sources, accepts } of rules) {
    const known = readOwn(record, hash);
    const source = sources
      .map((name) => readOwn(record, name))
      .find((value): value is string => typeof value === 'string' && accepts(value));
    if (typeof known === 'string' && sha256Pattern.test(known)) hashes[hash] = known;
    else if (source !== undefined) hashes[hash] = sha256Hex(source);
  }
  return hashes;
}
