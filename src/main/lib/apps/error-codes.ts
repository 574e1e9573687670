import type { AppPackageErrorCode } from './packages/errors.ts';

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    apps: AppPackageErrorCode | 'APP_MARKET_FAILED';
  }
}
