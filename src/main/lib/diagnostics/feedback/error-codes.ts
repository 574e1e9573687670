export {};

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    feedbackDelivery:
      | 'FEEDBACK_ARCHIVE_OVERWRITE'
      | 'FEEDBACK_ATTACHMENT_INVALID'
      | 'FEEDBACK_SERVICE_FAILED'
      | 'FEEDBACK_SUBMISSION_FAILED';
  }
}
