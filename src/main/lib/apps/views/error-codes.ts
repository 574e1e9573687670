/** Why an application or its view cannot be shown now. */
export type AppViewErrorCode =
  | 'NKAPP_IDENTITY_CHANGED'
  | 'NKAPP_RUNTIME_UNAVAILABLE'
  | 'NKAPP_APPLICATION_UNAVAILABLE'
  | 'NKAPP_VIEW_UNAVAILABLE';

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    appViews: AppViewErrorCode;
  }
}
