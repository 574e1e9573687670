import { isDeepStrictEqual } from 'node:util';
import { CodedError } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import { prepared } from '../db/database.ts';
import { projectSettingPrefix } from '../db/metadata-write.ts';
import { identitySettingKey } from '../settings/setting-keys.ts';
import { readStoredSetting, writeStoredSetting } from '../settings/settings.ts';
import {
  isKnownDocument,
  type LocalProjectOrder,
  normalizeLocalProjectOrderSetting,
  normalizeSidebarTaskLayout,
  SIDEBAR_TASK_LAYOUT_SCHEMA_VERSION,
} from './layout-documents.ts';
import { getAllPinnedTaskIds } from './layout-orders.ts';
import { notifySidebarChanged } from './sidebar-changes.ts';

// Device sync runs in the background and outside any identity scope, so these functions take the owner.

interface Owner {
  identityKey: string;
}

export type SidebarSetting =
  | 'sidebarTaskLayout'
  | 'sidebarProjectOrder'
  | 'sidebarLocalPredecessors';

export function sidebarSyncSettingKey({ identityKey }: Owner, key: SidebarSetting): string {
  return identitySettingKey(projectSettingPrefix, identityKey, key);
}

/** Writes a setting unless it already has that value, so that two devices cannot echo a change forever. */
export function writeSidebarSyncSetting(owner: Owner, key: SidebarSetting, value: unknown): void {
  const storedKey = sidebarSyncSettingKey(owner, key);
  if (JSON.stringify(readStoredSetting(storedKey)) === JSON.stringify(value)) return;
  writeStoredSetting(storedKey, value);
  notifySidebarChanged('layout');
}

/** Device sync asks after each change of a task, and it takes long to check the layout of many tasks. */
let lastLayout = { text: '', pinned: new Set<string>() };

/** Returns those of the ids that are pinned. */
export function readSidebarPinnedSessionIds(owner: Owner, ids: readonly string[]): Set<string> {
  const { value: text } = prepared<{ value: string }>(
    'SELECT value FROM app_settings WHERE key = $key',
  ).get({ key: sidebarSyncSettingKey(owner, 'sidebarTaskLayout') }) ?? { value: '' };
  if (text !== lastLayout.text) {
    const pinned = getAllPinnedTaskIds(normalizeSidebarTaskLayout(parseJson(text)));
    lastLayout = { text, pinned };
  }
  return new Set(ids.filter((id) => lastLayout.pinned.has(id)));
}

/**
 * Applies a change to a stored project order, keeping its schema version and its other fields. Returns the stored
 * value itself if nothing changes. Throws if the version is unknown.
 */
export function patchLocalProjectOrderSetting(
  stored: unknown,
  patch: Partial<Pick<LocalProjectOrder, 'manualOrder' | 'pinnedProjectIds'>>,
): unknown {
  if (stored !== undefined && !isKnownDocument(stored)) {
    throw new CodedError('METADATA_PROJECT_ORDER_SCHEMA_UNSUPPORTED');
  }
  const before = normalizeLocalProjectOrderSetting(stored);
  const after = { ...before, ...patch };
  if (stored && isDeepStrictEqual(after, before)) return stored;
  return {
    schemaVersion: SIDEBAR_TASK_LAYOUT_SCHEMA_VERSION,
    ...stored,
    revision: before.revision + 1,
    [stored?.schemaVersion === 1 ? 'projectIds' : 'manualOrder']: after.manualOrder,
    pinnedProjectIds: after.pinnedProjectIds,
  };
}
