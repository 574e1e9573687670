export {};

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    shortcuts: 'SHORTCUT_RECORDING_REFUSED';
  }
}
