export {};

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    appConnectors:
      /** Two features have registered a capability under the same key. */
      | 'CAPABILITY_DUPLICATE'
      /** The user has not entered an OAuth client yet. */
      | 'ACCOUNT_CONNECTOR_CLIENT_REQUIRED'
      | 'ACCOUNT_CONNECTOR_NOT_ALLOWED'
      | 'ACCOUNT_CONNECTOR_ORGANIZATION_MODE_REQUIRED'
      /** The account must be disconnected first. */
      | 'ACCOUNT_CONNECTOR_RECONNECT_REQUIRED'
      /** The connector's worker does not start; the message says why. */
      | 'ACCOUNT_CONNECTOR_START_FAILED'
      /** The sign-in failed at the service; the message says why. */
      | 'ACCOUNT_CONNECTOR_SIGN_IN_FAILED'
      | 'ACCOUNT_CONNECTOR_SIGN_IN_CANCELLED'
      /** The identity or the worker has changed while a call was running. */
      | 'IDENTITY_PROVIDER_INSTANCE_STALE'
      | 'M365_ADMISSION_RATE_LIMITED'
      | 'M365_ADMISSION_UNAVAILABLE'
      | 'MICROSOFT_EMAIL_UNAVAILABLE'
      | 'MICROSOFT_GRAPH_UNAVAILABLE'
      | 'ACCOUNT_CONNECTOR_SIGN_IN_REQUIRED'
      | 'AUTOMATION_NOT_PERMITTED'
      | 'AUTOMATION_SCRIPT_FAILED'
      | 'GOOGLE_TOKEN_REFUSED'
      | 'MICROSOFT_GRAPH_REFUSED';
  }
}
