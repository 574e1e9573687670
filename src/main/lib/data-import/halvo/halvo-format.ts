// Halvo documents none of its files. What the reader takes for granted about them is in this file alone, and the test data
// is written from it.

/** A record of the form, whose values nobody has checked yet. */
export type Unchecked<Form> = { readonly [Key in keyof Form]?: unknown };

/** Follows the session's id in the name of its transcript. */
export const TRANSCRIPT_SUFFIX = '.jsonl';

/** One line of a transcript. Other types of lines hold no text of the conversation. */
export interface HalvoTranscriptLine {
  type: 'message';
  /** In milliseconds or seconds. */
  timestamp?: number;
  cwd?: string | null;
  message: { role: 'user' | 'assistant'; content: { type: string; text: string }[] };
}

export const USER_CONTENT_TYPES: ReadonlySet<unknown> = new Set(['input_text', 'text']);
export const ASSISTANT_CONTENT_TYPES: ReadonlySet<unknown> = new Set(['output_text', 'text']);

/** Halvo adds context to what the user has written, and marks the user's own words with these tags. */
export const userPromptTags = { start: '<user_query>', end: '</user_query>' } as const;

/** The kinds of references in texts: "@[file:report.docx]", "@[report.docx]" and "@share-html:https://…". */
export const badgeTypes = ['file', 'folder', 'skill', 'agent', 'url'] as const;
export const sharedPageBadge = 'share-html:';

export const SESSION_IMPORT_COLUMNS = [
  'id',
  'cwd',
  'custom_title',
  'title',
  'created_at',
  'updated_at',
  'last_activity_at',
] as const;

export const AUTOMATION_IMPORT_COLUMNS = [
  'id',
  'name',
  'prompt',
  'status',
  'schedule_type',
  'rrule',
  'scheduled_at',
  'valid_from',
  'valid_until',
  /** A JSON list of folders. */
  'cwds',
  'created_at',
  'updated_at',
  'deleted_at',
] as const;

export const AUTOMATION_RUN_IMPORT_COLUMNS = [
  'thread_id',
  'automation_id',
  /** A JSON object, see `runMetadataKeys`. */
  'metadata',
  'status',
  'result_success',
  'run_at',
  'created_at',
] as const;

export const runMetadataKeys = { conversation: 'session_id', trigger: 'trigger' } as const;
export const manualRunTriggers: readonly unknown[] = ['manual', 'run_now'];

export const ACTIVE_AUTOMATION_STATUSES: ReadonlySet<string> = new Set(['active', 'enabled']);
export const SUCCESSFUL_RUN_STATUSES: ReadonlySet<string> = new Set([
  'completed',
  'success',
  'succeeded',
  'ok',
]);

/** The memory files at the top of the data root. Those in its folder "memory" are found by their suffix. */
export const TOP_LEVEL_MEMORY_FILE_NAMES = ['MEMORY.md', 'USER.md', 'SOUL.md'] as const;

/** Files of a skill that only Halvo uses. */
export const STRIPPED_FILE_NAMES: ReadonlySet<string> = new Set(['.DS_Store', '.halvo-skill.json']);

/** The folders that Halvo creates for tasks that have none, wherever they lie. */
export const containerName = /^halvo-task-[\w-]+$/;

/** Names the folder from which a newer version has taken the data over. */
export const migratedFromMarker = '.migrated-from';

/** Each session has a JSON file of this form in the folder "artifact-index". */
export interface HalvoArtifactIndex {
  artifacts: { name?: string; /** A path or a "file:" URI. */ uri: string }[];
}
