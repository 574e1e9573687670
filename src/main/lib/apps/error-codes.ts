import type { AppPackageErrorCode } from './packages/errors.ts';

type AppLifecycleErrorCode = 'APP_PROJECTION_DEFERRED' | 'APP_RUNTIME_INCOMPATIBLE';

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    apps: AppPackageErrorCode | AppLifecycleErrorCode | 'APP_MARKET_FAILED';
  }
}
