// What the older edition's data has in common with ours is read with our own code. The rest stands here.

/** A database that lacks one of these comes from a version that is too old. */
export const requiredColumns = {
  chats: ['id', 'name', 'created_at', 'updated_at'],
  sub_chats: ['id', 'chat_id', 'created_at', 'updated_at'],
} as const;

const names = (list: string): string[] => list.split(/\s+/);

/** Columns that a version lacks read as missing. */
export const readColumns = {
  chats: names(`id name created_at updated_at chat_type ext archived_at deleted_at source_chat_id
    project_id local_project_id worktree_path identity_key session_namespace`),
  sub_chats: names('id chat_id created_at updated_at name mode session_id'),
  projects: names('id path'),
  local_projects: names('id name icon icon_color root_paths deleted_at identity_key'),
  scheduled_tasks: names(`id name description schedule payload enabled delete_after_run
    missed_run_policy project_id local_project_id source_chat_id source_sub_chat_id created_at
    updated_at deleted_at identity_key session_namespace`),
  task_run_logs: names(`id task_id chat_id sub_chat_id scheduled_at run_at missed_count duration_ms
    status error trigger`),
};

/** Earlier names of the tool with which an agent hands over files. */
const legacyPresentTools: readonly string[] = ['present_files', 'devizovev_file_present_files'];

export const PRESENT_ARTIFACT_TOOL_NAME = 'nuvikwork_file_present_files';
export const PRESENT_ARTIFACT_PART_TYPE = `tool-${PRESENT_ARTIFACT_TOOL_NAME}`;

export function isLegacyPresentArtifactTool(partType: string): boolean {
  const name = partType
    .replace(/^tool-/, '')
    .split('__')
    .at(-1);
  return partType.startsWith('tool-') && legacyPresentTools.includes(name!);
}
