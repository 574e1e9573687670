import type { HookOutput } from '#platform/agent-sdk/hooks.ts';
import { createToolDenial, type ToolDenial } from '#shared/chat-session/tool-denial.ts';
import { projectDenialToDovriSdkResult } from '../interactions/tool-denial.ts';
import type { HookInvocation } from './hook-input.ts';

/** What a hook wants. Without an action the guarded step goes on. */
export interface HookDecision {
  action?: 'block';
  permissionDecision?: 'deny';
  permissionDecisionReason?: string;
  reason?: string;
  stopReason?: string;
  message?: string;
  /** Takes the place of the call's result. */
  denial?: ToolDenial;
}

type GuardedEvent = HookInvocation['event'] | 'permission.requested';

/** For a guard that has failed: it must not wave anything through. */
export function createFailClosedDecision(event: GuardedEvent, message: string): HookDecision {
  const block: HookDecision = { action: 'block', reason: message, stopReason: message };
  if (event === 'tool.before') {
    return { ...block, denial: createUnresolved(message, 'hook.tool-before-failed') };
  }
  if (event !== 'permission.requested') return block;
  const denial = createUnresolved(message, 'hook.permission-failed');
  return { ...block, permissionDecision: 'deny', message, denial };
}

export function createInvalidToolBeforeDecision(): HookDecision {
  const message = 'Tool-before hook returned an invalid decision; the tool was not executed.';
  return {
    action: 'block',
    permissionDecision: 'deny',
    permissionDecisionReason: message,
    reason: message,
    stopReason: message,
    denial: createUnresolved(message, 'hook.tool-before-invalid-decision'),
  };
}

/** As the agent SDK takes it. */
export function projectDecisionToHookOutput({ action, reason, denial }: HookDecision): HookOutput {
  const result = denial && projectDenialToDovriSdkResult(denial);
  const told = result?.behavior === 'deny' ? result.message : reason;
  return { ...(action && { decision: action }), reason: told };
}

function createUnresolved(message: string, reasonCode: string): ToolDenial {
  return createToolDenial('interaction-unresolved', message, { reasonCode });
}
