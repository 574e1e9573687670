import * as z from 'zod';
import { defineSetting } from '#main/lib/data/settings/define-setting.ts';
import { getSetting, setSetting } from '#main/lib/data/settings/settings.ts';
import type { MemoryTarget } from '#shared/memory/memory-records.ts';
import {
  type CloudCoreRecord,
  type CloudMemoryService,
  type CloudReflectionSnapshot,
  getCloudMemoryAccess,
} from '../cloud-memory-access.ts';
import { joinEntries } from '../store/entry-text.ts';
import {
  MEMORY_REFLECTION_MAX_INTERVAL_MS,
  MEMORY_REFLECTION_MIN_INTERVAL_MS,
  MEMORY_REFLECTION_USAGE_THRESHOLD,
  type ReflectionDecision,
} from './reflection-records.ts';

/** Apply while the service does not name its own limits. */
const baselineCoreLimits: Record<MemoryTarget, { limit_bytes: number }> = {
  memory: { limit_bytes: 16_384 },
  user: { limit_bytes: 8192 },
};

const checkSetting = defineSetting({
  key: 'internal:cloudReflectionCheck',
  schema: z
    .object({ datasetId: z.string(), coreETag: z.string(), checkedAt: z.number() })
    .nullable(),
  default: null,
  scope: 'identity',
});

type CheckRecord = NonNullable<(typeof checkSetting)['default']>;

/** Remembers which state of the cloud memory was last tidied. */
export const cloudReflectionChecks = {
  checked: (): CheckRecord | null => getSetting(checkSetting),
  save(datasetId: string, coreETag: string): void {
    setSetting(checkSetting, { datasetId, coreETag, checkedAt: Date.now() });
  },
};

/** The core entries of the cloud memory with the changes that a reflection wants to make. */
export class CloudReflectionDraft {
  readonly #records: readonly CloudCoreRecord[];
  readonly #changes: ReadonlyMap<CloudCoreRecord, string | null>;
  readonly #usage: CloudReflectionSnapshot['usage'];

  constructor(
    records: readonly CloudCoreRecord[],
    /** A record's new content, or null if it is removed. */
    changes: ReadonlyMap<CloudCoreRecord, string | null>,
    usage: CloudReflectionSnapshot['usage'],
  ) {
    this.#records = records;
    this.#changes = changes;
    this.#usage = usage;
  }

  entries(): CloudCoreRecord[] {
    return this.#records.flatMap((record) => {
      const content = this.#changes.has(record) ? this.#changes.get(record) : record.content;
      return typeof content === 'string' ? [{ ...record, content }] : [];
    });
  }

  bytes(target: MemoryTarget): number {
    const used = this.#changes.size === 0 ? this.#usage?.[target]?.used_bytes : undefined;
    if (used !== undefined) return used;
    const texts = this.entries().filter(({ scope }) => scope === target);
    return Buffer.byteLength(joinEntries(texts.map(({ content }) => content)));
  }
}

export const runningCloudReflections = new Set<CloudMemoryService>();

/** Decides whether an agent's cloud memory is due for a reflection. An unfinished one is completed first. */
export async function shouldRunCloudReflection(
  service: CloudMemoryService,
  now = Date.now(),
): Promise<ReflectionDecision | null> {
  if (!isCloudReflectionEnabled() || runningCloudReflections.has(service)) return null;
  const pending = service.pendingReflection();
  if (pending) {
    const recovery = await service.recoverReflection(assertEnabled);
    if (recovery?.replica === 'synced') {
      cloudReflectionChecks.save(pending.datasetId, recovery.receipt.core_etag);
    }
    return null;
  }
  const snapshot = await service.reflectionSnapshot();
  const last = cloudReflectionChecks.checked();
  const isKnown = last?.datasetId === snapshot.datasetId;
  const elapsed = isKnown ? Math.abs(now - last.checkedAt) : Infinity;
  const isChecked = isKnown && last.coreETag === snapshot.coreETag;
  if (isChecked || elapsed < MEMORY_REFLECTION_MIN_INTERVAL_MS) return null;
  const draft = new CloudReflectionDraft(snapshot.records, new Map(), snapshot.usage);
  if (draft.entries().length === 0) return null;
  if (elapsed >= MEMORY_REFLECTION_MAX_INTERVAL_MS) {
    return { target: 'memory', triggerReason: 'interval' };
  }
  const limits = { ...baselineCoreLimits, ...snapshot.limits };
  const full = (['memory', 'user'] as const).find(
    (target) =>
      draft.bytes(target) / limits[target].limit_bytes > MEMORY_REFLECTION_USAGE_THRESHOLD,
  );
  return full ? { target: full, triggerReason: 'threshold' } : null;
}

export function isCloudReflectionEnabled(): boolean {
  return getCloudMemoryAccess().getRolloutPolicy().cloudReflectionEnabled;
}

function assertEnabled(): void {
  if (!isCloudReflectionEnabled()) throw new Error('Cloud memory reflection is not enabled');
}
