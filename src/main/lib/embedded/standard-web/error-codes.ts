declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    standardWeb:
      | 'STANDARD_WEB_GUEST_UNAVAILABLE'
      | 'STANDARD_WEB_TICKET_INVALID'
      | 'STANDARD_WEB_TARGET_CHANGED'
      | 'STANDARD_WEB_CLEANUP_INCOMPLETE'
      | 'STANDARD_WEB_LOGIN_FAILED'
      | 'STANDARD_WEB_TOOL_FAILED';
  }
}

export {};
