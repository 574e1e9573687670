import { estimateText } from './context-meter.ts';
import type { AgentDefinition, ModelSettings, SkillDefinition } from './options.ts';
import type { Tool } from './tools/tool.ts';

export interface ContextUsage {
  /** The used share of the window, from 0 to 1. */
  percentage: number;
  totalTokens: number;
  maxTokens: number;
  model: string;
  categories: { name: string; tokens: number }[];
  gridRows: { isFilled: boolean; categoryName: string }[][];
  memoryFiles: { path: string; tokens: number }[];
  mcpTools: { name: string; serverName: string; tokens: number }[];
  agents: { agentType: string; tokens: number }[];
  skills: { totalSkills: number; skillFrontmatter: { name: string; tokens: number }[] };
}

/** Breaks down the main agent's context. The total is the server's count; the categories are estimates. */
export function describeContext(context: {
  total: number;
  model: ModelSettings;
  system: string;
  tools: Tool[];
  agents: Record<string, AgentDefinition>;
  skills: SkillDefinition[];
}): ContextUsage {
  const { total, model, skills } = context;
  const tools = context.tools.map((tool) => ({
    name: tool.name,
    serverName: /^mcp__(.+?)__/.exec(tool.name)?.[1],
    tokens: estimateText(tool.description + JSON.stringify(tool.inputSchema)),
  }));
  const mcpTools = tools.flatMap(({ serverName, ...tool }) =>
    serverName ? [{ ...tool, serverName }] : [],
  );
  const sum = (items: { tokens: number }[]): number =>
    items.reduce((tokens, item) => tokens + item.tokens, 0);
  const system = estimateText(context.system);
  const categories = [
    { name: 'System prompt', tokens: system },
    { name: 'Tools', tokens: sum(tools) - sum(mcpTools) },
    { name: 'MCP tools', tokens: sum(mcpTools) },
    { name: 'Messages', tokens: Math.max(0, total - system - sum(tools)) },
  ];
  return {
    percentage: Math.min(1, total / model.contextWindow),
    totalTokens: total,
    maxTokens: model.contextWindow,
    model: model.id,
    categories: categories.filter(({ tokens }) => tokens > 0),
    gridRows: [],
    memoryFiles: [],
    mcpTools,
    agents: Object.entries(context.agents).map(([agentType, { description }]) => ({
      agentType,
      tokens: estimateText(description),
    })),
    skills: {
      totalSkills: skills.length,
      skillFrontmatter: skills.map(({ name, description }) => ({
        name,
        tokens: estimateText(name + description),
      })),
    },
  };
}
