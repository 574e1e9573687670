import type { AppPublicErrorCode } from '#shared/apps/public-errors.ts';

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    appScreens: AppPublicErrorCode | 'APP_AUTO_UPDATE_REFUSED' | 'NKAPP_UPDATE_ARCHIVE_INVALID';
  }
}
