declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    remoteControl:
      /** The remote-control service has refused messages, which can be sent again in another way or later. */
      | 'REMOTE_CONTROL_IMPORT_REFUSED'
      /** The credentials were stale and have been renewed. */
      | 'REMOTE_CONTROL_CREDENTIALS_RENEWED';
  }
}

export {};
