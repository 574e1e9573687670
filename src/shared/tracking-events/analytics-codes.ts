import { AUTH_EVENTS } from './auth.ts';
import {
  BUILTIN_WORKBENCH_EVENTS,
  CHAT_EVENTS,
  COMPOSER_SEND_EVENTS,
  RECRUITMENT_WORKBENCH_EVENTS,
} from './chat.ts';
import { CONNECTOR_TOOL_EVENTS, KPW_EVENTS } from './connectors.ts';
import { CRON_EVENTS } from './cron.ts';
import {
  BUSINESS_OPERATION_EVENTS,
  MEDIA_GENERATION_EVENTS,
  NKAPP_USAGE_EVENT,
  RESOURCE_USAGE_EVENT,
  RESOURCE_USAGE_REPORT_EVENTS,
} from './resources.ts';
import { SELECTIVE_MIGRATION_STATE_EVENT } from './selective-migration.ts';

export const AUTH_TALLYO_EVENTS = Object.freeze({
  LOGIN_START: '/nuvikwork.auth.login_start',
  LOGIN_COMPLETE: '/nuvikwork.auth.login_complete',
  LOGIN_FAILED: '/nuvikwork.auth.login_failed',
  LOGIN_CANCELLED: '/nuvikwork.auth.login_cancelled',
  LOGIN_DEGRADED: '/nuvikwork.auth.login_degraded',
});

export const AUTH_TALLYO_CODE_BY_EVENT = Object.freeze({
  [AUTH_EVENTS.LOGIN_START]: AUTH_TALLYO_EVENTS.LOGIN_START,
  [AUTH_EVENTS.LOGIN_COMPLETE]: AUTH_TALLYO_EVENTS.LOGIN_COMPLETE,
  [AUTH_EVENTS.LOGIN_FAILED]: AUTH_TALLYO_EVENTS.LOGIN_FAILED,
  [AUTH_EVENTS.LOGIN_CANCELLED]: AUTH_TALLYO_EVENTS.LOGIN_CANCELLED,
  [AUTH_EVENTS.LOGIN_DEGRADED]: AUTH_TALLYO_EVENTS.LOGIN_DEGRADED,
});

export const CRON_TALLYO_EVENTS = Object.freeze({
  SCHEDULE_SNAPSHOT: '/nuvikwork.cron.schedule_snapshot_web_clk',
  HOST_STATE: '/nuvikwork.cron.host_state_web_clk',
  OCCURRENCE_SUMMARY: '/nuvikwork.cron.occurrence_summary_web_clk',
});

export const CRON_TALLYO_CODE_BY_EVENT = Object.freeze({
  [CRON_EVENTS.SCHEDULE_SNAPSHOT]: CRON_TALLYO_EVENTS.SCHEDULE_SNAPSHOT,
  [CRON_EVENTS.HOST_STATE]: CRON_TALLYO_EVENTS.HOST_STATE,
  [CRON_EVENTS.OCCURRENCE_SUMMARY]: CRON_TALLYO_EVENTS.OCCURRENCE_SUMMARY,
});

export const RESOURCE_USAGE_TALLYO_EVENTS = Object.freeze({
  KIT_OPERATION_RESULT: '/nuvikwork.nuvikwork_resource_usage.kit_operation_result_clk',
  USED: '/nuvikwork.nuvikwork_resource_usage.used_clk',
  CALL_RESULT: '/nuvikwork.nuvikwork_resource_usage.call_result_clk',
  MEMORY_STATE: '/nuvikwork.nuvikwork_resource_usage.memory_state_clk',
  MEMORY_TOGGLE: '/nuvikwork.nuvikwork_resource_usage.memory_toggle_clk',
});

const RESOURCE_USAGE_TALLYO_CODE_BY_EVENT = Object.freeze({
  [RESOURCE_USAGE_REPORT_EVENTS.KIT_OPERATION_RESULT]:
    RESOURCE_USAGE_TALLYO_EVENTS.KIT_OPERATION_RESULT,
  [RESOURCE_USAGE_EVENT]: RESOURCE_USAGE_TALLYO_EVENTS.USED,
  [RESOURCE_USAGE_REPORT_EVENTS.CALL_RESULT]: RESOURCE_USAGE_TALLYO_EVENTS.CALL_RESULT,
  [RESOURCE_USAGE_REPORT_EVENTS.MEMORY_STATE]: RESOURCE_USAGE_TALLYO_EVENTS.MEMORY_STATE,
  [RESOURCE_USAGE_REPORT_EVENTS.MEMORY_TOGGLE]: RESOURCE_USAGE_TALLYO_EVENTS.MEMORY_TOGGLE,
});

/** Maps each event type that the analytics service knows to its code. It has no prototype, so "toString" is no entry. */
export const MAIN_TALLYO_CODE_BY_EVENT: Readonly<Record<string, string>> = Object.freeze(
  Object.assign(Object.create(null) as Record<string, string>, {
    ...AUTH_TALLYO_CODE_BY_EVENT,
    ...CRON_TALLYO_CODE_BY_EVENT,
    ...RESOURCE_USAGE_TALLYO_CODE_BY_EVENT,
    [COMPOSER_SEND_EVENTS.SKILL]: '/nuvikwork.nuvikwork_homepage.inputbox_skill_send_clk',
    [COMPOSER_SEND_EVENTS.RESOURCE]: '/nuvikwork.nuvikwork_homepage.inputbox_resource_send_clk',
    [MEDIA_GENERATION_EVENTS.SUBMISSION]: '/nuvikwork.media_generation.submission_result',
    [MEDIA_GENERATION_EVENTS.TERMINAL]: '/nuvikwork.media_generation.terminal',
    [MEDIA_GENERATION_EVENTS.WAIT]: '/nuvikwork.media_generation.wait_result',
    [MEDIA_GENERATION_EVENTS.DELIVERY]: '/nuvikwork.media_generation.delivery_result',
    [CONNECTOR_TOOL_EVENTS.SETUP_START]:
      '/nuvikwork.nuvikwork_connectors.browser_computer_setup_start_clk',
    [CONNECTOR_TOOL_EVENTS.EXECUTION_START]:
      '/nuvikwork.nuvikwork_connectors.browser_computer_call_execution_start_clk',
    [CONNECTOR_TOOL_EVENTS.CALL_FINISH]:
      '/nuvikwork.nuvikwork_connectors.browser_computer_call_finish_clk',
    [KPW_EVENTS.SILENT_AUTH_START]: '/nuvikwork.nuvikwork_connectors.kpw_silent_auth_start',
    [KPW_EVENTS.SILENT_AUTH_FINISH]: '/nuvikwork.nuvikwork_connectors.kpw_silent_auth_finish',
    [KPW_EVENTS.CALL_START]: '/nuvikwork.nuvikwork_connectors.kpw_call_start',
    [KPW_EVENTS.CALL_EXECUTION_START]: '/nuvikwork.nuvikwork_connectors.kpw_call_execution_start',
    [KPW_EVENTS.CALL_FINISH]: '/nuvikwork.nuvikwork_connectors.kpw_call_finish',
    [SELECTIVE_MIGRATION_STATE_EVENT]: '/nuvikwork.nuvikwork_selective_migration.state_clk',
    [NKAPP_USAGE_EVENT]: '/nuvikwork.nuvikwork_apps.usage_active',
    [BUSINESS_OPERATION_EVENTS.FEEDBACK_UPLOAD_START]:
      '/nuvikwork.nuvikwork_feedback.feedback_upload_start',
    [BUSINESS_OPERATION_EVENTS.FEEDBACK_UPLOAD_RESULT]:
      '/nuvikwork.nuvikwork_feedback.feedback_upload_result',
    [BUSINESS_OPERATION_EVENTS.SKILL_INSTALL_START]:
      '/nuvikwork.nuvikwork_skills.skill_install_start',
    [BUSINESS_OPERATION_EVENTS.SKILL_INSTALL_RESULT]:
      '/nuvikwork.nuvikwork_skills.skill_install_result',
    [BUSINESS_OPERATION_EVENTS.SKILL_CREATE_START]:
      '/nuvikwork.nuvikwork_skills.skill_create_start',
    [BUSINESS_OPERATION_EVENTS.SKILL_CREATE_RESULT]:
      '/nuvikwork.nuvikwork_skills.skill_create_result',
    [BUILTIN_WORKBENCH_EVENTS.TASK_SUBMIT]:
      '/nuvikwork.nuvikwork_builtin_workbench.task_submit_clk',
    [RECRUITMENT_WORKBENCH_EVENTS.TASK_SUBMIT]:
      '/nuvikwork.nuvikwork_recruit_workbench.task_submit_clk',
    [RECRUITMENT_WORKBENCH_EVENTS.TASK_COMPLETE]:
      '/nuvikwork.nuvikwork_recruit_workbench.task_complete_clk',
    [RECRUITMENT_WORKBENCH_EVENTS.TASK_FAILED]:
      '/nuvikwork.nuvikwork_recruit_workbench.task_failed_clk',
    [CHAT_EVENTS.TASK_START]: '/nuvikwork.chat.task_start',
    [CHAT_EVENTS.TASK_COMPLETE]: '/nuvikwork.chat.task_complete',
    [CHAT_EVENTS.TASK_FAILED]: '/nuvikwork.chat.task_failed',
  }),
);

/** The same codes, keyed by their event types in upper case. */
export const MAIN_TALLYO_EVENTS: Readonly<Record<string, string>> = Object.freeze(
  Object.fromEntries(
    Object.entries(MAIN_TALLYO_CODE_BY_EVENT).map(([type, code]) => [type.toUpperCase(), code]),
  ),
);
