export {};

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    channelCredentials: 'CHANNEL_CREDENTIAL_EMPTY' | 'CHANNEL_CREDENTIAL_ENCRYPTION_UNAVAILABLE';
  }
}
