export {};

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    chatSessions:
      | 'CHAT_IN_TRASH'
      | 'ENGINE_UNAVAILABLE'
      | 'FORK_POINT_UNAVAILABLE'
      | 'MAIN_SESSION_NOT_STOPPED'
      | 'PROMPT_SUBMISSION_CANCELLED'
      | 'SDK_INPUT_TOO_LARGE'
      | 'SESSION_BUSY'
      | 'session_context_input_too_large'
      | 'session_context_recovery_unavailable'
      | 'SUB_CHAT_NOT_FOUND'
      | 'TURN_REPLAY_CONFLICT';
  }
}
