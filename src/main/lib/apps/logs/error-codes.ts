import type { AppLogErrorCode } from './app-log-store.ts';

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    appLogs: AppLogErrorCode;
  }
}
