import { readdir, readFile } from 'node:fs/promises';
import path from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import {
  type NamedAgentDefinition,
  parseAgentMd,
} from '#main/lib/extensions/commands/agent-definitions.ts';
import { parseFrontmatter } from '#main/lib/extensions/skills/skill-document.ts';
import type { AgentDefinition } from '#platform/agent-sdk/options.ts';
import { CodedError, errorCode } from '#shared/errors.ts';

const extension = '.md';

/** Returns the text of an agent file. Throws `INVALID_REQUEST` for a name with a line break. */
export function generateAgentMd(definition: NamedAgentDefinition): string {
  const { name, description, prompt, tools, disallowedTools, model, background, maxTurns } =
    definition;
  if (/[\r\n]/.test(name)) {
    throw new CodedError('INVALID_REQUEST', { message: 'An agent name must be one line' });
  }
  const lines = [
    textLine('name', name),
    textLine('description', description),
    tools && `tools: ${JSON.stringify(tools)}`,
    disallowedTools?.length && textLine('disallowedTools', disallowedTools.join(', ')),
    model && model !== 'inherit' && textLine('model', model),
    background !== undefined && `background: ${background}`,
    maxTurns !== undefined && `maxTurns: ${maxTurns}`,
  ];
  return ['---', ...lines.filter(Boolean), '---', '', prompt].join('\n');
}

/** Quotes a value only if it would not read back as itself, for example because a line break would add a key. */
function textLine(key: string, value: string): string {
  const plain = `${key}: ${value}`;
  const { data } = parseFrontmatter(`---\n${plain}\n---\n`);
  return isDeepStrictEqual(data, { [key]: value }) ? plain : `${key}: ${JSON.stringify(value)}`;
}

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
