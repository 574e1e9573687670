import { isRecord } from '#shared/json.ts';

/** Why a shared conversation no longer accepts what a page prepared for it. */
export type StaleContextDiagnostic = Partial<
  Record<(typeof hashFields)[number] | 'guardReason', string>
>;

const deepestLevel = 8;
const hashFields = ['attemptHash', 'ownerHash', 'permissionChangeHash'] as const;
const guardReasons = [
  'permission_epoch_changed',
  'runtime_changed',
  'signal_aborted',
  'context_changed',
  'view_context_mismatch',
  'conversation_mismatch',
  'owner_disposed',
  'service_context_changed',
  'unspecified',
];

/** Of all that an error with the code "STALE_CONTEXT" carries, a page gets these fields and no free text. */
export function readStaleContextDiagnostic(error: unknown): StaleContextDiagnostic | undefined {
  const seen = new Set<unknown>();
  for (let level = error; isRecord(level) && !seen.has(level); level = level.cause) {
    if (seen.size === deepestLevel) return undefined;
    seen.add(level);
    const details = [level.trpcDetails, level.details].find(isRecord);
    if ((level.code ?? details?.code) !== 'STALE_CONTEXT') continue;
    return isRecord(details?.diagnostic) ? copyKnownFields(details.diagnostic) : undefined;
  }
  return undefined;
}

function copyKnownFields(source: Record<string, unknown>): StaleContextDiagnostic | undefined {
  const diagnostic: StaleContextDiagnostic = {};
  for (const field of hashFields) {
    const hash = source[field];
    if (typeof hash === 'string' && /^[0-9a-f]{64}$/.test(hash)) diagnostic[field] = hash;
  }
  const { guardReason } = source;
  if (typeof guardReason === 'string' && guardReasons.includes(guardReason)) {
    diagnostic.guardReason = guardReason;
  }
  return Object.keys(diagnostic).length > 0 ? diagnostic : undefined;
}
