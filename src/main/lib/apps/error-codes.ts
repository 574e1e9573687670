import type { OpenPlatformErrorCode } from '#shared/apps/open-platform.ts';
import type { AppPackageErrorCode } from './packages/errors.ts';

type AppLifecycleErrorCode = 'APP_PROJECTION_DEFERRED' | 'APP_RUNTIME_INCOMPATIBLE';

type AppHostErrorCode = 'NKAPP_FILE_VIEWER_UNAVAILABLE' | 'NKAPP_OPEN_INSTALLATION_CHANGED';

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    openPlatform: OpenPlatformErrorCode;
    apps: AppPackageErrorCode | AppLifecycleErrorCode | AppHostErrorCode | 'APP_MARKET_FAILED';
  }
}
