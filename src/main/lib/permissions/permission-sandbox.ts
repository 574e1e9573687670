/** What the permission modes need of a sandbox around the agent's tools. */
export interface PermissionSandbox {
  /** It is on, and set to let the agent only at the files of its task. */
  isRestrictedAccessAvailable(): boolean;
  /** It is on, and can hold an agent whose calls no person looks at. */
  isAutoReviewSandboxEnabled(): boolean;
  /** Takes back what it let run while a model reviewed the calls. */
  clearLinuxExecutionGrants(): void;
}

/** This computer has none, so the modes that need one are not offered. */
export const noSandbox: PermissionSandbox = {
  isRestrictedAccessAvailable: () => false,
  isAutoReviewSandboxEnabled: () => false,
  clearLinuxExecutionGrants() {},
};
