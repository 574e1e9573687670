export type GatewayErrorCode =
  | 'NOT_STARTED'
  | 'NOT_CONNECTED'
  /** The call may have been carried out. */
  | 'CONNECTION_LOST'
  | 'TERMINATED'
  | 'AUTH'
  | 'BUSY'
  | 'INVALID'
  /** A limit of this computer has refused the call. */
  | 'REJECTED'
  /** The called service has answered with an error status. */
  | 'UPSTREAM';

export type SharedChannelErrorCode =
  /** Nobody is signed in to the gateway. */
  | 'SYNC_GATEWAY_LOGIN_REQUIRED'
  | 'SYNC_GATEWAY_IDENTITY_MISMATCH'
  | 'SYNC_GATEWAY_ENVIRONMENT_MISMATCH'
  /** The inbox could not be closed. Only a restart helps. */
  | 'SYNC_SHARED_CHANNEL_CLOSE_FAILED'
  | 'SYNC_SHARED_CHANNEL_CLOSING'
  | 'SYNC_SHARED_CHANNEL_OPENING'
  | 'SYNC_SHARED_CHANNEL_NOT_PREPARED'
  | 'SYNC_SHARED_CHANNEL_IDENTITY_MISMATCH';

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    deviceGateway:
      | GatewayErrorCode
      | SharedChannelErrorCode
      | 'CAPABILITY_UNAVAILABLE'
      | 'DEVICE_NAME_NOT_COMPLIANT'
      | 'NETWORK_UNAVAILABLE'
      | 'REMOTE_CONNECTION_STALE'
      | 'REMOTE_DEVICE_ID_INVALID';
  }
}
