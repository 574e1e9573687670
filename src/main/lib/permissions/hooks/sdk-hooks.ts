import type { HookCallback } from '#platform/agent-sdk/hooks.ts';
import { builtinToolPrefix } from '#shared/mcp/tool-names.ts';
import type { HookFactoryOutput } from './plan/hook-factory.ts';
import { toHostInvocation, toSdkHookOutput } from './plan/sdk-conversion.ts';
import type { ProfileHookInvocation, ProfileHooks } from './profile-hooks.ts';

/** Each handler has its own time-out, so the SDK's limit for all of them together must not fire first. */
export const unlimitedHookSeconds = 24 * 60 * 60;

/** Adapts the profile's hooks to the agent SDK's `hooks` option. */
export function createSdkHooks(profileHooks: Pick<ProfileHooks, 'run'>): HookFactoryOutput {
  const on = (event: ProfileHookInvocation['event']) => {
    const callback: HookCallback = async (input, toolUseId, { signal }) => {
      // The gateway runs the hooks of its own tools.
      if (input.tool_name?.startsWith(builtinToolPrefix)) return {};
      const invocation = toHostInvocation(event, input, toolUseId, signal) as ProfileHookInvocation;
      return toSdkHookOutput(await profileHooks.run(invocation, { signal, model: input.model }));
    };
    return [{ hooks: [callback], timeout: unlimitedHookSeconds }];
  };
  return {
    SessionStart: on('session.started'),
    PreToolUse: on('tool.before'),
    PostToolUse: on('tool.after'),
    Stop: on('turn.stopping'),
  };
}
