import type { FileSelectionErrorCode } from './prompt/selected-text.ts';

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    chatSessions:
      | FileSelectionErrorCode
      | 'CHAT_IN_TRASH'
      | 'DEBUG_RUNS_BUSY'
      | 'ENGINE_UNAVAILABLE'
      | 'FORK_POINT_UNAVAILABLE'
      | 'MAIN_SESSION_NOT_STOPPED'
      | 'PROMPT_SUBMISSION_CANCELLED'
      | 'PROMPT_SUGGESTION_SCOPE_MISMATCH'
      | 'PROMPT_SUGGESTION_SERVICE_DISPOSED'
      | 'SDK_INPUT_TOO_LARGE'
      | 'SESSION_BUSY'
      | 'session_context_input_too_large'
      | 'session_context_recovery_unavailable'
      | 'SUB_CHAT_NOT_FOUND'
      | 'TURN_REPLAY_CONFLICT'
      | 'WORKBENCH_UNAVAILABLE';
  }
}
