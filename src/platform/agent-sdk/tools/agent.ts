import * as z from 'zod';
import type { AgentDefinition } from '../options.ts';
import { escapeReminderTags } from '../reminder.ts';
import { type Tool, type ToolCall, type ToolOutput, defineTool } from './tool.ts';

export interface AgentRequest {
  /** Undefined for a sub-agent that works like the main agent. */
  definition: AgentDefinition | undefined;
  prompt: string;
}

export type StartAgent = (request: AgentRequest, call: ToolCall) => Promise<ToolOutput>;

/** Models use this name for a general sub-agent even when it is not offered. */
const GENERAL = 'general-purpose';

/** Creates the Agent tool. With `isExclusive`, only the named sub-agents can be started. */
export function agentTool(
  agents: Record<string, AgentDefinition>,
  isExclusive: boolean,
  start: StartAgent,
): Tool {
  const names = Object.keys(agents);
  const allNames = isExclusive ? names : [GENERAL, ...names];
  // A plugin can have brought the sub-agent.
  const list = names.map((name) => escapeReminderTags(`- ${name}: ${agents[name]?.description}`));
  return defineTool({
    name: 'Agent',
    description: [
      'Gives a part of the work to another agent and returns its report. It knows only your prompt, so',
      'say everything it needs. Start several at once for parts that do not depend on each other.',
      ...(isExclusive ? ['Kinds of agents:'] : []),
      ...(!isExclusive && list.length > 0
        ? ['It works like you unless you name another kind:']
        : []),
      ...list,
    ].join('\n'),
    input: z.object({
      description: z.string().describe('The work in a few words'),
      prompt: z.string().min(1),
      subagent_type: z.string().optional().describe('The kind of agent'),
    }),
    // Sub-agents would take minutes in sequence. If two change the same file, the second change is refused.
    isParallel: true,
    run: ({ subagent_type: name = GENERAL, prompt }, call) => {
      const definition = agents[name];
      if (!definition && (isExclusive || name !== GENERAL)) {
        throw new Error(`There is no such agent. Name one of: ${allNames.join(', ')}`);
      }
      return start({ definition, prompt }, call);
    },
  });
}
