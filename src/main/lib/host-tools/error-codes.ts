import type { SafeDeleteCode } from './safe-delete/delete-targets.ts';

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    hostTools: SafeDeleteCode | 'HOST_TOOL_ALREADY_REGISTERED' | 'HOST_RESTORE_UNSUPPORTED';
  }
}
