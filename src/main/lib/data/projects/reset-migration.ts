import * as z from 'zod';
import { getCurrentSessionNamespace } from '../chats/core/session-namespace.ts';
import { identityTransaction } from '../ownership.ts';
import { defineSetting } from '../settings/define-setting.ts';
import { deleteSetting, getSetting } from '../settings/settings.ts';
import { SIDEBAR_PROJECT_LEGACY_MIGRATION_SETTING_KEY } from './legacy-chat-groups.ts';
import { deleteLocalProject } from './local-projects.ts';
import { getProjectChatArchiveImpact } from './membership-queries.ts';
import { listVisibleLocalProjectRecords } from './project-records.ts';

/** Says that an older version has turned the groups into projects. */
const markerSetting = defineSetting({
  key: SIDEBAR_PROJECT_LEGACY_MIGRATION_SETTING_KEY,
  schema: z.unknown(),
  default: null,
  scope: 'device',
});
const migratedId = /^legacy-[\da-f]{24}$/;

/** Removes the projects that were made from the sidebar's old groups. Their tasks remain, without a project. */
export function resetProjectMigration(): {
  status: 'rolled-back' | 'already-reset';
  removedProjectCount: number;
  restoredTaskCount: number;
} {
  return identityTransaction(() => {
    const migrated = listVisibleLocalProjectRecords(getCurrentSessionNamespace())
      .map(({ id }) => id)
      .filter((id) => migratedId.test(id));
    let restoredTaskCount = 0;
    for (const id of migrated) {
      restoredTaskCount += getProjectChatArchiveImpact(id).totalAssignedCount;
      deleteLocalProject(id);
    }
    const isMarked = getSetting(markerSetting) !== null;
    if (isMarked) deleteSetting(markerSetting);
    return {
      status: isMarked || migrated.length > 0 ? 'rolled-back' : 'already-reset',
      removedProjectCount: migrated.length,
      restoredTaskCount,
    };
  });
}
