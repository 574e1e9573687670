export {};

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    plugins:
      | 'IDENTITY_PLUGIN_INVALID_STATE'
      | 'IDENTITY_PLUGIN_UNSAFE_STATE'
      | 'PLUGIN_ALREADY_INSTALLED'
      | 'PLUGIN_MANAGED_BY_ORGANIZATION'
      | 'PLUGIN_MARKET_IDENTITY_MISMATCH'
      | 'PLUGIN_SKILL_UNAVAILABLE'
      | 'SHARE_EXTENSION_TYPE_MISMATCH';
  }
}
