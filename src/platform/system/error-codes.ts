export {};

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    platformSystem: 'PATH_OUTSIDE_ROOT' | 'PATH_HAS_MOVED';
  }
}
