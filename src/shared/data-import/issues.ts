/** Why something of a source was left out or came in changed. Each code has its text in `texts.ts`. */
export const importItemIssueCodes = [
  // Where the data lies
  'STALE_DATA_ROOT_SKIPPED',
  'UNVERIFIED_DATA_ROOT_SKIPPED',
  'FALLBACK_DATA_ROOT_SELECTED',
  'SOURCE_ATTRIBUTION_INFERRED',
  'DATABASE_DAMAGED',
  // Conversations
  'TRANSCRIPT_MISSING',
  'TRANSCRIPT_UNREADABLE',
  'TRANSCRIPT_LINES_SKIPPED',
  'CONVERSATION_TOO_LARGE',
  'CONVERSATION_EMPTY',
  'CONVERSATION_FAILED',
  // Folders and files
  'WORKSPACE_MISSING',
  'WORKSPACE_UNREADABLE',
  'WORKSPACE_TOO_LARGE',
  'WORKSPACE_LEFT_BEHIND',
  'WORKSPACE_FILE_SKIPPED',
  'ARTIFACT_MISSING',
  'ARTIFACT_OUTSIDE_WORKSPACE',
  // Schedules and dashboards
  'SCHEDULE_PROMPT_EMPTY',
  'SCHEDULE_NOT_CONVERTED',
  'SCHEDULE_VALIDITY_LOST',
  'SCHEDULE_INVALID',
  'SCHEDULE_DAMAGED',
  'SCHEDULE_DASHBOARD_MISSING',
  'DASHBOARD_FAILED',
  // Skills, plugins and connectors
  'RESOURCE_EXISTS',
  'RESOURCE_TOO_LARGE',
  'RESOURCE_FAILED',
  // Memory
  'MEMORY_FILE_FAILED',
] as const;

export interface ImportItemIssue {
  code: (typeof importItemIssueCodes)[number];
  /** The name of the task, schedule, folder or file, as the user knows it. */
  item: string;
  /** A file of `item`, for issues about files. */
  file?: string;
  /** How many lines or files this is about. */
  count?: number;
  /** The technical reason, such as the message of the system's error. */
  reason?: string;
  /** A time in milliseconds, such as the last write to a folder that was passed over. */
  at?: number;
}
