export {};

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    artifactSpace:
      | 'CREATIONS_REQUEST_FAILED'
      | 'IDENTITY_CHANGED'
      | 'INVALID_RESPONSE'
      | 'PAGE_MENTION_INVALID';
  }
}
