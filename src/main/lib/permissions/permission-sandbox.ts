import type { Dispose } from '#shared/async/disposable.ts';
import type { GuardedTurn } from './guarded-turn.ts';
import type { ToolAction } from './tool-action.ts';

/** "prompt" asks in every permission mode, while "default" leaves the decision to the mode. */
export type SandboxVerdict =
  | { decision: 'allow' | 'default' }
  | { decision: 'prompt'; warning: string }
  | { decision: 'forbidden'; reason: string };

/** Applies the sandbox's policy and grants to the tools that run in the main process. */
export interface ToolSandbox {
  judgeAction(turn: GuardedTurn, action: ToolAction, workspace: string): Promise<SandboxVerdict>;
  /** Extends an approval for the whole task to sandboxed commands. */
  noteTaskApproval(turn: GuardedTurn, action: ToolAction): void;
}

/** The sandbox operations that the permission modes depend on. */
export interface PermissionSandbox {
  /** Returns whether the sandbox is enabled and restricts file access to the task. */
  isRestrictedAccessAvailable(): boolean;
  /** Returns whether the sandbox is enabled and available for automatic review. */
  isAutoReviewSandboxEnabled(): boolean;
  /** Revokes the execution grants that were given during automatic review. */
  clearLinuxExecutionGrants(): void;
}

let registered: (PermissionSandbox & ToolSandbox) | undefined;

export function registerPermissionSandbox(sandbox: PermissionSandbox & ToolSandbox): Dispose {
  registered = sandbox;
  return () => {
    if (registered === sandbox) registered = undefined;
  };
}

/** Forwards to the registered sandbox. Without one, the modes that need it are not offered. */
export const permissionSandbox: PermissionSandbox & ToolSandbox = {
  judgeAction: async (...call) => registered?.judgeAction(...call) ?? { decision: 'default' },
  noteTaskApproval: (...call) => registered?.noteTaskApproval(...call),
  isRestrictedAccessAvailable: () => registered?.isRestrictedAccessAvailable() ?? false,
  isAutoReviewSandboxEnabled: () => registered?.isAutoReviewSandboxEnabled() ?? false,
  clearLinuxExecutionGrants: () => registered?.clearLinuxExecutionGrants(),
};
