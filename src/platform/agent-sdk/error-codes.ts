export {};

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    agentSdk:
      | 'AGENT_RUNTIME_EXITED'
      | 'MODEL_REQUEST_FAILED'
      | 'SDK_CONFIG_DIRECTORY_MISSING'
      | 'SESSION_ID_INVALID'
      | 'SESSION_NOT_OPEN'
      | 'WORKING_DIRECTORY_MISSING'
      | 'TURN_STOPPED';
  }
}
