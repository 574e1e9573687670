export {};

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    scheduledTasks:
      | 'AUTOMATION_FILTER_LABELS_REQUIRED'
      | 'CRON_MODE_POLICY_REJECTED'
      | 'CRON_OWN_KEY_MODEL_REFUSED'
      | 'CRON_PAYLOAD_INVALID'
      | 'CRON_PROJECT_NOT_FOUND'
      | 'CRON_SCHEDULE_INVALID'
      | 'CRON_TASK_CHANGED'
      | 'CRON_TASK_NOT_FOUND'
      | 'CRON_TIMER_STALE'
      | 'DEVICE_NOT_FOUND'
      | 'INVALID_TRIGGER_ID'
      | 'REMOTE_ACCESS_DISABLED';
  }
}
