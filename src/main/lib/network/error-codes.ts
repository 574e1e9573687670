export {};

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    network: 'PROXY_URL_INVALID';
  }
}
