export const CLOUD_TASK_EVENTS = Object.freeze({
  SUBMIT_BLOCKED: 'cloud_task_submit_blocked',
  OPEN_RESULT: 'cloud_task_open_result',
} as const);
