import type { SafeDeleteCode } from './safe-delete/delete-targets.ts';
import type { VzxLinuxErrorCode } from './sandbox/linux/linux-error.ts';

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    widgets: 'WIDGET_TEMPLATE_UNSAFE' | 'WIDGET_TEMPLATE_CHANGED';
    sandbox:
      | VzxLinuxErrorCode
      | 'EXECUTION_ENVIRONMENT_CHANGED'
      | 'HOST_PROGRAM_UNTRUSTED'
      | 'LOCAL_OVERRIDE_CONFLICT'
      | 'MCP_RUNTIME_BINDING_MISMATCH'
      | 'VZX_HOST_INITIALIZATION_BLOCKED'
      | 'VZX_NETWORK_HOST_LAUNCHER_UNAVAILABLE'
      | 'VZX_NETWORK_PROXY_INTEGRITY_FAILED'
      | 'VZX_NETWORK_PROXY_UNAVAILABLE';
    virtualMachine: 'CLI_CWD_OUTSIDE_VM_MOUNT' | 'VM_START_FAILED';
    hostTools: SafeDeleteCode | 'HOST_TOOL_ALREADY_REGISTERED' | 'HOST_RESTORE_UNSUPPORTED';
  }
}
