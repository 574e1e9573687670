/** The steps of the collaboration runtime's start. */
export const collaborationPhases = [
  'not-started',
  'configured',
  'waiting-for-identity',
  'waiting-for-gateway',
  'active',
  'recovering',
  'disposed',
  'failed',
] as const;

/** Why the runtime is in its phase. */
export const collaborationReasons = [
  'CONFIGURATION',
  'DISABLED',
  'IDENTITY_CHANGED',
  'IDENTITY_NOT_CALIBRATED',
  'NOT_ELIGIBLE',
  'NOT_READY',
  'RESUMED',
  'SDK_REFUSED',
] as const;

export const connectionFailureReasons = [
  'AUTHENTICATION',
  'CONNECTION_CHANGED',
  'TIMEOUT',
  'UNREACHABLE',
] as const;

/** What identifies a connection, in the order in which diagnostics list what has changed. */
export const connectionFields = [
  'userId',
  'orgId',
  'gatewayNamespace',
  'discoveryUrl',
  'deviceId',
] as const;
