import {
  type HookCallback,
  type HookCallbackMatcher,
  type HookEventName,
  matchesHook,
} from '#platform/agent-sdk/hooks.ts';
import type { QueryOptions } from '#platform/agent-sdk/options.ts';
import { isRecord } from '#shared/json.ts';
import { resolveHostMcpPermissionInvocation } from '#shared/mcp/permission-invocation.ts';
import type { ProfileHooks } from './hooks/profile-hooks.ts';
import type { RunningTurn } from '#main/lib/chat-sessions/turns/running-turn.ts';
import type { PermissionModeService } from './permission-mode-service.ts';
import type { ToolPermissions } from './tool-permissions.ts';

type Hooks = NonNullable<QueryOptions['hooks']>;

export interface GuardedAgent {
  cwd: string;
  getRunningTurn: () => RunningTurn | undefined;
  /** Where the next command would start of the agent that this call has started; null: of the main agent. */
  getShellDirectory: (parentToolUseId: string | null) => Promise<string>;
  /** Of the agent's tools themselves; they come before those of the organisation. */
  hooks?: Hooks;
}

interface Deps {
  permissions: Pick<ToolPermissions, 'decide'>;
  modes: Pick<PermissionModeService, 'getState'>;
  profileHooks: Pick<ProfileHooks, 'forAgent'>;
}

/** What keeps an agent to what it may do, as options for the agent SDK. */
export function createAgentGuards(
  { cwd, getRunningTurn, getShellDirectory, hooks = {} }: GuardedAgent,
  { permissions, modes, profileHooks }: Deps,
): Required<Pick<QueryOptions, 'canUseTool' | 'hooks' | 'permissionMode'>> {
  /** What the agent's helpers work on, by the call that started them. */
  const tasks = new Map<string | null, string>();
  const noteTask: HookCallback = async ({ tool_input: input }, id = '') => {
    if (isRecord(input)) tasks.set(id, String(input.description));
    return {};
  };
  return {
    permissionMode: () => modes.getState().mode,
    hooks: joinHooks(
      { PreToolUse: [{ matcher: 'Agent', hooks: [noteTask] }] },
      hooks,
      seeThroughLazyCalls(profileHooks.forAgent()),
    ),
    canUseTool: async (toolName, input, context) => {
      const turn = getRunningTurn();
      if (!turn) return { behavior: 'deny', message: 'The turn has ended.' };
      const { parentToolUseId } = context;
      const directory = toolName === 'Bash' ? await getShellDirectory(parentToolUseId) : cwd;
      const subAgentTask = tasks.get(parentToolUseId);
      const call = resolveHostMcpPermissionInvocation(toolName, input);
      const answer = await permissions.decide({
        turn,
        cwd,
        directory,
        toolName: call.toolName,
        input: call.toolInput,
        context,
        subAgentTask,
      });
      if (answer.behavior === 'deny' || !answer.updatedInput) return answer;
      return { ...answer, updatedInput: call.applyUpdatedInput(answer.updatedInput) };
    },
  };
}

/** What the organisation wants to know of a tool, it hears also when the agent has looked the tool up first. */
function seeThroughLazyCalls(hooks: Hooks): Hooks {
  const see = ({
    matcher,
    hooks: callbacks,
    ...entry
  }: HookCallbackMatcher): HookCallbackMatcher => ({
    ...entry,
    hooks: callbacks.map((callback): HookCallback => async (input, id, options) => {
      const { tool_name: name = '', tool_input: toolInput } = input;
      const call = resolveHostMcpPermissionInvocation(name, toolInput);
      if (!matchesHook(matcher, call.toolName)) return {};
      const seen = { ...input, tool_name: call.toolName, tool_input: call.toolInput };
      const output = await callback(seen, id, options);
      const { updatedInput } = output.hookSpecificOutput ?? {};
      if (!updatedInput) return output;
      const specific = { updatedInput: call.applyUpdatedInput(updatedInput) };
      return { ...output, hookSpecificOutput: { ...output.hookSpecificOutput, ...specific } };
    }),
  });
  return Object.fromEntries(
    Object.entries(hooks).map(([event, entries]) => [
      event,
      /ToolUse/.test(event) ? entries.map(see) : entries,
    ]),
  );
}

function joinHooks(...sets: Hooks[]): Hooks {
  const events = new Set(sets.flatMap((hooks) => Object.keys(hooks) as HookEventName[]));
  return Object.fromEntries(
    Array.from(events, (event) => [event, sets.flatMap((hooks) => hooks[event] ?? [])]),
  );
}
