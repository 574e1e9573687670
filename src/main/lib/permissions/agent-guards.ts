import type { HookCallback } from '#platform/agent-sdk/hooks.ts';
import type { QueryOptions } from '#platform/agent-sdk/options.ts';
import { isRecord } from '#shared/json.ts';
import type { GuardedTurn } from './guarded-turn.ts';
import type { HookFactoryOutput } from './hooks/plan/hook-factory.ts';
import { createDovriSdkHookPlan } from './hooks/plan/sdk-hook-plan.ts';
import type { ProfileHooks } from './hooks/profile-hooks.ts';
import { createSdkHooks } from './hooks/sdk-hooks.ts';
import { projectDenialToDovriSdkResult } from './interactions/tool-denial.ts';
import type { PermissionModeService } from './permission-mode-service.ts';
import type { ExportedVariables } from './replaced-programs.ts';
import type { ToolPermissions } from './tool-permissions.ts';

export interface GuardedAgent {
  cwd: string;
  getRunningTurn: () => GuardedTurn | undefined;
  /** Returns the shell's folder for the sub-agent that a call started, or for the main agent (null). */
  getShellDirectory: (parentToolUseId: string | null) => Promise<string>;
  /** Returns what the earlier commands in that shell have exported. */
  getShellVariables?: (parentToolUseId: string | null) => ExportedVariables;
  /** Returns whether the user has attached the file with this real path to the conversation. */
  isAttached?: (file: string) => boolean;
  /** The outputs of the hook factories, in order. The organisation's hooks run last and so see the final input. */
  hooks?: readonly HookFactoryOutput[];
}

interface Deps {
  permissions: Pick<ToolPermissions, 'decide' | 'noteSubAgentTask' | 'noteWritten'>;
  modes: Pick<PermissionModeService, 'getState'>;
  profileHooks: Pick<ProfileHooks, 'run'>;
}

/** Returns the agent SDK options that guard the SDK's own tools. The gateway guards its tools itself. */
export function createAgentGuards(
  {
    cwd,
    getRunningTurn,
    getShellDirectory,
    getShellVariables,
    isAttached,
    hooks = [],
  }: GuardedAgent,
  { permissions, modes, profileHooks }: Deps,
): Required<Pick<QueryOptions, 'canUseTool' | 'hooks' | 'permissionMode'>> {
  const noteSubAgentTask: HookCallback = async ({ tool_input: input }, toolUseId = '') => {
    const turn = getRunningTurn();
    if (turn && isRecord(input)) {
      permissions.noteSubAgentTask(turn, toolUseId, String(input.description));
    }
    return {};
  };
  const noteWritten: HookCallback = async ({ tool_response: response }, toolUseId = '') => {
    const turn = getRunningTurn();
    const hasFailed = isRecord(response) && (response.exitCode ?? 0) !== 0;
    if (turn && !hasFailed) await permissions.noteWritten(turn, toolUseId);
    return {};
  };
  let startedTurn: GuardedTurn | undefined;
  const followTurn: HookCallback = async () => {
    const turn = getRunningTurn();
    if (turn && turn !== startedTurn) plan.startTurn(turn.subChatId);
    startedTurn = turn;
    return {};
  };
  const closePlan: HookCallback = async () => {
    plan.close();
    return {};
  };
  const plan = createDovriSdkHookPlan([
    {
      PreToolUse: [{ hooks: [followTurn] }, { matcher: 'Agent', hooks: [noteSubAgentTask] }],
      PostToolUse: [{ matcher: 'Bash|Edit|Write', hooks: [noteWritten] }],
    },
    ...hooks,
    createSdkHooks(profileHooks),
    { SessionEnd: [{ hooks: [closePlan] }] },
  ]);
  return {
    permissionMode: () => modes.getState().mode,
    hooks: plan.hooks,
    canUseTool: async (toolName, input, { toolUseID: toolUseId, ...context }) => {
      const turn = getRunningTurn();
      if (!turn) return { behavior: 'deny', message: 'The turn has ended.' };
      const { parentToolUseId } = context;
      const shell =
        toolName === 'Bash' && context.requester === undefined
          ? {
              directory: await getShellDirectory(parentToolUseId),
              exported: getShellVariables?.(parentToolUseId),
            }
          : { directory: cwd };
      const call = { ...context, ...shell, turn, cwd, isAttached, toolName, input, toolUseId };
      const decision = await permissions.decide(call);
      if (decision.behavior === 'allow') return decision;
      return projectDenialToDovriSdkResult(decision.denial);
    },
  };
}
