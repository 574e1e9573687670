export {};

/** The space service has codes of its own, which pass through `SpaceApiError` and `DriveApiError`. These are compared. */
declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    spaces: 'path_exists';
  }
}
