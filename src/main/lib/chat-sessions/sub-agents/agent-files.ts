import { readdir, readFile } from 'node:fs/promises';
import path from 'node:path';
import {
  type NamedAgentDefinition,
  parseAgentMd,
} from '#main/lib/extensions/commands/agent-definitions.ts';
import type { AgentDefinition } from '#platform/agent-sdk/options.ts';
import { errorCode } from '#shared/errors.ts';

const extension = '.md';

/** Returns the agent of that name in the directory, or null if its file is missing or invalid. */
export async function loadAgent(
  name: string,
  directory: string,
): Promise<NamedAgentDefinition | null> {
  if (name === '' || /\.\.|[/\\]/.test(name)) return null;
  const text = await readFile(path.join(directory, name + extension), 'utf8').catch(() => '');
  const agent = parseAgentMd(text);
  return agent ? { ...agent, name: agent.name ?? name } : null;
}

/** Loads the agents under the requested names, and skips those that do not load. */
export async function buildAgentsOption(
  names: readonly string[],
  directory: string,
): Promise<Record<string, AgentDefinition>> {
  const entries: [string, AgentDefinition][] = [];
  for (const requested of new Set(names)) {
    const agent = await loadAgent(requested, directory);
    if (!agent) continue;
    const { name: _, ...definition } = agent;
    entries.push([requested, definition]);
  }
  return Object.fromEntries(entries);
}

/** Returns the names in a fixed order, so that the description of the Agent tool stays in the prompt cache. */
export async function listAgentNames(directory: string): Promise<string[]> {
  try {
    const files = (await readdir(directory)).filter((file) => file.endsWith(extension));
    return files.map((file) => path.basename(file, extension)).sort();
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return [];
    throw error;
  }
}
