export const NOTIFICATION_POLL_PATH = '/notifications/v1/poll';

export const FRAME_TYPES = { event: 'event', error: 'error' } as const;

/** The changes that the server announces to signed-in applications. */
export const NOTIFICATION_EVENTS = {
  configChanged: 'client_config.changed',
  environmentVariablesChanged: 'environment_variables.changed',
  marketSettingsChanged: 'market_settings.changed',
  forceLogout: 'trusted_device.force_logout',
  deviceRequestResult: 'trusted_device.request_result',
  deviceRequestReviewed: 'trusted_device.request_reviewed',
  seatChanged: 'biz.seat.changed',
  userDeleted: 'iam.directory.user.deleted',
  userDisabled: 'iam.directory.user.disabled',
} as const;
