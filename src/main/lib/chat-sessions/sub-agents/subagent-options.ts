import { randomUUID } from 'node:crypto';
import type { AgentDefinition, QueryOptions } from '#platform/agent-sdk/options.ts';
import type { TurnPolicy } from '#shared/chat-session/turn-policy.ts';
import { builtinToolPrefix } from '#shared/mcp/tool-names.ts';

interface SubagentRequest {
  agents: Record<string, AgentDefinition>;
  /** True if the session may start no other sub-agents than these. */
  exclusive: boolean;
  executionEnv?: TurnPolicy['executionEnvironment'];
  /** The gateway tools that replace Bash outside the local environment. Without any, Bash itself runs there. */
  workspaceBashToolNames: readonly string[];
  systemPrompt: string;
}

/** Returns the query options that offer a session's sub-agents. */
export function buildMainSessionSubagentOptions(
  request: SubagentRequest,
): Pick<QueryOptions, 'agent' | 'agents' | 'disallowedTools'> {
  const { agents, exclusive, systemPrompt } = request;
  const names = Object.keys(agents);
  if (!exclusive) return names.length > 0 ? { agents } : {};
  if (names.length === 0) return { agents: {}, disallowedTools: ['Agent'] };
  const agent = `nkapp-main-${randomUUID()}`;
  const main = {
    description: 'Application session main Agent',
    prompt: systemPrompt,
    tools: ['*', `Agent(${names.join(',')})`],
  };
  const confined = Object.entries(agents).map(
    ([name, definition]) => [name, confine(definition, request)] as const,
  );
  return { agent, agents: { ...Object.fromEntries(confined), [agent]: main } };
}

function confine(
  definition: AgentDefinition,
  { executionEnv = 'local', workspaceBashToolNames }: SubagentRequest,
): AgentDefinition {
  const { tools, disallowedTools = [] } = definition;
  const shellTools =
    executionEnv === 'local' || workspaceBashToolNames.length === 0
      ? ['Bash']
      : workspaceBashToolNames.map(buildMainSessionMcpToolName);
  const available = tools?.flatMap((tool) => (tool === 'Bash' ? shellTools : tool));
  return {
    ...definition,
    ...(available && { tools: [...new Set(available)] }),
    disallowedTools: [...new Set([...disallowedTools, 'Agent', 'Skill'])],
  };
}

function buildMainSessionMcpToolName(toolName: string): string {
  return builtinToolPrefix + toolName;
}
