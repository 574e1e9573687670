/** Events about tasks in the trash. */
export const WORKSPACE_EVENTS = Object.freeze({
  RESTORED_FROM_TRASH: 'workspace_restored_from_trash',
  PERMANENT_DELETED: 'workspace_permanent_deleted',
  TRASH_EMPTIED: 'workspace_trash_emptied',
} as const);
