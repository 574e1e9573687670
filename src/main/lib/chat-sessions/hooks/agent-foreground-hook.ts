import type { HookFactory } from '#main/lib/permissions/hooks/plan/hook-factory.ts';
import type { HookCallback } from '#platform/agent-sdk/hooks.ts';
import { isRecord } from '#shared/json.ts';

/** Keeps sub-agents in the foreground of their turn. */
export function createAgentForegroundHookFactory(): HookFactory {
  const keepInForeground: HookCallback = async ({ tool_input: input }) => {
    if (
      !isRecord(input) ||
      !Object.hasOwn(input, 'run_in_background') ||
      input.run_in_background === false
    )
      return {};
    return { hookSpecificOutput: { updatedInput: { ...input, run_in_background: false } } };
  };
  return () => ({ PreToolUse: [{ matcher: 'Agent', hooks: [keepInForeground] }] });
}
