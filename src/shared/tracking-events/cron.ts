/** Events of scheduled tasks. */
export const CRON_EVENTS = Object.freeze({
  // Sent by the agent's tools.
  TASK_CREATE: 'cron_task_create',
  TASK_UPDATE: 'cron_task_update',
  TASK_DELETE: 'cron_delete',
  RUN_NOW: 'cron_run_now',
  TOGGLE_ENABLED: 'cron_toggle_enabled',

  // Sent while a task runs.
  EXECUTION_START: 'cron_task_execution_start',
  EXECUTION_SUCCESS: 'cron_task_execution_success',
  EXECUTION_ERROR: 'cron_task_execution_error',
  ADMISSION_TRANSITION: 'cron_admission_transition',

  // Facts about each occurrence.
  SCHEDULE_SNAPSHOT: 'cron_schedule_snapshot',
  OCCURRENCE_EXPECTED: 'cron_occurrence_expected',
  OCCURRENCE_STATE: 'cron_occurrence_state',
  EXECUTION_STARTED: 'cron_execution_started',
  EXECUTION_RESULT: 'cron_execution_result',
  EXECUTION_STATE: 'cron_execution_state',
  OCCURRENCE_GAP: 'cron_occurrence_gap',
  HOST_STATE: 'cron_host_state',
  OCCURRENCE_SUMMARY: 'cron_occurrence_summary',

  // Sent by the settings tab.
  SETTINGS_TAB_VIEW: 'cron_settings_tab_view',
  SETTINGS_TOGGLE_ENABLED: 'cron_settings_toggle_enabled',
  SETTINGS_CREATE_CLICK: 'cron_settings_create_click',
  SETTINGS_EDIT_CLICK: 'cron_settings_edit_click',

  // Sent by the page of scheduled tasks.
  PAGE_VIEW: 'cron_page_view',
  CREATE_CLICK: 'cron_create_click',
  CREATE_WITH_DOVRI: 'cron_create_with_dovri',
  EDIT_CLICK: 'cron_edit_click',
  SCHEDULES_TASK_TOGGLE_CLK: 'schedules_task_toggle_clk',
  SCHEDULES_TASK_RUN_NOW_CLK: 'schedules_task_run_now_clk',
  SEARCH: 'cron_search',
  SORT_CHANGE: 'cron_sort_change',
  RUN_LOGS_OPEN: 'cron_run_logs_open',
  RUN_LOGS_TAB_VIEW: 'cron_run_logs_tab_view',
  RUN_LOGS_FILTER: 'cron_run_logs_filter',
  RUN_LOGS_GROUP_CHANGE: 'cron_run_logs_group_change',
  RUN_LOG_DETAIL_VIEW: 'cron_run_log_detail_view',
  PROMPT_TEMPLATES_SHOWN: 'cron_prompt_templates_shown',
  PROMPT_TEMPLATE_PREVIEW_OPEN: 'cron_prompt_template_preview_open',
  PROMPT_TEMPLATE_USE: 'cron_prompt_template_use',
  HIGH_PEAK_NOTICE_VIEW: 'cron_high_peak_notice_view',
  HIGH_PEAK_NOTICE_SUBSCRIBE_CLICK: 'cron_high_peak_notice_subscribe_click',

  // Sent by the sidebar.
  SIDEBAR_CLICK: 'cron_sidebar_click',
  OPEN_TASK_SETTINGS: 'cron_open_task_settings',
  GROUP_TOGGLE: 'cron_group_toggle',
  GROUP_ITEM_CLICK: 'cron_group_item_click',
  GROUP_ARCHIVE_ALL: 'cron_group_archive_all',
} as const);

const COMMON_KEYS = [
  'schema_v',
  'event_id',
  'occurred_at',
  'client_instance_id',
  'product',
  'market',
  'tier',
  'app_version',
  'environment',
  'org_id',
] as const;
const PLAN_KEYS = [
  'task_id',
  'schedule_version_id',
  'schedule',
  'schedule_timezone',
  'effective_at',
  'plan_state',
  'interval_anchor_at',
  'measurement_start_at',
] as const;
const HOST_KEYS = [
  'host_session_id',
  'host_state',
  'prevent_sleep_enabled',
  'prevent_sleep_active',
  'prevent_sleep_capability',
  'network_state',
] as const;
const SUMMARY_KEYS = [
  'task_id',
  'scheduled_occurrence_id',
  'scheduled_at',
  'trigger',
  'state',
  'state_seq',
  'is_final',
  'started_at',
  'ended_at',
  'reason_code',
  'attribution_status',
  'scheduling_path',
  'peak_shaving_triggered',
  'peak_shaving_result',
  'peak_shaving_failure_reason',
  'wait_duration_ms',
  'wait_summary_status',
] as const;

/** Lists the parameters that each fact event may carry. */
export const CRON_FACT_PARAM_KEYS_BY_EVENT = Object.freeze({
  [CRON_EVENTS.SCHEDULE_SNAPSHOT]: [...COMMON_KEYS, ...PLAN_KEYS],
  [CRON_EVENTS.HOST_STATE]: [...COMMON_KEYS, ...HOST_KEYS],
  [CRON_EVENTS.OCCURRENCE_SUMMARY]: [...COMMON_KEYS, ...SUMMARY_KEYS],
} as const);

export const CRON_FACT_EVENT_TYPES: ReadonlySet<string> = new Set(
  Object.keys(CRON_FACT_PARAM_KEYS_BY_EVENT),
);
