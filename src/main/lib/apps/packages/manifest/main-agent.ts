import { normalizeHostSkillsPolicy } from '#shared/apps/descriptors/host-records.ts';
import type { AppMainAgent, AppSubagent } from '#shared/apps/manifest.ts';
import { isAppVersion } from '#shared/apps/versions.ts';
import { isDeclarationIdentifier } from '#shared/apps/structure.ts';
import { agentHostTools, agentLimits } from '../../constants.ts';
import {
  checkStructure,
  manifestError,
  missingArtifact,
  normalizeManifestRelativePath,
  requireManifestRecordOf,
  requireManifestText,
  requirePackageFile,
} from './checks.ts';

const skillParent = 'resources/agent/';
const maxDirectoryLength = 512;

/** Returns the agent that a manifest of format 2 declares. */
export function normalizeMainAgent(
  value: unknown,
  packageFiles: ReadonlySet<string>,
): AppMainAgent {
  const field = 'mainAgent';
  const keys = ['id', 'version', 'instructions', 'skills', 'hostSkills', 'subagents'];
  const agent = requireManifestRecordOf(value, keys, field);
  const identity = readAgentFiles(agent, field, packageFiles);
  const skills =
    agent.skills === undefined
      ? undefined
      : requireManifestRecordOf(agent.skills, ['directory'], `${field}.skills`);
  const hostSkills = checkStructure(`${field}.hostSkills`, () =>
    normalizeHostSkillsPolicy(agent.hostSkills),
  );
  const { subagents = [] } = agent;
  if (!Array.isArray(subagents) || subagents.length > agentLimits.subagents) {
    throw manifestError(`${field}.subagents 必须是有界数组。`, `${field}.subagents`);
  }
  return Object.freeze({
    ...identity,
    ...(skills && {
      skills: Object.freeze({
        directory: normalizeMainAgentResourceDirectory(
          skills.directory,
          `${field}.skills.directory`,
          packageFiles,
        ),
      }),
    }),
    ...(hostSkills && { hostSkills }),
    subagents: Object.freeze(
      Array.from(subagents, (subagent, index) =>
        normalizeSubagent(subagent, `${field}.subagents.${index}`, packageFiles),
      ),
    ),
  });
}

function normalizeSubagent(
  value: unknown,
  field: string,
  packageFiles: ReadonlySet<string>,
): AppSubagent {
  const keys = ['id', 'version', 'description', 'instructions', 'hostTools'];
  const subagent = requireManifestRecordOf(value, keys, field);
  return Object.freeze({
    ...readAgentFiles(subagent, field, packageFiles),
    description: requireManifestText(
      subagent.description,
      agentLimits.descriptionLength,
      `${field}.description`,
    ),
    hostTools: normalizeAgentHostTools(subagent.hostTools, `${field}.hostTools`),
  });
}

function readAgentFiles(
  { id, version, instructions }: Record<string, unknown>,
  field: string,
  packageFiles: ReadonlySet<string>,
): Pick<AppMainAgent, 'id' | 'version' | 'instructions'> {
  if (!isDeclarationIdentifier(id)) throw manifestError(`${field}.id 无效。`, `${field}.id`);
  if (!isAppVersion(version)) throw manifestError(`${field}.version 无效。`, `${field}.version`);
  const file = requirePackageFile(instructions, `${field}.instructions`, packageFiles);
  return { id, version, instructions: file };
}

/** Returns the host tools that a sub-agent may use. */
export function normalizeAgentHostTools(value: unknown, field: string): readonly string[] {
  if (value === undefined) return Object.freeze([]);
  if (!Array.isArray(value) || value.length > agentHostTools.length) {
    throw manifestError(`${field} 必须是有界数组。`, field);
  }
  const tools: string[] = [];
  for (const [index, name] of value.entries()) {
    const at = `${field}.${index}`;
    if (!isDeclarationIdentifier(name) || !agentHostTools.includes(name)) {
      throw manifestError(`${field} 包含不支持的 Host Tool：${String(name)}。`, at);
    }
    if (tools.includes(name)) throw manifestError(`${field} 不能包含重复 Tool。`, at);
    tools.push(name);
  }
  return Object.freeze(tools);
}

/** Returns the folder that holds the skills of the main agent. */
export function normalizeMainAgentResourceDirectory(
  value: unknown,
  field: string,
  packageFiles: ReadonlySet<string>,
): string {
  const text = requireManifestText(value, maxDirectoryLength, field);
  const directory = normalizeManifestRelativePath(text, field);
  if (!directory.startsWith(skillParent)) {
    throw manifestError(`${field} 必须位于 resources/agent 目录。`, field);
  }
  if ([...packageFiles].some((file) => file.startsWith(`${directory}/`))) return directory;
  throw missingArtifact('Manifest 声明的主 Agent Skill 目录不存在。', field, directory);
}
