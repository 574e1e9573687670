import type { AppBuildErrorCode } from './errors.ts';

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    appBuilds: AppBuildErrorCode;
  }
}
