import type { HookOutput } from '#platform/agent-sdk/hooks.ts';
import {
  createToolDenial,
  normalizeToolDenialMessage,
  type ToolDenial,
} from '#shared/chat-session/tool-denial.ts';
import type { HookInvocation } from './hook-input.ts';

/** The outcome of the hooks of one event. Without an `action`, the guarded step goes ahead. */
export interface HookDecision {
  action?: 'block';
  permissionDecision?: 'deny';
  permissionDecisionReason?: string;
  reason?: string;
  stopReason?: string;
  message?: string;
  /** Replaces the tool's result. */
  denial?: ToolDenial;
  /** Text for the model. */
  additionalContext?: string;
  /** Ends the turn. */
  terminate?: boolean;
  updatedInput?: Record<string, unknown>;
  /** Replaces the text of the tool's result. */
  updatedOutput?: string;
  /** Text for the user. */
  systemMessage?: string;
}

type GuardedEvent = HookInvocation['event'] | 'permission.requested';

const defaultBlockReason = 'Refused by a hook.';

/** Returns the decision for a guarding hook that has failed. */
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

/** Adds one handler's output to the decision of the handlers before it. */
export function mergeHookOutput(
  earlier: HookDecision,
  output: HookOutput,
  event: GuardedEvent,
): HookDecision {
  const { additionalContext, updatedInput, updatedMCPToolOutput } = output.hookSpecificOutput ?? {};
  return {
    additionalContext: joinContext(earlier.additionalContext, additionalContext),
    updatedInput: updatedInput ?? earlier.updatedInput,
    updatedOutput: toText(updatedMCPToolOutput) ?? earlier.updatedOutput,
    systemMessage: output.systemMessage ?? earlier.systemMessage,
    ...readRefusal(output, event),
  };
}

/** Joins texts for the model. Returns undefined if there are none. */
export function joinContext(...texts: (string | undefined)[]): string | undefined {
  return texts.filter(Boolean).join('\n\n') || undefined;
}

function readRefusal(output: HookOutput, event: GuardedEvent): HookDecision {
  const { permissionDecision, permissionDecisionReason } = output.hookSpecificOutput ?? {};
  const terminate = output.continue === false;
  const isBlocked = output.decision === 'block' || permissionDecision === 'deny';
  if (!isBlocked && !terminate) return {};
  const stopReason = output.stopReason ?? output.reason;
  const reason = normalizeToolDenialMessage(
    permissionDecisionReason ?? output.reason ?? stopReason,
    defaultBlockReason,
  );
  return {
    ...(isBlocked && { action: 'block' }),
    ...(event === 'tool.before' && {
      denial: createToolDenial('policy-blocked', reason, { interrupt: terminate }),
    }),
    terminate,
    reason,
    stopReason,
  };
}

function toText(value: unknown): string | undefined {
  return value === undefined || typeof value === 'string' ? value : JSON.stringify(value);
}

function createUnresolved(message: string, reasonCode: string): ToolDenial {
  return createToolDenial('interaction-unresolved', message, { reasonCode });
}
