/** What users do when they are asked to allow notifications. */
export const NOTIFICATION_PERMISSION_EVENTS = Object.freeze({
  OPEN_SETTINGS: 'notification_permission_open_settings',
  DISMISSED: 'notification_permission_dismissed',
} as const);
