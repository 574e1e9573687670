export const CHAT_EVENTS = Object.freeze({
  TASK_START: 'chat_task_start',
  TASK_COMPLETE: 'chat_task_complete',
  /** Only the final failure counts; intermediate ones are `TASK_RETRY`. */
  TASK_FAILED: 'chat_task_failed',
  TASK_RETRY: 'chat_task_retry',
  /** Sent exactly once for every started task, with its performance, usage and tool metrics. */
  TASK_TERMINAL: 'chat_task_terminal',
  TASK_SUBMIT_FAILED: 'chat_task_submit_failed',
  /** Repeated API errors forced a new engine session. */
  SESSION_AUTO_RESET: 'chat_session_auto_reset',
  /** An API error was counted without reaching the threshold for a reset. */
  SESSION_ERROR_STREAK: 'chat_session_error_streak',
  USER_MESSAGE_EXPANSION_TOGGLED: 'chat_user_message_expansion_toggled',
  USER_MESSAGE_COPIED: 'chat_user_message_copied',
} as const);

/** Events about messages that are queued behind a running turn. */
export const CHAT_INPUT_EVENTS = Object.freeze({
  FOLLOW_UP_MODE_CHANGED: 'chat_follow_up_mode_changed',
  QUEUE_MESSAGE_EDITED: 'chat_queue_message_edited',
  QUEUE_RESUMED: 'chat_queue_resumed',
  QUEUE_START_FAILED: 'chat_queue_start_failed',
} as const);

/** Events about the attachments of a message to a cloud task. */
export const COMPOSER_SEND_EVENTS = Object.freeze({
  SKILL: 'inputbox_skill_send_clk',
  RESOURCE: 'inputbox_resource_send_clk',
} as const);

/** Marks the composer's send events that the main process tracks. */
export const MAIN_CLOUD_SKILL_SEND = 'main_cloud_skill_send';

export const RECRUITMENT_WORKBENCH_EVENTS = Object.freeze({
  TASK_SUBMIT: 'recruitment_workbench_task_submit',
  TASK_COMPLETE: 'recruitment_workbench_task_complete',
  TASK_FAILED: 'recruitment_workbench_task_failed',
} as const);

export const BUILTIN_WORKBENCH_EVENTS = Object.freeze({
  TASK_SUBMIT: 'builtin_workbench_task_submit',
} as const);
