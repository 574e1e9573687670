export type DetectorErrorCode =
  | 'detector_missing'
  | 'rules_integrity'
  | 'detector_unavailable'
  | 'detector_backoff'
  | 'detector_not_ready';

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    security:
      | DetectorErrorCode
      | 'SECURITY_SETTING_MANAGED'
      | 'SENSITIVE_MAPPING_UNAVAILABLE'
      | 'SENSITIVE_STORAGE_UNAVAILABLE'
      | 'SENSITIVE_SUBMISSION_CANCELLED'
      | 'SENSITIVE_SUBMISSION_DENIED';
  }
}
