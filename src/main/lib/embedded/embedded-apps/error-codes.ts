declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    embeddedApps:
      | 'APP_STORAGE_FULL'
      | 'BUNDLE_INVALID'
      | 'BUNDLE_NATIVE_FAILED'
      | 'EMBEDDED_APP_UNKNOWN'
      | 'FETCH_REFUSED'
      | 'METHOD_NOT_FOUND'
      | 'RESOURCE_URL_INVALID';
  }
}

export {};
