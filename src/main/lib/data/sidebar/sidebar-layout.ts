import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { CodedError } from '#shared/errors.ts';
import type { SidebarLayout } from '#shared/sidebar/sidebar-records.ts';
import { identityTransaction } from '../ownership.ts';
import { readStoredSetting, writeStoredSetting } from '../settings/settings.ts';
import {
  isFromNewerVersion,
  SIDEBAR_TASK_LAYOUT_SCHEMA_VERSION,
  normalizeLocalProjectOrderSetting,
  normalizeSidebarTaskLayout,
  toLayoutDocuments,
  toSidebarLayout,
} from './layout-documents.ts';
import { notifySidebarChanged } from './sidebar-changes.ts';
import { sidebarSyncSettingKey } from './sync-settings.ts';

export class SidebarTaskLayoutError extends CodedError {
  constructor(code: 'SIDEBAR_LAYOUT_CHANGED' | 'SIDEBAR_LAYOUT_NEWER') {
    super(code, { details: { kind: 'sidebar', reason: code } });
  }
}

/** May raise the revision itself, for what is seen in the sidebar but is no part of its layout. */
type Change = (layout: SidebarLayout) => SidebarLayout;

export function readSidebarLayout(): SidebarLayout {
  return readStoredLayout(requireChatIdentityScope().identityKey).layout;
}

/**
 * For what the user does to the sidebar as they see it. The work may write other tables too; everything
 * happens or nothing does. Fails with "SIDEBAR_LAYOUT_CHANGED" when the user saw an older layout.
 */
export function changeSidebarLayout(expectedRevision: number, change: Change): SidebarLayout {
  return identityTransaction(({ identityKey }) => {
    const stored = readStoredLayout(identityKey);
    if (stored.isNewer) throw new SidebarTaskLayoutError('SIDEBAR_LAYOUT_NEWER');
    if (stored.layout.revision !== expectedRevision) {
      throw new SidebarTaskLayoutError('SIDEBAR_LAYOUT_CHANGED');
    }
    return writeChangedLayout(identityKey, stored, change);
  });
}

/** For what happens to tasks and projects anyway: it goes on without the layout of a newer version. */
export function adjustSidebarLayout(change: Change): void {
  identityTransaction(({ identityKey }) => {
    const stored = readStoredLayout(identityKey);
    if (!stored.isNewer) writeChangedLayout(identityKey, stored, change);
  });
}

type Stored = ReturnType<typeof readStoredLayout>;

function readStoredLayout(identityKey: string) {
  const owner = { identityKey };
  const taskLayout = readStoredSetting(sidebarSyncSettingKey(owner, 'sidebarTaskLayout'));
  const projectOrder = readStoredSetting(sidebarSyncSettingKey(owner, 'sidebarProjectOrder'));
  const tasks = normalizeSidebarTaskLayout(taskLayout);
  const projects = normalizeLocalProjectOrderSetting(projectOrder);
  return {
    layout: toSidebarLayout(tasks, projects),
    revisions: { sidebarTaskLayout: tasks.revision, sidebarProjectOrder: projects.revision },
    isNewer: isFromNewerVersion(taskLayout) || isFromNewerVersion(projectOrder),
  };
}

function writeChangedLayout(
  identityKey: string,
  { layout, revisions }: Stored,
  change: Change,
): SidebarLayout {
  const changed = change(layout);
  const before = toLayoutDocuments(layout);
  const after = toLayoutDocuments(changed);
  const keys = (['sidebarTaskLayout', 'sidebarProjectOrder'] as const).filter(
    (key) => JSON.stringify(after[key]) !== JSON.stringify(before[key]),
  );
  if (keys.length === 0 && changed.revision > layout.revision) keys.push('sidebarTaskLayout');
  if (keys.length === 0) return layout;
  for (const key of keys) {
    const revision = revisions[key] + 1;
    const document = { schemaVersion: SIDEBAR_TASK_LAYOUT_SCHEMA_VERSION, revision, ...after[key] };
    writeStoredSetting(sidebarSyncSettingKey({ identityKey }, key), document);
  }
  notifySidebarChanged('layout');
  return { ...changed, revision: layout.revision + keys.length };
}
