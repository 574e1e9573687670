/** A skill, a connector or another resource was used in a turn. */
export const RESOURCE_USAGE_EVENT = 'module_resource_used';

export const RESOURCE_USAGE_REPORT_EVENTS = Object.freeze({
  KIT_OPERATION_RESULT: 'module_kit_operation_result_web',
  CALL_RESULT: 'module_resource_call_result_web',
  MEMORY_STATE: 'module_memory_state_web',
  MEMORY_TOGGLE: 'module_memory_toggle_web',
} as const);

export const MEDIA_GENERATION_EVENTS = Object.freeze({
  SUBMISSION: 'media_generation_submission_result',
  TERMINAL: 'media_generation_terminal',
  WAIT: 'media_generation_wait_result',
  DELIVERY: 'media_generation_delivery_result',
} as const);

/** An embedded application was in use. */
export const NKAPP_USAGE_EVENT = 'nkapp_usage_active';

export const BUSINESS_OPERATION_EVENTS = Object.freeze({
  FEEDBACK_UPLOAD_START: 'feedback_upload_start',
  FEEDBACK_UPLOAD_RESULT: 'feedback_upload_result',
  SKILL_INSTALL_START: 'skill_install_start',
  SKILL_INSTALL_RESULT: 'skill_install_result',
  SKILL_CREATE_START: 'skill_create_start',
  SKILL_CREATE_RESULT: 'skill_create_result',
} as const);
