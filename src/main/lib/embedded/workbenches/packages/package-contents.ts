import { readdir, readFile } from 'node:fs/promises';
import path from 'node:path';
import { parseAgentMd } from '#main/lib/extensions/commands/agent-definitions.ts';
import type { AgentDefinition } from '#platform/agent-sdk/options.ts';
import { captureVadavorInstallOwner } from './install-owner.ts';
import { resolveIdentityWorkbenchPackagePath } from './paths.ts';
import { workbenchRegistry } from './registry.ts';
import type { WorkbenchPackage } from './types.ts';

interface VadavorPackageContents {
  systemPrompt: string | null;
  /** The sub-agents by their names. */
  agents: Record<string, AgentDefinition>;
}

/** Reads what a package adds to the prompt and to the sub-agents of a turn. */
export async function loadVadavorPackageContents(
  vadavorId: string,
): Promise<VadavorPackageContents> {
  await workbenchRegistry.init();
  const found = workbenchRegistry.get(vadavorId);
  if (!found) return { systemPrompt: null, agents: {} };
  const owner = captureVadavorInstallOwner();
  const [systemPrompt, agents] = await Promise.all([readSystemPrompt(found), readAgents(found)]);
  owner.assertCurrent();
  return { systemPrompt, agents };
}

async function readSystemPrompt({ directory, manifest }: WorkbenchPackage): Promise<string | null> {
  if (manifest.systemPrompt === undefined) return null;
  const file = await resolveIdentityWorkbenchPackagePath(directory, manifest.systemPrompt);
  return (await readFile(file, 'utf8')).trim() || null;
}

async function readAgents({
  directory,
  manifest,
}: WorkbenchPackage): Promise<Record<string, AgentDefinition>> {
  if (manifest.agents === undefined) return {};
  const folder = await resolveIdentityWorkbenchPackagePath(directory, manifest.agents);
  const fileNames = (await readdir(folder)).filter((name) => name.endsWith('.md')).toSorted();
  const agents = fileNames.map(async (fileName): Promise<[string, AgentDefinition][]> => {
    const file = await resolveIdentityWorkbenchPackagePath(folder, fileName);
    const agent = parseAgentMd(await readFile(file, 'utf8'));
    if (!agent) return [];
    const { name = path.basename(fileName, '.md'), ...definition } = agent;
    return [[name, definition]];
  });
  return Object.fromEntries((await Promise.all(agents)).flat());
}
