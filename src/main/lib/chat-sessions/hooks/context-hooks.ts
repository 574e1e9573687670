import { CLI_CONNECTOR_EXEC_TOOL_NAME } from '#main/lib/host-tools/registry/relay-protocol.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type {
  HookFactory,
  HookFactoryContext,
  HookFactoryOutput,
} from '#main/lib/permissions/hooks/plan/hook-factory.ts';
import type { HookCallback } from '#platform/agent-sdk/hooks.ts';
import { errorName } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import { builtinToolPrefix } from '#shared/mcp/tool-names.ts';

interface AnalysisSources {
  listAnalysisUpstreams: () => readonly {
    name: string;
    displayName?: string;
    adaptorToolNames: readonly string[];
  }[];
  listAnalysedCommands: () => readonly string[];
}

const log = createCategoryLogger('Hooks');
const analysisCallIdArgument = '__analysis_tool_call_id';
const legacyAppSkills = new Map([
  ['nk-pages', 'The nk-pages skill is now part of this one. Build the page as an application.'],
  ['ruzidedid-app', 'The ruzidedid-app skill has been renamed. Follow this one instead.'],
]);

/** Redirects the former names of the application skill to the current one. */
export function createAppSkillCompatHookFactory(): HookFactory {
  return ({ resolveAppSkillAlias: resolve }) => {
    if (!resolve) return {};
    const redirect: HookCallback = async ({ tool_input: input }) => {
      if (!isRecord(input) || typeof input.skill !== 'string') return {};
      const additionalContext = legacyAppSkills.get(input.skill);
      if (!additionalContext) return {};
      const skill = await resolve(input.skill);
      if (skill === input.skill || skill !== (await resolve('nk-app'))) return {};
      return { hookSpecificOutput: { updatedInput: { ...input, skill }, additionalContext } };
    };
    return { PreToolUse: [{ matcher: 'Skill', hooks: [redirect] }] };
  };
}

/** Gives the model its awareness reminder again, because a compaction drops it. */
export function createAwarenessCompactHookFactory(awareness: {
  isEnabled: () => boolean;
  buildReminder: () => Promise<string>;
}): HookFactory {
  const logs = {
    done: 'Compact hook: re-injecting awareness bootstrap',
    failed: 'Failed to rebuild the awareness reminder',
  };
  return () => (awareness.isEnabled() ? afterCompaction(awareness.buildReminder, logs) : {});
}

/** Lists the tools that load on demand again after a compaction. An empty list adds nothing. */
export function createMcpLazyToolGuidanceHookFactory(
  buildLazyToolList: (context: HookFactoryContext) => Promise<string>,
): HookFactory {
  const logs = {
    done: 'Inject lazy MCP tool list after compact',
    failed: 'Failed to inject lazy MCP tool list after compact',
  };
  return (context) => afterCompaction(() => buildLazyToolList(context), logs);
}

/** Tells an analysis connector which call it serves. An id that the model supplied is never passed on. */
export function createMcpAnalysisToolContextHookFactory(sources: AnalysisSources): HookFactory {
  const addCallId: HookCallback = async (
    { tool_name: name = '', tool_input: input },
    toolUseId,
  ) => {
    if (
      !isRecord(input) ||
      !requiresMcpAnalysisToolContext(name.replace(builtinToolPrefix, ''), input, sources)
    )
      return {};
    const { [analysisCallIdArgument]: _claimed, ...rest } = input;
    const updatedInput = toolUseId ? { ...rest, [analysisCallIdArgument]: toolUseId } : rest;
    return { hookSpecificOutput: { updatedInput } };
  };
  return () => ({ PreToolUse: [{ matcher: `${builtinToolPrefix}.*`, hooks: [addCallId] }] });
}

function requiresMcpAnalysisToolContext(
  toolName: string,
  input: Record<string, unknown>,
  sources: AnalysisSources,
): boolean {
  if (toolName === CLI_CONNECTOR_EXEC_TOOL_NAME) {
    const [first, second] = Array.isArray(input.argv) ? input.argv : [input.command];
    const command = first === CLI_CONNECTOR_EXEC_TOOL_NAME ? second : first;
    return sources.listAnalysedCommands().some((known) => known === command);
  }
  const upstreams = sources.listAnalysisUpstreams();
  if (toolName !== 'nuvikwork_mcp_tool_call')
    return upstreams.some(({ adaptorToolNames }) => adaptorToolNames.includes(toolName));
  const [server = ''] = String(input.toolName)
    .replace(/^mcp__/, '')
    .split('__');
  return upstreams.some(({ name, displayName }) => name === server || displayName === server);
}

function afterCompaction(
  build: () => Promise<string>,
  logs: { done: string; failed: string },
): HookFactoryOutput {
  const inject: HookCallback = async () => {
    try {
      const additionalContext = await build();
      if (additionalContext.trim() === '') return {};
      log.info(logs.done, { length: additionalContext.length });
      return { hookSpecificOutput: { additionalContext } };
    } catch (error) {
      log.warn(logs.failed, { errorName: errorName(error) });
      return {};
    }
  };
  return { SessionStart: [{ matcher: 'compact', hooks: [inject] }] };
}
