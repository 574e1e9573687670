import type { MemoryTarget } from './memory-records.ts';
import type { CloudMetadata } from './cloud-records.ts';

export interface QuotaUsage {
  /** Does not count critical entries, so that the user's strong rules never stand back. */
  used_bytes: number;
  total_bytes: number;
}

export interface QuotaLimits {
  /** Limits `used_bytes`. */
  limit_bytes: number;
  /** Limits `total_bytes`. */
  hard_limit_bytes: number;
}

export interface QuotaRejection {
  scope: MemoryTarget;
  rule: 'hard_cap' | 'normal';
  used_bytes: number;
  limit_bytes: number;
}

const delimiterBytes = 4;

export function measureUsage(
  records: readonly { memory: string; metadata: CloudMetadata }[],
): QuotaUsage {
  const usage = { used_bytes: 0, total_bytes: 0 };
  for (const { memory, metadata } of records) {
    const size = new TextEncoder().encode(memory).length + delimiterBytes;
    usage.total_bytes += size;
    if (metadata.importance !== 'critical') usage.used_bytes += size;
  }
  return usage;
}

/**
 * Returns why a change does not fit, if it does not. A scope that is over a limit may still shrink, as long as
 * nothing that is over its limit grows.
 */
export function quotaRejection(
  scope: MemoryTarget,
  before: QuotaUsage,
  after: QuotaUsage,
  limits: QuotaLimits,
): QuotaRejection | undefined {
  const isOverHardCap = after.total_bytes > limits.hard_limit_bytes;
  const isOverLimit = after.used_bytes > limits.limit_bytes;
  if (!isOverHardCap && !isOverLimit) return undefined;
  const grows =
    (isOverHardCap && after.total_bytes > before.total_bytes) ||
    (isOverLimit && after.used_bytes > before.used_bytes);
  const shrinks =
    (before.total_bytes > limits.hard_limit_bytes && after.total_bytes < before.total_bytes) ||
    (before.used_bytes > limits.limit_bytes && after.used_bytes < before.used_bytes);
  if (!grows && shrinks) return undefined;
  return isOverHardCap
    ? {
        scope,
        rule: 'hard_cap',
        used_bytes: after.total_bytes,
        limit_bytes: limits.hard_limit_bytes,
      }
    : { scope, rule: 'normal', used_bytes: after.used_bytes, limit_bytes: limits.limit_bytes };
}
