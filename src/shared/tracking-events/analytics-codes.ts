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

/** The events that the analytics service knows, with the code under which it registered each. */
const codes: Readonly<Record<string, string>> = {
  [COMPOSER_SEND_EVENTS.SKILL]: 'nuvikwork_homepage.inputbox_skill_send_clk',
  [COMPOSER_SEND_EVENTS.RESOURCE]: 'nuvikwork_homepage.inputbox_resource_send_clk',

  [RESOURCE_USAGE_REPORT_EVENTS.KIT_OPERATION_RESULT]:
    'nuvikwork_resource_usage.kit_operation_result_clk',
  [RESOURCE_USAGE_EVENT]: 'nuvikwork_resource_usage.used_clk',
  [RESOURCE_USAGE_REPORT_EVENTS.CALL_RESULT]: 'nuvikwork_resource_usage.call_result_clk',
  [RESOURCE_USAGE_REPORT_EVENTS.MEMORY_STATE]: 'nuvikwork_resource_usage.memory_state_clk',
  [RESOURCE_USAGE_REPORT_EVENTS.MEMORY_TOGGLE]: 'nuvikwork_resource_usage.memory_toggle_clk',

  [MEDIA_GENERATION_EVENTS.SUBMISSION]: 'media_generation.submission_result',
  [MEDIA_GENERATION_EVENTS.TERMINAL]: 'media_generation.terminal',
  [MEDIA_GENERATION_EVENTS.WAIT]: 'media_generation.wait_result',
  [MEDIA_GENERATION_EVENTS.DELIVERY]: 'media_generation.delivery_result',

  [CONNECTOR_TOOL_EVENTS.SETUP_START]: 'nuvikwork_connectors.browser_computer_setup_start_clk',
  [CONNECTOR_TOOL_EVENTS.EXECUTION_START]:
    'nuvikwork_connectors.browser_computer_call_execution_start_clk',
  [CONNECTOR_TOOL_EVENTS.CALL_FINISH]: 'nuvikwork_connectors.browser_computer_call_finish_clk',
  [KPW_EVENTS.SILENT_AUTH_START]: 'nuvikwork_connectors.kpw_silent_auth_start',
  [KPW_EVENTS.SILENT_AUTH_FINISH]: 'nuvikwork_connectors.kpw_silent_auth_finish',
  [KPW_EVENTS.CALL_START]: 'nuvikwork_connectors.kpw_call_start',
  [KPW_EVENTS.CALL_EXECUTION_START]: 'nuvikwork_connectors.kpw_call_execution_start',
  [KPW_EVENTS.CALL_FINISH]: 'nuvikwork_connectors.kpw_call_finish',

  [SELECTIVE_MIGRATION_STATE_EVENT]: 'nuvikwork_selective_migration.state_clk',
  [NKAPP_USAGE_EVENT]: 'nuvikwork_apps.usage_active',

  [AUTH_EVENTS.LOGIN_START]: 'auth.login_start',
  [AUTH_EVENTS.LOGIN_COMPLETE]: 'auth.login_complete',
  [AUTH_EVENTS.LOGIN_FAILED]: 'auth.login_failed',
  [AUTH_EVENTS.LOGIN_CANCELLED]: 'auth.login_cancelled',
  [AUTH_EVENTS.LOGIN_DEGRADED]: 'auth.login_degraded',

  [CRON_EVENTS.SCHEDULE_SNAPSHOT]: 'cron.schedule_snapshot_web_clk',
  [CRON_EVENTS.HOST_STATE]: 'cron.host_state_web_clk',
  [CRON_EVENTS.OCCURRENCE_SUMMARY]: 'cron.occurrence_summary_web_clk',

  [BUSINESS_OPERATION_EVENTS.FEEDBACK_UPLOAD_START]: 'nuvikwork_feedback.feedback_upload_start',
  [BUSINESS_OPERATION_EVENTS.FEEDBACK_UPLOAD_RESULT]: 'nuvikwork_feedback.feedback_upload_result',
  [BUSINESS_OPERATION_EVENTS.SKILL_INSTALL_START]: 'nuvikwork_skills.skill_install_start',
  [BUSINESS_OPERATION_EVENTS.SKILL_INSTALL_RESULT]: 'nuvikwork_skills.skill_install_result',
  [BUSINESS_OPERATION_EVENTS.SKILL_CREATE_START]: 'nuvikwork_skills.skill_create_start',
  [BUSINESS_OPERATION_EVENTS.SKILL_CREATE_RESULT]: 'nuvikwork_skills.skill_create_result',

  [BUILTIN_WORKBENCH_EVENTS.TASK_SUBMIT]: 'nuvikwork_builtin_workbench.task_submit_clk',
  [RECRUITMENT_WORKBENCH_EVENTS.TASK_SUBMIT]: 'nuvikwork_recruit_workbench.task_submit_clk',
  [RECRUITMENT_WORKBENCH_EVENTS.TASK_COMPLETE]: 'nuvikwork_recruit_workbench.task_complete_clk',
  [RECRUITMENT_WORKBENCH_EVENTS.TASK_FAILED]: 'nuvikwork_recruit_workbench.task_failed_clk',

  [CHAT_EVENTS.TASK_START]: 'chat.task_start',
  [CHAT_EVENTS.TASK_COMPLETE]: 'chat.task_complete',
  [CHAT_EVENTS.TASK_FAILED]: 'chat.task_failed',
};

/** Undefined for an event that the analytics service does not know. */
export function analyticsCode(eventType: string): string | undefined {
  return Object.hasOwn(codes, eventType) ? `/nuvikwork.${codes[eventType]}` : undefined;
}
