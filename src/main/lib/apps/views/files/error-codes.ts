import type { FileHandoffErrorCode } from './file-open-handoffs.ts';

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    appFileViews: FileHandoffErrorCode;
  }
}
