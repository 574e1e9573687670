/** How embedded applications reach the computer and stay signed in. */
export const EMBEDDED_APP_EVENTS = Object.freeze({
  DOWNLOAD_SUCCESS: 'embedded_app_download_success',
  DOWNLOAD_FAILED: 'embedded_app_download_failed',
  SESSION_REFRESH: 'embedded_app_session_refresh',
} as const);
