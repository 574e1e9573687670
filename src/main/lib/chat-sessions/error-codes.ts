export {};

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    chatSessions:
      | 'CHAT_IN_TRASH'
      | 'FORK_POINT_UNAVAILABLE'
      | 'MAIN_SESSION_NOT_STOPPED'
      | 'SDK_INPUT_TOO_LARGE'
      | 'SESSION_BUSY'
      | 'SUB_CHAT_NOT_FOUND'
      | 'TURN_REPLAY_CONFLICT';
  }
}
