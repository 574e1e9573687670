import { listFileNames } from '#shared/files/file-name.ts';
import type { ToolDisplay, ToolIcon, ToolLink } from '#shared/mcp/tool-display.ts';
import { builtinToolPrefix } from '#shared/mcp/tool-names.ts';

/**
 * Says how to show the tool calls that earlier versions have stored without a `display`: the text, the icon and what
 * the result leads to. Today's tools say it themselves, so nothing is ever added here.
 */
const earlierTools: Readonly<Record<string, readonly [string, ToolIcon, ToolLink?]>> = {
  host_safe_delete: ['delete', 'trash'],
  kb_search: ['searchKnowledgeBase', 'book'],
  memory: ['remember', 'brain', 'memory'],
  'memory:remove': ['forget', 'brain', 'memory'],
  memory_get: ['readMemory', 'brain'],
  memory_search: ['searchMemory', 'brain'],
  nk__action: ['changeApp', 'settings'],
  'nk__action:open': ['showAppPage', 'settings'],
  nk__query: ['readApp', 'settings'],
  nuvikwork_artifact_show_link: ['show', 'link'],
  nuvikwork_file_present_files: ['show', 'file'],
  nuvikwork_history_read: ['readHistory', 'history'],
  nuvikwork_image_generate: ['makeImage', 'image'],
  nuvikwork_mcp_tool_get: ['findTools', 'plug'],
  nuvikwork_mcp_tool_list: ['findTools', 'plug'],
  nuvikwork_mcp_tool_search: ['findTools', 'plug'],
  nuvikwork_media_read: ['readMedia', 'scan'],
  nuvikwork_media_router: ['mediaModels', 'image'],
  nuvikwork_media_task: ['awaitMedia', 'image'],
  nuvikwork_memory_write: ['remember', 'brain', 'memory'],
  nuvikwork_music_generate: ['makeMusic', 'music'],
  nuvikwork_pages_apply_migration: ['pageDatabase', 'database'],
  nuvikwork_pages_policy: ['checkPublishing', 'globe'],
  nuvikwork_pages_provision_database: ['pageDatabase', 'database'],
  nuvikwork_pages_publish: ['publishPage', 'globe', 'page'],
  nuvikwork_show_widget: ['drawWidget', 'chart'],
  nuvikwork_skill_manage: ['manageSkill', 'sparkles'],
  nuvikwork_task_cancel: ['stopTask', 'task'],
  nuvikwork_task_get: ['checkTask', 'task'],
  nuvikwork_task_list: ['checkTask', 'task'],
  nuvikwork_task_respond: ['messageTask', 'task'],
  nuvikwork_task_send_message: ['messageTask', 'task', 'task'],
  nuvikwork_task_start: ['startTask', 'task', 'task'],
  nuvikwork_video_generate: ['makeVideo', 'film'],
  nuvikwork_web_search: ['searchWeb', 'search', 'sources'],
  nuvikwork_widget_guidelines: ['drawWidget', 'chart'],
  open_in_nuvikwork: ['openOnScreen', 'open'],
};

/** The arguments that name what a call is about. */
const subjects = [
  'query',
  'keyword',
  'prompt',
  'content',
  'old_text',
  'name',
  'title',
  'message',
  'url',
];

export function displayEarlierCall(
  toolName: string,
  input: Record<string, unknown>,
): ToolDisplay | undefined {
  const name = toolName.replace(builtinToolPrefix, '');
  if (name === toolName || !Object.hasOwn(earlierTools, name)) return undefined;
  const tool = earlierTools[`${name}:${String(input.action)}`] ?? earlierTools[name];
  const [action, icon, link] = tool!;
  const text = subjects.map((member) => input[member]).find((value) => typeof value === 'string');
  return {
    action,
    icon,
    subject: text ?? listFileNames(input.paths ?? input.files),
    // The agent writes daily notes for itself.
    link: input.target === 'daily' ? undefined : link,
  };
}
