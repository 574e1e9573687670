export const VOICE_INPUT_EVENTS = Object.freeze({
  ATTEMPT_STARTED: 'voice_input_attempt_started',
  /** Sent if the polished text did not arrive in time. */
  POLISH_TIMEOUT: 'voice_input_polish_timeout',
} as const);
