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

export const AUTH_TALLYO_CODE_BY_EVENT = mapEventsToCodes(AUTH_EVENTS, AUTH_TALLYO_EVENTS);

export const CRON_TALLYO_EVENTS = Object.freeze({
  SCHEDULE_SNAPSHOT: '/nuvikwork.cron.schedule_snapshot_web_clk',
  HOST_STATE: '/nuvikwork.cron.host_state_web_clk',
  OCCURRENCE_SUMMARY: '/nuvikwork.cron.occurrence_summary_web_clk',
});

export const CRON_TALLYO_CODE_BY_EVENT = mapEventsToCodes(CRON_EVENTS, CRON_TALLYO_EVENTS);

export const RESOURCE_USAGE_TALLYO_EVENTS = Object.freeze({
  KIT_OPERATION_RESULT: '/nuvikwork.nuvikwork_resource_usage.kit_operation_result_clk',
  USED: '/nuvikwork.nuvikwork_resource_usage.used_clk',
  CALL_RESULT: '/nuvikwork.nuvikwork_resource_usage.call_result_clk',
  MEMORY_STATE: '/nuvikwork.nuvikwork_resource_usage.memory_state_clk',
  MEMORY_TOGGLE: '/nuvikwork.nuvikwork_resource_usage.memory_toggle_clk',
});

const RESOURCE_USAGE_TALLYO_CODE_BY_EVENT = mapEventsToCodes(
  { ...RESOURCE_USAGE_REPORT_EVENTS, USED: RESOURCE_USAGE_EVENT },
  RESOURCE_USAGE_TALLYO_EVENTS,
);

export const MEDIA_GENERATION_TALLYO_EVENTS = Object.freeze({
  SUBMISSION: '/nuvikwork.media_generation.submission_result',
  TERMINAL: '/nuvikwork.media_generation.terminal',
  WAIT: '/nuvikwork.media_generation.wait_result',
  DELIVERY: '/nuvikwork.media_generation.delivery_result',
});

export const CONNECTOR_TOOL_TALLYO_EVENTS = Object.freeze({
  SETUP_START: '/nuvikwork.nuvikwork_connectors.browser_computer_setup_start_clk',
  EXECUTION_START: '/nuvikwork.nuvikwork_connectors.browser_computer_call_execution_start_clk',
  CALL_FINISH: '/nuvikwork.nuvikwork_connectors.browser_computer_call_finish_clk',
});

export const KPW_TALLYO_EVENTS = Object.freeze({
  SILENT_AUTH_START: '/nuvikwork.nuvikwork_connectors.kpw_silent_auth_start',
  SILENT_AUTH_FINISH: '/nuvikwork.nuvikwork_connectors.kpw_silent_auth_finish',
  CALL_START: '/nuvikwork.nuvikwork_connectors.kpw_call_start',
  CALL_EXECUTION_START: '/nuvikwork.nuvikwork_connectors.kpw_call_execution_start',
  CALL_FINISH: '/nuvikwork.nuvikwork_connectors.kpw_call_finish',
});

export const BUSINESS_OPERATION_TALLYO_EVENTS = Object.freeze({
  FEEDBACK_UPLOAD_START: '/nuvikwork.nuvikwork_feedback.feedback_upload_start',
  FEEDBACK_UPLOAD_RESULT: '/nuvikwork.nuvikwork_feedback.feedback_upload_result',
  SKILL_INSTALL_START: '/nuvikwork.nuvikwork_skills.skill_install_start',
  SKILL_INSTALL_RESULT: '/nuvikwork.nuvikwork_skills.skill_install_result',
  SKILL_CREATE_START: '/nuvikwork.nuvikwork_skills.skill_create_start',
  SKILL_CREATE_RESULT: '/nuvikwork.nuvikwork_skills.skill_create_result',
});

/** Maps each event type that the analytics service knows to its code. It has no prototype, so "toString" is no entry. */
export const MAIN_TALLYO_CODE_BY_EVENT: Readonly<Record<string, string>> = Object.freeze(
  Object.assign(Object.create(null) as Record<string, string>, {
    ...AUTH_TALLYO_CODE_BY_EVENT,
    ...CRON_TALLYO_CODE_BY_EVENT,
    ...RESOURCE_USAGE_TALLYO_CODE_BY_EVENT,
    [COMPOSER_SEND_EVENTS.SKILL]: '/nuvikwork.nuvikwork_homepage.inputbox_skill_send_clk',
    [COMPOSER_SEND_EVENTS.RESOURCE]: '/nuvikwork.nuvikwork_homepage.inputbox_resource_send_clk',
    ...mapEventsToCodes(MEDIA_GENERATION_EVENTS, MEDIA_GENERATION_TALLYO_EVENTS),
    ...mapEventsToCodes(CONNECTOR_TOOL_EVENTS, CONNECTOR_TOOL_TALLYO_EVENTS),
    ...mapEventsToCodes(KPW_EVENTS, KPW_TALLYO_EVENTS),
    [SELECTIVE_MIGRATION_STATE_EVENT]: '/nuvikwork.nuvikwork_selective_migration.state_clk',
    [NKAPP_USAGE_EVENT]: '/nuvikwork.nuvikwork_apps.usage_active',
    ...mapEventsToCodes(BUSINESS_OPERATION_EVENTS, BUSINESS_OPERATION_TALLYO_EVENTS),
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

/** Pairs each code with the event type of the same constant name. The result has no prototype. */
function mapEventsToCodes<Name extends string>(
  events: Readonly<Record<NoInfer<Name>, string>>,
  codes: Readonly<Record<Name, string>>,
): Readonly<Record<string, string>> {
  const map = Object.create(null) as Record<string, string>;
  for (const name of Object.keys(codes) as Name[]) map[events[name]] = codes[name];
  return Object.freeze(map);
}
