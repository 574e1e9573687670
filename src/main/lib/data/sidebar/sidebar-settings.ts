import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { CodedError } from '#shared/errors.ts';
import { readStoredSetting, writeStoredSetting } from '../settings/settings.ts';
import { isFromNewerVersion } from './layout-documents.ts';
import { notifySidebarChanged } from './sidebar-changes.ts';
import { type SidebarSetting, sidebarSyncSettingKey } from './sync-settings.ts';

export class SidebarTaskLayoutError extends CodedError {
  constructor(code: 'SIDEBAR_LAYOUT_CHANGED' | 'SIDEBAR_LAYOUT_NEWER' | 'SIDEBAR_TASK_NOT_LISTED') {
    super(code, { details: { kind: 'sidebar', reason: code } });
  }
}

export function readSidebarSetting(key: SidebarSetting): unknown {
  return readStoredSetting(sidebarSyncSettingKey(requireChatIdentityScope(), key));
}

/** Returns false if a newer version of the application wrote the setting. */
export function isSidebarSettingWritable(key: SidebarSetting): boolean {
  return !isFromNewerVersion(readSidebarSetting(key));
}

/** Writes a setting of the current identity. Throws `SIDEBAR_LAYOUT_NEWER` rather than overwrite a newer format. */
export function writeSidebarSetting(key: SidebarSetting, value: unknown, updatedAt?: Date): void {
  if (!isSidebarSettingWritable(key)) throw new SidebarTaskLayoutError('SIDEBAR_LAYOUT_NEWER');
  writeStoredSetting(sidebarSyncSettingKey(requireChatIdentityScope(), key), value, updatedAt);
  notifySidebarChanged('layout');
}
