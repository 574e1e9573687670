export {};

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    shell:
      | 'ADDRESS_REFUSED'
      | 'ANY_BROWSER_MODE'
      | 'BROWSER_GONE'
      | 'BROWSER_NOT_STARTED'
      | 'BROWSER_REFUSED'
      | 'CHANNEL_TAKEN'
      | 'ERR_ABORTED'
      | 'FRAME_GONE'
      | 'GUEST_CLOSED'
      | 'GUEST_LOAD_FAILED'
      | 'GUESTS_UNAVAILABLE'
      | 'NO_HANDLER'
      | 'PROGRAM_FAILED'
      | 'PROXY_REFUSED'
      | 'SCHEME_REFUSED'
      | 'SECRET_KEY_UNAVAILABLE'
      | 'SYNC_ANSWER_HAS_BYTES'
      | 'WINDOW_CLOSED'
      | 'NO_PAGE'
      | 'PAGE_GONE'
      | 'PAGE_TOOL_FAILED';
  }
}
