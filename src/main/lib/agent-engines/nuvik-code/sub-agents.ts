import path from 'node:path';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import type { AgentDefinition } from '#platform/agent-sdk/options.ts';
import { errorName } from '#shared/errors.ts';
import { makePrivateDirectory } from '../harness-storage/harness-storage.ts';
import { subAgentFile } from './contract.ts';

type NameMap = ReadonlyMap<string, string>;

const NUVIK_SAFE_AGENT_NAME = /^[\p{L}\p{N}][\p{L}\p{N}_-]*$/u;
/** Holds the program's own names, and those that Windows does not allow for a file. */
const NUVIK_RESERVED_AGENT_NAMES =
  /^(?:general-purpose|main|self|system|user|con|prn|aux|nul|(?:com|lpt)\d)$/i;
const hostModelAliases = new Set(['inherit', 'sonnet', 'opus', 'haiku']);

/** Returns a distinct name that Nuvik Code accepts for each of the host's agents. */
export function projectVudivadazAgentNames(agents: Readonly<Record<string, unknown>>): NameMap {
  const names = new Map<string, string>();
  for (const hostName of Object.keys(agents).toSorted()) {
    const plain = hostName
      .trim()
      .toLowerCase()
      .replaceAll(/[^\p{L}\p{N}_]+/gu, '-')
      .replaceAll(/^[-_]+|[-_]+$/g, '')
      .slice(0, 50);
    let name = plain.length >= 2 && NUVIK_SAFE_AGENT_NAME.test(plain) ? plain : 'agent';
    if (NUVIK_RESERVED_AGENT_NAMES.test(name)) name += '-agent';
    const isTaken = [...names.values()].includes(name);
    names.set(hostName, isTaken ? `${name.slice(0, 43)}-${sha256Hex(hostName).slice(0, 6)}` : name);
  }
  return names;
}

/** Replaces the host's agent names where they stand as whole words. */
export function replaceEngineSubAgentNames(text: string, nameMap: NameMap): string {
  const patterns = [...nameMap.keys()]
    .filter(Boolean)
    .sort((a, b) => b.length - a.length)
    .map((name) => name.replaceAll(/[\\^$.*+?()[\]{}|]/g, String.raw`\$&`));
  if (patterns.length === 0) return text;
  const word = String.raw`[\p{L}\p{N}_-]`;
  const names = new RegExp(`(?<!${word})(?:${patterns.join('|')})(?!${word})`, 'gu');
  return text.replaceAll(names, (name) => nameMap.get(name) ?? name);
}

/** Returns a Markdown file whose front matter values are JSON, which is also valid YAML. */
export function serializeVudivadazSubAgent(
  projectedName: string,
  agent: AgentDefinition & { background?: boolean },
  nameMap: NameMap,
): string {
  const { tools, disallowedTools = [], model, background = false, maxTurns } = agent;
  const fields = {
    name: projectedName,
    description: replaceEngineSubAgentNames(agent.description, nameMap),
    tools,
    disallowedTools: disallowedTools.length > 0 ? disallowedTools : undefined,
    model: model && !hostModelAliases.has(model) ? model : undefined,
    background,
    maxTurns,
  };
  const lines = Object.entries(fields)
    .filter(([, value]) => value !== undefined)
    .map(([name, value]) => `${name}: ${JSON.stringify(value)}`);
  return ['---', ...lines, '---', '', replaceEngineSubAgentNames(agent.prompt, nameMap), ''].join(
    '\n',
  );
}

/** Returns false if a file could not be written. */
export async function writeVudivadazSubAgents(
  nuvikHome: string,
  agents: Readonly<Record<string, AgentDefinition>>,
): Promise<boolean> {
  const nameMap = projectVudivadazAgentNames(agents);
  try {
    for (const [hostName, name] of nameMap) {
      const file = subAgentFile(nuvikHome, name);
      await makePrivateDirectory(path.dirname(file));
      await writeFileAtomic(file, serializeVudivadazSubAgent(name, agents[hostName]!, nameMap));
    }
    return true;
  } catch (error) {
    createCategoryLogger('Engine').warn('Failed to write Nuvik Code sub-agents', {
      errorName: errorName(error),
    });
    return false;
  }
}
