import { isRecord } from '#shared/json.ts';

/** Explains why a collaboration context became stale. */
export type StaleContextDiagnostic = Partial<
  Record<(typeof hashFields)[number] | 'guardReason', string>
>;

const maxCauseDepth = 8;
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

/**
 * Returns the diagnostic of a "STALE_CONTEXT" error. Only known fields are copied, so that no free text reaches
 * the page.
 */
export function readStaleContextDiagnostic(error: unknown): StaleContextDiagnostic | undefined {
  const seen = new Set<unknown>();
  for (let level = error; isRecord(level) && !seen.has(level); level = level.cause) {
    if (seen.size === maxCauseDepth) return undefined;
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
