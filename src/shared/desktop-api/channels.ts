export const SELECTIVE_LEGACY_READY_CHANNEL = 'selective-migration:legacy-ready';
export const SELECTIVE_MIGRATION_REQUEST = 'selective-migration:request';
export const SELECTIVE_MIGRATION_CHANGED_CHANNEL = 'selective-migration:changed';
export const LOCAL_IDENTITY_STATUS_CHANNEL = 'local-identity:status';
export const NOTIFICATION_PERMISSION_GUIDANCE_CHANNEL = 'notification-permission:guidance';

export const NOTIFICATION_PERMISSION_IPC = {
  status: 'notification-permission:status',
  openSettings: 'notification-permission:open-settings',
  dismiss: 'notification-permission:dismiss',
} as const;

export const DESKTOP_PERFORMANCE_IPC = {
  context: 'desktop-performance:context',
  requestContext: 'desktop-performance:request-context',
  report: 'desktop-performance:report',
} as const;

export const HARMONY_SHARE_IPC = {
  INITIALIZE: 'harmony-share:initialize',
  TAKE_PENDING: 'harmony-share:take-pending',
  PREPARE_OUTGOING: 'harmony-share:prepare-outgoing',
  CLEAR_OUTGOING: 'harmony-share:clear-outgoing',
  ACKNOWLEDGE_RECEIVED: 'harmony-share:acknowledge-received',
  EVENT: 'harmony-share:event',
} as const;

export const APP_UPDATE_IPC = {
  CHECK: 'app-update:check',
  MENU_STYLE_CHECK: 'app-update:menu-style-check',
  DOWNLOAD: 'app-update:download',
  INSTALL: 'app-update:install',
  DEFER: 'app-update:defer',
  REVEAL_INSTALLER: 'app-update:reveal-installer',
  GET_POLICY_STATE: 'app-update:get-policy-state',
  GET_SERVICE_STATE: 'app-update:get-service-state',
  DEBUG_FETCH_RELEASE_NOTES: 'app-update:debug-fetch-release-notes',
  DEBUG_SIMULATE_UPDATE: 'app-update:debug-simulate-update',
  DEBUG_SIMULATE_INSTALL_RESTART: 'app-update:debug-simulate-install-restart',
  STATE_CHANGED: 'app-update:state-changed',
} as const;

export const NATIVE_VOICE_CAPTURE_IPC = {
  available: 'native-voice-capture:available',
  openAndStart: 'native-voice-capture:open-and-start',
  open: 'native-voice-capture:open',
  readClock: 'native-voice-capture:read-clock',
  start: 'native-voice-capture:start',
  finish: 'native-voice-capture:finish',
  cancel: 'native-voice-capture:cancel',
  ack: 'native-voice-capture:ack',
  event: 'native-voice-capture:event',
} as const;

export const MATERIAL_OBSERVATION_IPC = {
  register: 'material-observation:register',
  unregister: 'material-observation:unregister',
  prepare: 'material-observation:prepare',
  lookup: 'material-observation:lookup',
  complete: 'material-observation:complete',
  cancel: 'material-observation:cancel',
  response: 'material-observation:response',
  message: 'material-observation:message',
} as const;

export const WINDOW_CLOSE_REASON_IPC = { changed: 'window-close-reason:changed' } as const;

export const APPLICATION_LANGUAGE_CHANGED_CHANNEL = 'application-language:changed';
