import { readdir, readFile } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { rejectInLocalIdentityPhase1A } from '#main/auth/identity/phase-restriction.ts';
import { getDevizovevPath } from '#main/lib/data/paths/path-manager.ts';
import type { AgentDefinition } from '#platform/agent-sdk/options.ts';
import { decodeText } from '#shared/decode-text.ts';
import { parsePublishedDocument } from '../plugins/package/frontmatter.ts';

export interface NamedAgentDefinition extends AgentDefinition {
  name: string;
}

/** Accepts a list, or names separated by commas. */
const toolListSchema = z.union([
  z.array(z.string()),
  z.string().transform((names) =>
    names
      .split(',')
      .map((name) => name.trim())
      .filter(Boolean),
  ),
]);

/** A malformed tool list fails the whole file, because ignoring it would give the agent more tools. */
const frontmatterSchema = z.object({
  name: z.string().min(1).optional().catch(undefined),
  description: z.string().min(1),
  tools: toolListSchema.optional(),
  disallowedTools: toolListSchema.optional(),
  model: z.string().min(1).optional().catch(undefined),
  background: z.boolean().optional().catch(undefined),
  maxTurns: z.int().positive().optional().catch(undefined),
});

/** Returns undefined for a file without a description or a prompt. */
export function parseAgentMd(text: string): (AgentDefinition & { name?: string }) | undefined {
  const { data, body } = parsePublishedDocument(text);
  const frontmatter = frontmatterSchema.safeParse(data).data;
  const prompt = body.trim();
  return frontmatter && prompt ? { ...frontmatter, prompt } : undefined;
}

/** Returns the directory of the user's agents. Throws while identities are isolated. */
export function getUserAgentsDir(): string {
  rejectInLocalIdentityPhase1A('agents.legacySharedStorage');
  return getDevizovevPath('agents');
}

/** Lists the valid agents of the directory, sorted by file name. */
export async function listAgentDefinitions(
  directory: string,
): Promise<(NamedAgentDefinition & { source: 'user' })[]> {
  const fileNames = await readdir(directory).catch(() => []);
  const agents = fileNames
    .filter((fileName) => fileName.endsWith('.md'))
    .toSorted()
    .map(async (fileName) => {
      const text = await readFile(path.join(directory, fileName))
        .then(decodeText)
        .catch(() => '');
      const agent = parseAgentMd(text);
      if (!agent) return [];
      return [
        { ...agent, name: agent.name ?? path.basename(fileName, '.md'), source: 'user' as const },
      ];
    });
  return (await Promise.all(agents)).flat();
}
