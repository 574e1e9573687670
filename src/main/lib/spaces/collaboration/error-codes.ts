declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    collaboration:
      /** The caller is not one of the application's own windows. */
      | 'UNTRUSTED_WINDOW'
      | 'IDENTITY_NOT_CALIBRATED'
      | 'NOT_READY'
      | 'CONFIGURATION'
      | 'SPACE_AGENT_INTERACTION_SESSION_CHANGED'
      /** No answer has arrived, so the command may have been carried out. */
      | 'RESULT_UNKNOWN'
      | 'OUTGOING_MESSAGE_NOT_FOUND';
  }
}

export {};
