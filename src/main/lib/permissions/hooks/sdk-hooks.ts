import type { HookCallback, HookInput, HookOutput } from '#platform/agent-sdk/hooks.ts';
import type { QueryOptions } from '#platform/agent-sdk/options.ts';
import { builtinToolPrefix } from '#shared/mcp/tool-names.ts';
import { formatToolDenial } from '../interactions/tool-denial.ts';
import type { HookDecision } from './hook-decision.ts';
import type { ProfileHookInvocation, ProfileHooks } from './profile-hooks.ts';

/** Each handler has its own time-out, so the SDK's limit for all of them together must not fire first. */
const timeoutSeconds = 24 * 60 * 60;

/** Adapts the profile's hooks to the agent SDK's `hooks` option. */
export function createSdkHooks(
  profileHooks: Pick<ProfileHooks, 'run'>,
): NonNullable<QueryOptions['hooks']> {
  const callback: HookCallback = async (input, _toolUseId, { signal }) => {
    // The gateway runs the hooks of its own tools.
    if (input.tool_name?.startsWith(builtinToolPrefix)) return {};
    const invocation = toInvocation(input);
    if (!invocation) return {};
    return toHookOutput(await profileHooks.run(invocation, { signal, model: input.model }));
  };
  const matchers = [{ hooks: [callback], timeout: timeoutSeconds }];
  return { SessionStart: matchers, PreToolUse: matchers, PostToolUse: matchers, Stop: matchers };
}

function toInvocation(input: HookInput): ProfileHookInvocation | undefined {
  const session = { sessionId: input.session_id, cwd: input.cwd };
  const { tool_name: toolName = '', tool_use_id: toolUseId = '' } = input;
  const call = { ...session, toolName, toolUseId, input: input.tool_input };
  switch (input.hook_event_name) {
    case 'PreToolUse':
      return { ...call, event: 'tool.before' };
    case 'PostToolUse':
      return { ...call, event: 'tool.after', output: input.tool_response };
    case 'SessionStart':
      return { ...session, event: 'session.started', source: input.source ?? 'startup' };
    case 'Stop':
      return {
        ...session,
        event: 'turn.stopping',
        stopHookActive: input.stop_hook_active ?? false,
        lastAssistantMessage: input.last_assistant_message,
      };
    case 'PostToolUseFailure':
    case 'SessionEnd':
      return undefined;
  }
}

function toHookOutput(decision: HookDecision): HookOutput {
  const { action, terminate, denial, reason, stopReason, systemMessage } = decision;
  const { updatedInput, updatedOutput, additionalContext } = decision;
  return {
    decision: action,
    continue: !terminate,
    reason: denial ? formatToolDenial(denial) : reason,
    stopReason,
    systemMessage,
    hookSpecificOutput: { updatedInput, additionalContext, updatedMCPToolOutput: updatedOutput },
  };
}
