export {};

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    skillMarket:
      | 'DOWNLOAD_ADDRESS_REFUSED'
      | 'DOWNLOAD_CONNECTION_LOST'
      | 'PUBLIC_SKILL_API_ERROR'
      | 'PUBLIC_SKILL_RECORD_INVALID'
      | 'PUBLIC_SKILL_SUBMISSION_FAILED'
      | 'SHARE_SIZE_EXCEEDED'
      | 'SKILL_DIR_IN_USE'
      | 'SKILL_EDITED'
      | 'SKILL_IDENTITY_NOT_CALIBRATED'
      | 'SKILL_INSTALL_FAILED'
      | 'SKILL_INSTALL_SOURCE_CHANGED'
      | 'SKILL_MARKET_NOT_FOUND'
      | 'SKILL_MARKET_REFUSED'
      | 'SKILL_PACKAGE_INVALID'
      | 'SKILL_PREVIEW_MISMATCH'
      | 'SKILL_PREVIEW_REQUIRED'
      | 'SKILL_PREVIEW_TARGET_CHANGED'
      | 'SKILL_PREVIEW_WINDOW_REQUIRED'
      | 'SKILL_RUNTIME_NAME_CONFLICT'
      | 'SKILL_SHARE_EXPIRED'
      | 'SKILL_SHARE_UNVERIFIED'
      | 'SKILL_TARGET_EXISTS'
      | 'SKILL_UNVERIFIED_REPLACEMENT_FORBIDDEN'
      // Why a market has refused a submission.
      | 'api_error'
      | 'invalid_category'
      | 'publish_fields_missing';
  }
}
