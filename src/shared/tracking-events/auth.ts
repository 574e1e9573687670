export const AUTH_EVENTS = Object.freeze({
  LOGIN_START: 'auth_login_start',
  LOGIN_COMPLETE: 'auth_login_complete',
  LOGIN_FAILED: 'auth_login_failed',
  LOGIN_CANCELLED: 'auth_login_cancelled',
  LOGIN_DEGRADED: 'auth_login_degraded',
  IDENTITY_SWITCH: 'auth_identity_switch',
  IDENTITY_SWITCH_FAILED: 'auth_identity_switch_failed',
  SEAT_REQUEST: 'auth_seat_request',
  SEAT_REQUEST_FAILED: 'auth_seat_request_failed',
  /** A customer's own login page did not handle a blocking seat state in time; ours took over. */
  LOGIN_GUARD_HANDOFF_TIMEOUT: 'auth_login_guard_handoff_timeout',
  DEEPLINK_AUTO_LOGIN: 'auth_deeplink_auto_login',
  /** The same account became active on another device. */
  FORCE_LOGOUT: 'auth_force_logout',
  /** The device was not admitted; despite the name the user stays signed in. */
  TRUSTED_DEVICE_DENIED_LOGOUT: 'auth_trusted_device_denied_logout',
  TRUSTED_DEVICE_REQUEST: 'auth_trusted_device_request',
  TRUSTED_DEVICE_REQUEST_FAILED: 'auth_trusted_device_request_failed',
  ACCOUNT_DISABLED_LOGOUT: 'auth_account_disabled_logout',
  ACCOUNT_DELETED_LOGOUT: 'auth_account_deleted_logout',
  ERROR: 'auth_error',
} as const);
