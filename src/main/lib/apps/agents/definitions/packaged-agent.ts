import { readdir, readFile, realpath } from 'node:fs/promises';
import path from 'node:path';
import { isPathInside } from '#platform/system/path-inside.ts';
import { AppStructureError } from '#shared/apps/structure.ts';
import { deepFreeze } from '#shared/profile/merge.ts';
import { agentLimits } from '../../constants.ts';
import type { InstalledApp } from '../../host/installed-app.ts';
import { parseSkillMarkdown } from '../../packages/skills/skill-markdown.ts';

type Package = Pick<InstalledApp, 'manifest' | 'packageRoot'>;

/**
 * Returns the agent that a package of format 2 describes in its files, or undefined if it has none. In later formats, the
 * code of the application describes it.
 */
export async function buildVersion2MainAgent(
  app: Package,
  { tools }: { readonly tools: readonly { readonly name: string }[] },
) {
  const { mainAgent } = app.manifest;
  if (!mainAgent) return undefined;
  const { id, version, instructions, skills, hostSkills, subagents } = mainAgent;
  const toolNames = tools.map(({ name }) => name);
  return deepFreeze({
    id,
    version,
    instructions: await readMainAgentResource(app, instructions),
    capabilities: {
      tools: toolNames.map((name) => ({ name })),
      skills: skills ? await readMainAgentSkills(app, skills.directory) : [],
      subagents: await Promise.all(
        subagents.map(async (subagent) => ({
          ...subagent,
          instructions: await readMainAgentResource(app, subagent.instructions),
          tools: [...toolNames],
          hostTools: [...subagent.hostTools],
        })),
      ),
      ...(hostSkills && { hostSkills }),
    },
  });
}

/** Returns the sorted names of the skills in a folder of the package. Throws if there is another folder among them. */
export async function readMainAgentSkills(
  { packageRoot }: Pick<Package, 'packageRoot'>,
  directory: string,
): Promise<readonly string[]> {
  const root = await realpath(packageRoot);
  const parent = path.join(root, directory);
  const entries = await readdir(parent, { withFileTypes: true }).catch(() => []);
  const folders = entries
    .filter((entry) => entry.isDirectory() && !entry.name.startsWith('.'))
    .map(({ name }) => name);
  const valid = await Promise.all(folders.map((name) => isSkill(path.join(parent, name), name)));
  if (!valid.includes(true)) {
    throw new AppStructureError('NKAPP main Agent Skill directory contains no valid Skill');
  }
  if (valid.includes(false)) {
    throw new AppStructureError('NKAPP main Agent Skill directory contains an invalid Skill');
  }
  return folders.toSorted();
}

async function isSkill(directory: string, name: string): Promise<boolean> {
  try {
    parseSkillMarkdown(await readFile(path.join(directory, 'SKILL.md'), 'utf8'), name);
    return true;
  } catch {
    return false;
  }
}

/** Returns the text of a file of the package. */
export async function readMainAgentResource(
  { packageRoot }: Pick<Package, 'packageRoot'>,
  resource: string,
): Promise<string> {
  const root = await realpath(packageRoot);
  const file = await realpath(path.join(root, ...resource.split('/')));
  if (file === root || !isPathInside(root, file)) {
    throw new AppStructureError(`NKAPP main Agent resource escapes package root: ${resource}`);
  }
  const text = await readFile(file, 'utf8');
  if (text.trim() !== '' && text.length <= agentLimits.instructionsLength) return text;
  throw new AppStructureError(`NKAPP main Agent resource is empty or too large: ${resource}`);
}
