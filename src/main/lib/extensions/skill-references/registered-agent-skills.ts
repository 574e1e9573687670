import type { HostSkillCatalogEntry } from '../skills/host-skill-catalog.ts';

/** Holds what an application's agent has declared, once its execution policy has been resolved. */
export interface RegisteredAgentPolicy {
  applicationSkills: readonly {
    reference: string;
    qualifiedRuntimeName: string;
    source: { title: string; description: string };
  }[];
  hostSkills: readonly Omit<HostSkillCatalogEntry, 'signature'>[];
  subagents: readonly { name: string; description: string }[];
}

/** Returns the skills and sub-agents that the composer offers in the agent's conversations. */
export function projectRegisteredAgentComposerCapabilities({
  applicationSkills,
  hostSkills,
  subagents,
}: RegisteredAgentPolicy) {
  const taken = new Set(applicationSkills.map((skill) => skill.qualifiedRuntimeName));
  const own = applicationSkills.map(({ reference, source }) => ({
    id: reference,
    label: source.title,
    description: source.description,
  }));
  const host = hostSkills
    .filter(({ visibleInUi, runtimeName }) => visibleInUi && !taken.has(runtimeName))
    .map(({ id, label, description, descriptionZh }) => ({
      id,
      label,
      description,
      descriptionZh,
    }));
  return { skills: [...own, ...host], subagents };
}
