export {};

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    desktopPresence: 'NOT_FOUND' | 'SCREEN_CAPTURE_FAILED';
  }
}
