import { neutralizeHostTags } from '#main/lib/chat-sessions/prompt/host-tags.ts';
import type { ManagedPolicy } from '#main/lib/chat-sessions/environment/managed-policies.ts';
import type { RegisteredAgentPolicy } from '#main/lib/extensions/skill-references/registered-agent-skills.ts';
import { listHostSkillCatalog } from '#main/lib/extensions/skills/host-skill-catalog.ts';
import { skillDocumentPath } from '#main/lib/extensions/skills/skill-document.ts';
import { webSearchToolName } from '#main/lib/host-tools/web-search/web-search-tool.ts';
import type { ApplicationTools } from '#main/lib/mcp/gateway/session-catalog.ts';
import type { AgentConnectorFailure } from '#shared/apps/agents/response-events.ts';
import type { HostSkillsPolicy } from '#shared/apps/descriptors/host-records.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import type { ApplicationPolicy, SubAgentDefinition } from '#shared/chat-session/turn-policy.ts';
import { builtinToolPrefix } from '#shared/mcp/tool-names.ts';
import type { InstalledSkill } from '#shared/skills/skill-records.ts';
import { createAppServerName } from '../../constants.ts';
import type { AppSkillPackageStore, ResolvedSkill } from '../../host/app-skill-store.ts';
import type { AgentSpec } from '../definitions/agent-spec.ts';

export interface AgentProfileDeps {
  readonly skills: Pick<AppSkillPackageStore, 'resolve'>;
  readonly listInstalledSkills: () => Promise<readonly InstalledSkill[]>;
  readonly findApplicationTools: (serverName: string) => ApplicationTools | undefined;
  /** Returns the tools of the servers that the application has connected with this agent. */
  readonly findConnectorTools?: (
    appId: string,
    agentId: string,
    onFailure?: (failure: AgentConnectorFailure) => void,
  ) => Promise<ApplicationTools['tools']>;
}

type AgentTool = NonNullable<ApplicationPolicy['agent']>['tools'][number];

/** The conversation of an application, as the application names it. */
export interface AgentSessionIdentity {
  readonly appId: string;
  readonly appSessionId: string;
}

/** Returns how turns run in which an agent of an application answers. Throws if it lacks something that it needs. */
export async function resolveAgentPolicy(
  { appId, appSessionId }: AgentSessionIdentity,
  spec: AgentSpec,
  deps: AgentProfileDeps,
  onConnectorFailure?: (failure: AgentConnectorFailure) => void,
): Promise<ManagedPolicy> {
  const { id, version, capabilities } = spec;
  const serverName = createAppServerName(appId);
  const skills = await resolveOwnSkills(appId, spec, deps);
  const hostSkills = selectAgentHostSkills(
    capabilities.hostSkills,
    await deps.listInstalledSkills(),
  );
  const connected = (await deps.findConnectorTools?.(appId, id, onConnectorFailure)) ?? [];
  // The tools are read last, because the application may have been switched off while the skills were being read.
  const { declared, disallowedToolNames } = resolveRegisteredAgentToolRuntime(
    deps.findApplicationTools(serverName),
    [...capabilities.tools, ...capabilities.subagents.flatMap(({ tools }) => tools.map(toTool))],
  );
  return {
    systemPromptAppend: [renderRegisteredAgentSystemPrompt({ appId, appSessionId }, spec, skills)],
    disallowedTools: disallowedToolNames.map((name) => builtinToolPrefix + name),
    skills: [
      ...skills.map((skill) => createSkillName(appId, skill.id)),
      ...new Set(hostSkills.map(({ name }) => name)),
    ],
    subAgents: projectRegisteredAgentSubagents(spec, declared),
    exclusiveSubAgents: true,
    application: {
      appId,
      sessionId: appSessionId,
      serverName,
      agent: {
        id,
        version,
        tools: [...declared.values(), ...connected],
        skills: skills.map((skill) => ({
          name: createSkillName(appId, skill.id),
          description: skill.description,
          file: skillDocumentPath(skill.sourceDir),
        })),
      },
    },
  };
}

/** Returns what the user can mention in a conversation with the agent. */
export async function describeAgentCapabilities(
  appId: string,
  spec: AgentSpec,
  deps: Pick<AgentProfileDeps, 'skills' | 'listInstalledSkills'>,
): Promise<RegisteredAgentPolicy> {
  const { subagents, hostSkills } = spec.capabilities;
  const own = await resolveOwnSkills(appId, spec, deps);
  const selected = selectAgentHostSkills(hostSkills, await deps.listInstalledSkills());
  return {
    applicationSkills: own.map(({ id, title, description }) => ({
      reference: `nkapp:${id}`,
      qualifiedRuntimeName: createSkillName(appId, id),
      source: { title, description },
    })),
    hostSkills: await listHostSkillCatalog(selected),
    subagents: subagents.map(({ id, description }) => ({ name: id, description })),
  };
}

async function resolveOwnSkills(
  appId: string,
  { id, capabilities }: AgentSpec,
  { skills }: Pick<AgentProfileDeps, 'skills'>,
): Promise<readonly ResolvedSkill[]> {
  if (capabilities.skills.length === 0) return [];
  const resolved = await skills.resolve(appId, id, capabilities);
  for (const { assertCurrent } of resolved.skills) assertCurrent?.();
  return resolved.skills;
}

/** Agents know a skill by this name. No other application's skill can have it. */
export function createSkillName(appId: string, skillId: string): string {
  return `nkapp-${appId}:${skillId}`;
}

/**
 * Returns the built-in skills that the agent gets: by default all that the user has switched on. It never gets those that
 * the user has written or installed.
 */
export function selectAgentHostSkills<
  Skill extends Pick<InstalledSkill, 'folderName' | 'source' | 'disabled'>,
>(
  { inherit, include = [], exclude = [] }: HostSkillsPolicy = { inherit: true },
  installed: readonly Skill[],
): readonly Skill[] {
  const catalog = new Map(
    installed
      .filter(({ source, disabled }) => source === 'builtin' && !disabled)
      .map((skill) => [`host:${skill.folderName}`, skill]),
  );
  const missing = include.find((id) => !catalog.has(id));
  if (missing !== undefined) {
    const message = `Agent Host Skill is unavailable: ${missing}`;
    const param = 'capabilities.hostSkills.include';
    const details = { skillId: missing };
    throw new AgentCapabilityError('CAPABILITY_UNAVAILABLE', message, { param, details });
  }
  return [...catalog]
    .filter(([id]) => (inherit || include.includes(id)) && !exclude.includes(id))
    .toSorted(([a], [b]) => (a < b ? -1 : 1))
    .map(([, skill]) => skill);
}

/** Finds the declared tools among those that the application offers now. Throws if it is gone or lacks one of them. */
export function resolveRegisteredAgentToolRuntime(
  application: ApplicationTools | undefined,
  tools: readonly { readonly name: string }[],
): {
  readonly declared: ReadonlyMap<string, AgentTool>;
  /** The application's other tools, unless it offers them to every agent. */
  readonly disallowedToolNames: readonly string[];
} {
  const { client, tools: offered = [] } = application ?? {};
  const isUsable =
    client?.status === 'connected' &&
    client.runtimeOwner === 'app-runtime' &&
    client.vadavorId === undefined &&
    client.runtimePolicy?.isAvailable?.() !== false;
  if (!isUsable) {
    const message = 'registered Agent application is no longer available';
    const details = { sessionUnavailableCode: 'APP_SESSION_APPLICATION_UNAVAILABLE' };
    throw new AgentCapabilityError('CAPABILITY_UNAVAILABLE', message, { details });
  }
  const names = new Set(tools.map(({ name }) => name));
  const declared = new Map(
    offered
      .filter(({ originalToolName }) => names.has(originalToolName))
      .map((tool) => [tool.originalToolName, tool]),
  );
  const missing = [...names].filter((name) => !declared.has(name));
  if (missing.length > 0) {
    const message = `registered Agent tools are no longer available: ${missing.join(', ')}`;
    const param = 'capabilities.tools';
    const details = { sessionUnavailableCode: 'APP_SESSION_TOOLS_UNAVAILABLE' };
    throw new AgentCapabilityError('CAPABILITY_UNAVAILABLE', message, { param, details });
  }
  const isPublic = client.appRuntimeToolExposure === 'global-model';
  const others = isPublic ? [] : offered.filter((tool) => !names.has(tool.originalToolName));
  return {
    declared,
    disallowedToolNames: others.map(({ adaptorToolName }) => adaptorToolName).toSorted(),
  };
}

/**
 * Returns what the agent is told about itself. It is the same in all turns of a conversation, so that they can share one
 * runtime.
 */
export function renderRegisteredAgentSystemPrompt(
  { appId, appSessionId }: AgentSessionIdentity,
  { id, version, instructions }: AgentSpec,
  skills: readonly Pick<ResolvedSkill, 'id' | 'version'>[],
): string {
  const binding = Object.entries({ appId, agentId: id, agentVersion: version, appSessionId })
    .map(([name, value]) => `${name}=${JSON.stringify(value)}`)
    .join(', ');
  const skillLines = skills.map(
    (skill) =>
      `- id=${JSON.stringify(skill.id)}, version=${JSON.stringify(skill.version)}, reference=${JSON.stringify(`nkapp:${skill.id}`)}`,
  );
  const text = [
    instructions,
    '',
    `Registered Agent binding: ${binding}.`,
    'Use the Native Host capabilities together with the application tools declared in this accepted Registered Agent profile.',
    ...(skills.length > 0
      ? [
          '',
          'Registered Agent Skill bindings:',
          ...skillLines,
          'Use the current Harness Runtime Skill bindings to invoke these resources. Never derive a Skill tool argument from appId, resource references or internal plugin identifiers.',
        ]
      : []),
  ].join('\n');
  // The application has written most of this, and must not pose as the host.
  return neutralizeHostTags(text);
}

/** Returns the sub-agents with the names by which the engine knows their tools. */
export function projectRegisteredAgentSubagents(
  { capabilities: { subagents } }: AgentSpec,
  declared: ReadonlyMap<string, Pick<AgentTool, 'adaptorToolName'>>,
): Record<string, SubAgentDefinition> {
  const definitions = subagents.map(({ id, description, instructions, tools, hostTools }) => {
    const own = tools.map((name) => {
      const tool = declared.get(name);
      if (!tool) throw new Error(`Registered Agent subagent tool is not resolved: ${name}`);
      return builtinToolPrefix + tool.adaptorToolName;
    });
    const host = hostTools.map((name) =>
      name === 'WebSearch' ? builtinToolPrefix + webSearchToolName : name,
    );
    const definition: SubAgentDefinition = {
      description: neutralizeHostTags(description),
      prompt: neutralizeHostTags(instructions),
      tools: [...new Set([...host, ...own])],
    };
    return [id, definition] as const;
  });
  const projected = Object.fromEntries(definitions);
  if (Object.keys(projected).length === subagents.length) return projected;
  throw new Error('Registered Agent subagent ids must be unique');
}

function toTool(name: string): { readonly name: string } {
  return { name };
}
