import { waitAtMost } from '#shared/async/deadline.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { GuardedTurn } from './guarded-turn.ts';
import type { ToolAction } from './tool-action.ts';

/** Access that the agent has asked for ahead of a command. Whoever approves the command approves both. */
export interface RequestedAccess {
  places: { path: string; access: 'readonly' | 'readwrite' }[];
  /** Opens the places to this command, and to no other. */
  grant(): void;
}

/** "prompt" asks in every permission mode, while "default" leaves the decision to the mode. */
export type SandboxVerdict =
  | { decision: 'allow' }
  | { decision: 'default'; access?: RequestedAccess }
  | { decision: 'prompt'; warning: string; access?: RequestedAccess }
  | { decision: 'forbidden'; reason: string };

/** Applies the sandbox's policy and grants to the tools that run in the main process. */
export interface ToolSandbox {
  judgeAction(turn: GuardedTurn, action: ToolAction, workspace: string): Promise<SandboxVerdict>;
  /** Extends what the user has approved to sandboxed commands, as far as the card has said so. */
  noteApproval(turn: GuardedTurn, action: ToolAction, scope: 'once' | 'task'): void;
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

/** The sandbox starts after the first page, with the other core services. */
const longestStartMs = 10_000;

let registered: (PermissionSandbox & ToolSandbox) | undefined;
let markStarted = (): void => {};
const started = new Promise<void>((resolve) => (markStarted = resolve));

export function registerPermissionSandbox(sandbox: PermissionSandbox & ToolSandbox): Dispose {
  registered = sandbox;
  markStarted();
  return () => {
    if (registered === sandbox) registered = undefined;
  };
}

/** Returns false if the sandbox does not start. */
export async function waitForSandbox(): Promise<boolean> {
  await waitAtMost(longestStartMs, started);
  return registered !== undefined;
}

/** Forwards to the registered sandbox. Without one, the modes that need it are not offered. */
export const permissionSandbox: PermissionSandbox & ToolSandbox = {
  judgeAction: async (...call) => registered?.judgeAction(...call) ?? { decision: 'default' },
  noteApproval: (...call) => registered?.noteApproval(...call),
  isRestrictedAccessAvailable: () => registered?.isRestrictedAccessAvailable() ?? false,
  isAutoReviewSandboxEnabled: () => registered?.isAutoReviewSandboxEnabled() ?? false,
  clearLinuxExecutionGrants: () => registered?.clearLinuxExecutionGrants(),
};
