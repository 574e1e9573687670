import type { TextKey } from '#shared/locale/translate.ts';
import {
  channelToolNames,
  pageToolNames,
  skillManageToolName,
  taskToolNames,
} from '#shared/mcp/tool-names.ts';

/** Says in the user's words what a built-in tool does, for those that may need an approval. */
export const builtinToolTitles: Partial<Record<string, TextKey>> = {
  open_in_nuvikwork: 'chat.step.openOnScreen.request',
  nuvikwork_image_generate: 'permissions.makeImage',
  nuvikwork_video_generate: 'permissions.makeVideo',
  nuvikwork_music_generate: 'permissions.makeMusic',
  nuvikwork_media_router: 'chat.step.mediaModels.request',
  nuvikwork_cron_manage_job: 'permissions.changeSchedules',
  [skillManageToolName]: 'chat.step.manageSkill.request',
  [taskToolNames.start]: 'chat.step.startTask.request',
  [taskToolNames.cancel]: 'chat.step.stopTask.request',
  [taskToolNames.send]: 'chat.step.messageTask.request',
  [taskToolNames.respond]: 'permissions.answerTask',
  [pageToolNames.publish]: 'permissions.publishPage',
  [pageToolNames.provisionDatabase]: 'chat.step.pageDatabase.request',
  [pageToolNames.applyMigration]: 'chat.step.pageDatabase.request',
  [channelToolNames.sendMedia]: 'permissions.sendToChatApp',
  [channelToolNames.delegate]: 'chat.step.startTask.request',
};
