import type {
  ManagedResourcesEntry,
  ManagedResourcesNotice,
} from '#shared/skills/enterprise-market.ts';
import type { ManagedRecord } from './managed-registry.ts';
import {
  type ManagedResourceType,
  type ManifestItem,
  NOTICE_RESOURCE_TYPE_ORDER,
} from './manifest.ts';

export interface ConvergencePlan {
  toInstall: { item: ManifestItem; displayName: string }[];
  toUpdate: { item: ManifestItem; record: ManagedRecord }[];
  toRelease: { record: ManagedRecord }[];
  /** Resources whose folder the user already has. They are never overwritten. */
  conflicts: { item: ManifestItem; folderName: string }[];
}

interface Context {
  resolveFolderName: (item: ManifestItem) => string;
  folderExists: (name: string, type: ManagedResourceType) => boolean;
}

export interface ItemResult {
  success: boolean;
  action: 'install' | 'update' | 'release';
  resourceType: ManagedResourceType;
  resourceId: string;
  resourceName?: string;
  /** Why it failed. */
  reason?: string;
}

/** Compares what the organisation wants with what is installed. An empty manifest releases everything. */
export function computeConvergence(
  { items }: { items: readonly ManifestItem[] },
  records: readonly ManagedRecord[],
  { resolveFolderName, folderExists }: Context,
): ConvergencePlan {
  const plan: ConvergencePlan = { toInstall: [], toUpdate: [], toRelease: [], conflicts: [] };
  const known = new Map(
    records.map((record) => [keyOf(record.resourceType, record.resourceId), record]),
  );
  const wanted = new Set<string>();
  for (const item of items) {
    const { resource_type: type, resource_id: id } = item;
    const key = keyOf(type, id);
    if (wanted.has(key)) continue;
    wanted.add(key);
    const record = known.get(key);
    if (record) {
      if (isOutdated(record, item)) plan.toUpdate.push({ item, record });
      continue;
    }
    const folderName = type === 'connector' ? undefined : resolveFolderName(item);
    if (folderName !== undefined && folderExists(folderName, type)) {
      plan.conflicts.push({ item, folderName });
    } else {
      plan.toInstall.push({ item, displayName: item.display_name });
    }
  }
  for (const [key, record] of known) {
    if (!wanted.has(key)) plan.toRelease.push({ record });
  }
  return plan;
}

/** Says what has changed, in the words of the organisation. Failures are left out. */
export function buildConvergenceNoticeSummary(
  results: readonly ItemResult[],
  { toInstall, toUpdate }: Pick<ConvergencePlan, 'toInstall' | 'toUpdate'>,
): ManagedResourcesNotice {
  const names = new Map(
    [...toInstall, ...toUpdate].map(({ item }) => [
      keyOf(item.resource_type, item.resource_id),
      item.display_name || item.resource_id,
    ]),
  );
  const summarize = (action: ItemResult['action']): ManagedResourcesEntry[] =>
    NOTICE_RESOURCE_TYPE_ORDER.flatMap((resourceType) => {
      const done = results.filter(
        (result) =>
          result.success && result.action === action && result.resourceType === resourceType,
      );
      if (done.length === 0) return [];
      const nameOf = ({ resourceId }: ItemResult): string =>
        names.get(keyOf(resourceType, resourceId)) ?? resourceId;
      return [{ resourceType, count: done.length, names: done.map(nameOf) }];
    });
  return { installed: summarize('install'), updated: summarize('update') };
}

function isOutdated(record: ManagedRecord, item: ManifestItem): boolean {
  if (item.resource_type === 'connector') return record.targetVersion !== item.target_version;
  return (
    record.contentHash !== item.content_hash ||
    record.resolvedRevisionId !== item.resolved_revision_id
  );
}

function keyOf(type: string, id: string): string {
  return JSON.stringify([type, id]);
}
