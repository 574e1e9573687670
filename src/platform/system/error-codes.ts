export {};

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    platformSystem: 'PATH_OUTSIDE_ROOT';
  }
}
