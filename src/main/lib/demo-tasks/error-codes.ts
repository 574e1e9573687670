export {};

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    demoTasks:
      | 'IMPORT_FAILED'
      | 'PACKAGE_DOWNLOAD_INACTIVE'
      | 'PACKAGE_INVALID'
      | 'PACKAGE_TOO_LARGE'
      | 'PACKAGE_URL_INVALID';
  }
}
