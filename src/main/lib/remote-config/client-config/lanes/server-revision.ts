type RevisionDecision =
  | 'accept'
  | 'confirm'
  | 'reject-missing'
  | 'reject-invalid'
  | 'reject-stale'
  | 'reject-conflict';

/** Decides whether a module's result replaces the held value, confirms it, or is rejected. */
export function decideServerRevision(
  held: { serverRevision?: string; contentHash: string } | undefined,
  revision: string | undefined,
  contentHash: string,
): RevisionDecision {
  const current = held?.serverRevision;
  if (revision === undefined) return current === undefined ? 'accept' : 'reject-missing';
  if (!isValidServerRevision(revision)) return 'reject-invalid';
  const order = current === undefined ? 1 : compareServerRevisions(revision, current);
  if (order < 0) return 'reject-stale';
  if (contentHash === held?.contentHash) return 'confirm';
  return order > 0 ? 'accept' : 'reject-conflict';
}

/** A revision is a decimal number. */
function isValidServerRevision(revision: string): boolean {
  return /^\d{1,32}$/.test(revision);
}

function compareServerRevisions(a: string, b: string): number {
  return Number(BigInt(a) - BigInt(b));
}
