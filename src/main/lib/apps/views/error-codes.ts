/** Why an application or its view cannot be shown now. */
export type AppViewErrorCode =
  | 'NKAPP_IDENTITY_CHANGED'
  | 'NKAPP_RUNTIME_UNAVAILABLE'
  | 'NKAPP_APPLICATION_UNAVAILABLE'
  | 'NKAPP_VIEW_UNAVAILABLE'
  | 'NKAPP_CATALOG_NOT_READY'
  | 'NKAPP_STALE';

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    appViews: AppViewErrorCode;
  }
}
