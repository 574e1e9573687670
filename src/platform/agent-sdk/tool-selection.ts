import type { AgentDefinition } from './options.ts';
import type { Tool } from './tools/tool.ts';

type Selection = Pick<AgentDefinition, 'tools' | 'disallowedTools'>;

/** Returns the tools that an agent may use. Names can end in "*". */
export function selectTools(tools: Tool[], { tools: allowed, disallowedTools }: Selection): Tool[] {
  return tools.filter(
    ({ name }) =>
      (allowed?.some((pattern) => isNamed(pattern, name)) ?? true) &&
      !disallowedTools?.some((pattern) => isNamed(pattern, name)),
  );
}

/** Returns the sub-agents that an entry "Agent(one,two)" allows, or undefined if there is no such entry. */
export function startableAgents(tools: string[] | undefined): string[] | undefined {
  const entry = tools?.find((pattern) => /^Agent\(.*\)$/.test(pattern));
  return entry
    ?.slice('Agent('.length, -1)
    .split(',')
    .map((name) => name.trim());
}

function isNamed(pattern: string, name: string): boolean {
  const plain = pattern.replace(/^([^(]*)\(.*\)$/, '$1');
  return plain.endsWith('*') ? name.startsWith(plain.slice(0, -1)) : plain === name;
}
