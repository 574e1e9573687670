export {};

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    feedbackTimeline:
      | 'ANSWER_FEEDBACK_FAILED'
      | 'ANSWER_FEEDBACK_UNAVAILABLE'
      | 'FEEDBACK_AUTH_NOT_READY'
      | 'FEEDBACK_SCOPE_CHANGED';
  }
}
