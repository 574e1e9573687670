/** The channels between the main process and the page bridges of documents that are not the application's own. */
export const EMBEDDED_APP_IPC = {
  invoke: 'embedded-app:invoke',
  hostEvent: 'embedded-app:host-event',
} as const;

export const PREMIUM_LOGIN_POPUP_IPC = {
  openInBrowser: 'premium-login-popup:open-in-browser',
  retry: 'premium-login-popup:retry',
  trustAndRetry: 'premium-login-popup:trust-and-retry',
} as const;

export const NATIVE_BROWSER_IPC = {
  request: 'native-browser:request',
  cancel: 'native-browser:cancel',
} as const;

/** The global under which a web page finds the desktop application, and the version of what it finds. */
export const NATIVE_ENDPOINT_PROPERTY = '__nuvikworkNativeEndpoint';
export const NATIVE_ENDPOINT_VERSION = 1;

export const HOST_CONTRACT_ID = 'flicko-host';
export const HOST_CONTRACT_VERSION = '1.0';
/** The most that the host returns for one file: 500 MiB. */
export const HOST_FILE_READ_MAX_BYTES = 500 * 1024 * 1024;

export const FLICKO_HOST_IPC = {
  connect: 'flicko-host:connect',
  call: 'flicko-host:call',
  emit: 'flicko-host:emit',
  command: 'flicko-host:command',
} as const;
