export {};

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    browserRelay:
      | 'BAD_REQUEST'
      | 'CAPABILITY_NOT_SUPPORTED'
      /** The page cannot be read before the user does something; the message says what. */
      | 'CAPTURE_UNAVAILABLE'
      /** The browser that was meant is not the one in use. */
      | 'CLIENT_NOT_ACTIVE'
      | 'BROWSER_RELAY_CLOSE_FAILED'
      | 'BROWSER_RELAY_CLOSE_TIMEOUT'
      | 'BROWSER_RELAY_DRAIN_TIMEOUT'
      | 'BROWSER_RELAY_RUNTIME_NOT_RELEASED'
      | 'BROWSER_RELAY_SHUTTING_DOWN'
      | 'BROWSER_RELAY_STOP_FAILED'
      | 'BROWSER_RELAY_NOT_ALLOWED'
      | 'BROWSER_EXTENSION_INVALID';
  }
}
