import type { HookEventName, HookInput, HookOutput } from '#platform/agent-sdk/hooks.ts';
import { formatToolDenial } from '../../interactions/tool-denial.ts';
import type { HookDecision } from '../hook-decision.ts';
import type { HostInvocation } from './host-hook-plan.ts';

type HostEvent = HostInvocation['event'];

/** Pairs each SDK event with its host event, in the order in which they are registered. */
export const hookEvents: readonly (readonly [HookEventName, HostEvent])[] = [
  ['PreToolUse', 'tool.before'],
  ['PostToolUse', 'tool.after'],
  ['PostToolUseFailure', 'tool.failed'],
  ['SessionStart', 'session.started'],
  ['Stop', 'turn.stopping'],
  ['SessionEnd', 'session.ended'],
];

export function toHostInvocation(
  event: HostEvent,
  input: HookInput,
  toolUseId: string | undefined,
  signal: AbortSignal,
): HostInvocation {
  const { session_id: sessionId, cwd, model, permission_mode: permissionMode } = input;
  const session = { sessionId, cwd, model, permissionMode, signal };
  const call = {
    ...session,
    toolName: input.tool_name ?? '',
    toolUseId: toolUseId ?? input.tool_use_id ?? '',
    input: input.tool_input,
  };
  switch (event) {
    case 'tool.before':
      return { ...call, event };
    case 'tool.after':
      return { ...call, event, output: input.tool_response };
    case 'tool.failed':
      return { ...call, event, error: input.error ?? '', isInterrupt: input.is_interrupt === true };
    case 'session.started':
      return { ...session, event, source: input.source ?? 'startup' };
    case 'turn.stopping':
      return {
        ...session,
        event,
        stopHookActive: input.stop_hook_active === true,
        lastAssistantMessage: input.last_assistant_message,
      };
    case 'session.ended':
    case 'turn.preparing':
    case 'notification':
    case 'history.compacting':
    case 'history.compacted':
      return { ...session, event: 'session.ended', reason: input.reason ?? 'other' };
  }
}

/** Throws for a host event that the SDK does not have. */
export function toSdkHookInput(event: HostEvent, invocation: HostInvocation): HookInput {
  const [name] = hookEvents.find(([, hostEvent]) => hostEvent === event) ?? [];
  if (!name) throw new Error(`Unsupported SDK hook event: ${event}`);
  const { sessionId, cwd, model = '', permissionMode } = invocation;
  return {
    hook_event_name: name,
    session_id: sessionId,
    cwd,
    model,
    permission_mode: permissionMode,
    ...('toolName' in invocation && {
      tool_name: invocation.toolName,
      tool_input: invocation.input,
      tool_use_id: invocation.toolUseId,
    }),
    ...('output' in invocation && { tool_response: invocation.output }),
    ...('error' in invocation && { error: invocation.error, is_interrupt: invocation.isInterrupt }),
    ...('source' in invocation && { source: invocation.source as HookInput['source'] }),
    ...('reason' in invocation && { reason: invocation.reason }),
    ...(invocation.event === 'turn.stopping' && {
      stop_hook_active: invocation.stopHookActive,
      last_assistant_message: invocation.lastAssistantMessage,
    }),
  };
}

export function toSdkHookOutput(decision: HookDecision): HookOutput {
  const { action, terminate, denial, reason, stopReason, systemMessage } = decision;
  const { updatedInput, updatedOutput, additionalContext } = decision;
  return {
    decision: action,
    continue: !terminate,
    reason: denial ? formatToolDenial(denial) : reason,
    stopReason,
    systemMessage,
    hookSpecificOutput: {
      ...(denial && { permissionDecision: 'deny' }),
      updatedInput,
      additionalContext,
      updatedMCPToolOutput: updatedOutput,
    },
  };
}
