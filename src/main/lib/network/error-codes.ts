export {};

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    network: 'HTTPDNS_SDK_MISSING' | 'PROXY_URL_INVALID';
  }
}
