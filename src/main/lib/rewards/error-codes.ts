export {};

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    rewards:
      /** The account has changed, or cannot take part in activities. */
      | 'ACTIVITY_IDENTITY_UNAVAILABLE'
      /** The page of an activity has been replaced by another document. */
      | 'ACTIVITY_SESSION_CHANGED'
      | 'REWARD_UNAVAILABLE'
      | 'REWARD_REQUEST_FAILED';
  }
}
