export type ReadinessCode =
  | 'DISCOVERY_FAILED'
  | 'DISCOVERY_TIMEOUT'
  | 'RUNTIME_NOT_REGISTERED'
  | 'UPSTREAM_OWNER_CONFLICT';

/** Says why the code of a workbench package did not start. */
export type RuntimeFailureCode =
  | ReadinessCode
  | 'BUNDLE_NOT_FOUND'
  | 'EXPORT_MISSING'
  | 'ENSURE_RUNTIME_FAILED'
  | 'ENSURE_RUNTIME_TIMEOUT';

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    workbenchRuntime:
      | RuntimeFailureCode
      | 'IDENTITY_WORKBENCH_BUNDLE_UNAVAILABLE'
      | 'IDENTITY_WORKBENCH_MOUNT_UNAVAILABLE'
      | 'IDENTITY_WORKBENCH_NOT_READY'
      | 'IDENTITY_WORKBENCH_RESOURCE_DENIED'
      | 'IDENTITY_WORKBENCH_TOOL_UNAVAILABLE'
      | 'IDENTITY_WORKBENCH_WORKSPACE_DENIED';
  }
}
