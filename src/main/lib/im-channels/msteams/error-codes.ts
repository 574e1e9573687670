export {};

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    teamsChannel:
      | 'TEAMS_BINDING_CONFLICT'
      | 'TEAMS_FILE_ADDRESS_REFUSED'
      | 'TEAMS_GATEWAY_ADDRESS_REFUSED'
      /** The message says what the gateway answered. */
      | 'TEAMS_GATEWAY_FAILED'
      /** The deployment has no gateway, and the user has named none. */
      | 'TEAMS_GATEWAY_UNAVAILABLE'
      | 'TEAMS_PASSWORD_MISSING'
      | 'TEAMS_SIGN_IN_REQUIRED';
  }
}
