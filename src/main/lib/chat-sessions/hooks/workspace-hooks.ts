import { getVmMountPath } from '#main/lib/host-tools/vm/vm-paths.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { HookDecision } from '#main/lib/permissions/hooks/hook-decision.ts';
import type { HookFactory } from '#main/lib/permissions/hooks/plan/hook-factory.ts';
import type {
  HostHookRegistration,
  HostInvocation,
} from '#main/lib/permissions/hooks/plan/host-hook-plan.ts';
import type { HookCallback } from '#platform/agent-sdk/hooks.ts';
import { asReminder } from '#platform/agent-sdk/reminder.ts';
import { errorName } from '#shared/errors.ts';

const log = createCategoryLogger('Hooks');
const stillStarting = 'Workspace still starting';
const retryLimit = 5;
const stopReminder = 'The workspace does not start. Stop retrying and tell the user.';

/** Supplies the hooks of a session whose commands run in the virtual machine. */
export function createVmHookFactory(
  listSkillDirectories: (subChatId: string) => readonly string[],
): HookFactory {
  return ({ executionEnv, subChatId }) => {
    if (executionEnv !== 'vm') return {};
    const {
      matcher,
      handlers: [countRetry],
      resetForNewTurn,
    } = createWorkspaceBashRegistration();
    const stopRetries: HookCallback = async (input, toolUseId = '', { signal }) => {
      const { session_id: sessionId, cwd, tool_name: toolName = '' } = input;
      const call = { sessionId, subChatId, cwd, toolName, toolUseId, input: {}, signal };
      const output = input.tool_response ?? input.error;
      const decision = await countRetry?.({ ...call, event: 'tool.after', output });
      // The engine lets a hook replace only a connector's output, so the reminder is added as context.
      return decision?.updatedOutput
        ? { hookSpecificOutput: { additionalContext: stopReminder } }
        : {};
    };
    const locateSkills: HookCallback = async () => {
      const lines = listSkillDirectories(subChatId).map(
        (directory) =>
          `- ${directory} -> mounted read-only in sandbox as ${getVmMountPath(directory)}`,
      );
      if (lines.length === 0) return {};
      const additionalContext = ['In Bash, use the mounted path of each skill:', ...lines].join(
        '\n',
      );
      return { hookSpecificOutput: { additionalContext } };
    };
    const retryRule = { matcher, hooks: [stopRetries], resetForNewTurn };
    return {
      PostToolUse: [retryRule, { matcher: 'Skill', hooks: [locateSkills] }],
      PostToolUseFailure: [retryRule],
    };
  };
}

/** Stops an agent that keeps retrying commands while the virtual machine starts. */
export function createWorkspaceBashRegistration(): HostHookRegistration {
  return createRegistration('workspace-bash', { priority: 100, matcher: '^Bash$' });
}

/** Tells the agent which folders it can reach once the virtual machine has mounted another. */
export function createRequestDirectoryRegistration(
  chatId: string,
  buildDirectoryReminder: (chatId: string, cwd: string) => string,
): HostHookRegistration {
  const entry = { priority: 110, matcher: '^mcp__workspace_request_directory$' };
  return createRegistration('request-directory', entry, (output, cwd) => {
    try {
      return cwd
        ? { updatedOutput: `${output}\n\n${asReminder(buildDirectoryReminder(chatId, cwd))}` }
        : {};
    } catch (error) {
      log.warn('Failed to build directory reminder after workspace mount', {
        errorName: errorName(error),
      });
      return {};
    }
  });
}

function createRegistration(
  source: string,
  entry: Pick<HostHookRegistration, 'priority' | 'matcher'>,
  onReady?: (output: string, cwd: string) => HookDecision,
): HostHookRegistration {
  const retries = new Map<string, number>();
  const handle = async (invocation: HostInvocation): Promise<HookDecision> => {
    const { subChatId = '', cwd } = invocation;
    const given = 'output' in invocation ? invocation.output : '';
    const output = typeof given === 'string' ? given : JSON.stringify(given ?? '');
    if (!output.includes(stillStarting)) {
      retries.delete(subChatId);
      return onReady?.(output, cwd) ?? {};
    }
    if (subChatId === '') return {};
    const count = (retries.get(subChatId) ?? 0) + 1;
    retries.set(subChatId, count);
    log.info('Workspace still starting retry detected', { source, count });
    return count >= retryLimit ? { updatedOutput: `${output}\n\n${asReminder(stopReminder)}` } : {};
  };
  return {
    ...entry,
    id: `host-mcp:${source}`,
    event: 'tool.after',
    source: 'host-mcp',
    handlers: [handle],
    resetForNewTurn: ({ subChatId }) => void retries.delete(subChatId),
  };
}
