/** The name under which engines know the gateway. */
export const builtinServerName = 'nk-builtin';

/** Engines put this prefix in front of the name of every gateway tool. */
export const builtinToolPrefix = `mcp__${builtinServerName}__`;

export const safeDeleteToolName = 'host_safe_delete';

export const showLinkToolName = 'nuvikwork_artifact_show_link';
export const webSearchToolName = 'nuvikwork_web_search';
export const skillManageToolName = 'nuvikwork_skill_manage';
export const kbSearchToolName = 'kb_search';
export const mediaReadToolName = 'nuvikwork_media_read';

export const taskToolNames = {
  start: 'nuvikwork_task_start',
  list: 'nuvikwork_task_list',
  get: 'nuvikwork_task_get',
  cancel: 'nuvikwork_task_cancel',
  send: 'nuvikwork_task_send_message',
  respond: 'nuvikwork_task_respond',
} as const;

export const channelToolNames = {
  sendMedia: 'nuvikwork_channel_send_media',
  delegate: 'nuvikwork_channel_delegate_to_im',
} as const;

export const pageToolNames = {
  policy: 'nuvikwork_pages_policy',
  publish: 'nuvikwork_pages_publish',
  provisionDatabase: 'nuvikwork_pages_provision_database',
  applyMigration: 'nuvikwork_pages_apply_migration',
} as const;
