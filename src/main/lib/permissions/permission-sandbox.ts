import type { Dispose } from '#shared/async/disposable.ts';

/** The sandbox operations that the permission modes depend on. */
export interface PermissionSandbox {
  /** Returns whether the sandbox is enabled and restricts file access to the task. */
  isRestrictedAccessAvailable(): boolean;
  /** Returns whether the sandbox is enabled and available for automatic review. */
  isAutoReviewSandboxEnabled(): boolean;
  /** Revokes the execution grants that were given during automatic review. */
  clearLinuxExecutionGrants(): void;
}

let registered: PermissionSandbox | undefined;

export function registerPermissionSandbox(sandbox: PermissionSandbox): Dispose {
  registered = sandbox;
  return () => {
    if (registered === sandbox) registered = undefined;
  };
}

/** Forwards to the registered sandbox. Without one, the modes that need it are not offered. */
export const permissionSandbox: PermissionSandbox = {
  isRestrictedAccessAvailable: () => registered?.isRestrictedAccessAvailable() ?? false,
  isAutoReviewSandboxEnabled: () => registered?.isAutoReviewSandboxEnabled() ?? false,
  clearLinuxExecutionGrants: () => registered?.clearLinuxExecutionGrants(),
};
