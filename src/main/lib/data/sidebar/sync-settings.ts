import { CodedError } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import { identitySettingKey, projectSettingPrefix } from '../settings/setting-keys.ts';
import { readStoredSetting, writeStoredSetting } from '../settings/settings.ts';
import {
  normalizeLocalProjectOrderSetting,
  normalizeSidebarTaskLayout,
  SIDEBAR_TASK_LAYOUT_SCHEMA_VERSION,
} from './layout-documents.ts';
import { notifySidebarChanged } from './sidebar-changes.ts';

// How the person's other devices read and change the sidebar, in the background and for a person who need not be
// the one at work.

interface Owner {
  identityKey: string;
}

type SidebarSetting = 'sidebarTaskLayout' | 'sidebarProjectOrder' | 'sidebarLocalPredecessors';

export function sidebarSyncSettingKey({ identityKey }: Owner, key: SidebarSetting): string {
  return identitySettingKey(projectSettingPrefix, identityKey, key);
}

/** Does nothing where that is stored already, so that devices do not answer each other for ever. */
export function writeSidebarSyncSetting(owner: Owner, key: SidebarSetting, value: unknown): void {
  const storedKey = sidebarSyncSettingKey(owner, key);
  if (JSON.stringify(readStoredSetting(storedKey)) === JSON.stringify(value)) return;
  writeStoredSetting(storedKey, value);
  notifySidebarChanged('layout');
}

/** Those of the ids that are pinned. */
export function readSidebarPinnedSessionIds(owner: Owner, ids: readonly string[]): Set<string> {
  const stored = readStoredSetting(sidebarSyncSettingKey(owner, 'sidebarTaskLayout'));
  const buckets = Object.values(normalizeSidebarTaskLayout(stored).pinnedByScope);
  const pinned = new Set(buckets.flatMap(({ pinnedTaskIds }) => pinnedTaskIds));
  return new Set(ids.filter((id) => pinned.has(id)));
}

interface ProjectOrderPatch {
  manualOrder?: string[];
  pinnedProjectIds?: string[];
}

/**
 * The document of projects after a change, in the version in which it is stored, and with all that it holds
 * besides. The same one when nothing changes. One of a newer version must stay as it is.
 */
export function patchLocalProjectOrderSetting(stored: unknown, patch: ProjectOrderPatch): unknown {
  const version = isRecord(stored) ? stored.schemaVersion : undefined;
  if (stored !== undefined && version !== 1 && version !== SIDEBAR_TASK_LAYOUT_SCHEMA_VERSION) {
    throw new CodedError('METADATA_PROJECT_ORDER_SCHEMA_UNSUPPORTED');
  }
  const { revision, projectIds, ...current } = normalizeLocalProjectOrderSetting(stored);
  const orderField = version === 1 ? 'projectIds' : 'manualOrder';
  const before = {
    manualOrder: version === 1 ? projectIds : current.manualOrder,
    pinnedProjectIds: current.pinnedProjectIds,
  };
  const { manualOrder, pinnedProjectIds } = { ...before, ...patch };
  const isSame = JSON.stringify({ manualOrder, pinnedProjectIds }) === JSON.stringify(before);
  if (isSame && stored !== undefined) return stored;
  return {
    schemaVersion: SIDEBAR_TASK_LAYOUT_SCHEMA_VERSION,
    ...(stored as object | undefined),
    revision: revision + 1,
    [orderField]: manualOrder,
    pinnedProjectIds,
  };
}
