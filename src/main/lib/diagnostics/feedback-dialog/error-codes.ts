export {};

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    feedbackDialog: 'FEEDBACK_PACKAGE_FILE_MISSING' | 'FEEDBACK_QUESTIONNAIRE_FAILED';
  }
}
