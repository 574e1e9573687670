export {};

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    sandboxNetwork: 'SANDBOX_LOCAL_ADDRESS' | 'ADDRESS_NOT_PUBLIC';
  }
}
