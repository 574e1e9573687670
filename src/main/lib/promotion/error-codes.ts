export {};

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    promotion:
      | 'PROMOTION_CASE_UNAVAILABLE'
      | 'PROMOTION_INACTIVE'
      | 'PROMOTION_POLICY_PAUSED'
      | 'PROMOTION_REQUEST_FAILED'
      | 'PROMOTION_UNAVAILABLE';
  }
}
