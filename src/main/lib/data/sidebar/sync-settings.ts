import { parseJson } from '#shared/json.ts';
import { prepared } from '../db/database.ts';
import { projectSettingPrefix } from '../db/metadata-write.ts';
import { identitySettingKey } from '../settings/setting-keys.ts';
import { readStoredSetting, writeStoredSetting } from '../settings/settings.ts';
import { normalizeSidebarTaskLayout } from './layout-documents.ts';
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
