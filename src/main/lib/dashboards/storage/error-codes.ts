import type { DashboardStorageCode } from './types.ts';

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    dashboards:
      | DashboardStorageCode
      | 'conflict'
      | 'disabled'
      | 'invalidArtifact'
      | 'notFound'
      | 'readFailed';
  }
}
