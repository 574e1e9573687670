export {};

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    permissions:
      | 'CLIENT_APPROVAL_UNREACHABLE'
      | 'HOOK_OUTPUT_INVALID'
      | 'PACKAGE_ENTRY_UNSUPPORTED'
      | 'PACKAGE_TOO_LARGE'
      | 'PERMISSION_MODE_DISABLED'
      | 'PERMISSION_MODE_UNAVAILABLE'
      | 'CLIENT_APPROVAL_REFUSED'
      | 'POLICY_LOAD_TIMEOUT'
      | 'PROMPT_REFUSED'
      | 'SHELL_COMMAND_UNREADABLE';
  }
}
