import { findMentionTokens, parseSkillMentionReference } from '#shared/messages/mention-tokens.ts';
import type { HostSkillCatalogEntry } from '../skills/host-skill-catalog.ts';
import {
  assertMainSessionSkillNames,
  notDeclared,
  parseSkillReference,
  resolveMainSessionSkillReference,
  resolveSkillReference,
  type SkillReferenceBinding,
} from './skill-references.ts';

const MAX_SELECTED_SKILLS = 16;
const maxSkillIdLength = 256;

/** Holds what an application's agent has declared, once its execution policy has been resolved. */
export interface RegisteredAgentPolicy {
  applicationSkills: readonly {
    reference: string;
    qualifiedRuntimeName: string;
    source: { id: string; title: string; description: string };
  }[];
  hostSkills: readonly (Omit<HostSkillCatalogEntry, 'signature'> & { sourceName?: string })[];
  subagents: readonly { name: string; description: string }[];
}

interface SkillRejection {
  id: string;
  reason: 'invalid-id' | 'limit-exceeded' | 'unavailable';
}

type AgentInput =
  | string
  | readonly { type: string; content?: readonly { type: string; text?: string }[] }[];

/** Returns the distinct valid ids of a skill selection, in order, and why the others were rejected. */
export function normalizeChatInputSkillIds(values: readonly unknown[]) {
  const ids: string[] = [];
  const rejected: SkillRejection[] = [];
  const seen = new Set<string>();
  for (const value of values) {
    const id = typeof value === 'string' ? value.trim() : '';
    if (!isNkappChatInputSkillId(id)) {
      rejected.push({ id: id.slice(0, maxSkillIdLength), reason: 'invalid-id' });
    } else if (!seen.has(id)) {
      seen.add(id);
      if (ids.length < MAX_SELECTED_SKILLS) ids.push(id);
      else rejected.push({ id, reason: 'limit-exceeded' });
    }
  }
  return { ids, rejected };
}

export function resolveRegisteredAgentChatInputSkills(
  agentPolicy: RegisteredAgentPolicy,
  values: readonly unknown[],
) {
  const { ids, rejected } = normalizeChatInputSkillIds(values);
  const bindings = getRegisteredAgentSkillReferences(agentPolicy);
  const accepted: { id: string; reference: string; runtimeName: string }[] = [];
  for (const id of ids) {
    const binding = resolveSkillReference(id, bindings);
    if (binding) accepted.push({ id, reference: binding.id, runtimeName: binding.runtimeName });
    else rejected.push({ id, reason: 'unavailable' });
  }
  return { accepted, rejected };
}

export function getRegisteredAgentSkillReferences({
  applicationSkills,
  hostSkills,
}: RegisteredAgentPolicy): SkillReferenceBinding[] {
  return [
    ...applicationSkills.map(({ reference, qualifiedRuntimeName, source }) => ({
      id: reference,
      runtimeName: qualifiedRuntimeName,
      sourceName: source.id,
    })),
    ...hostSkills.map(({ id, runtimeName, sourceName = runtimeName }) => ({
      id,
      runtimeName,
      sourceName,
    })),
  ];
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

/** Throws `INVALID_INPUT` for the first sub-agent, skill or plugin that the agent has not declared. */
export function assertRegisteredAgentCapabilityMentions(
  input: AgentInput,
  agentPolicy: RegisteredAgentPolicy,
): void {
  const tokens = listTexts(input).flatMap(findMentionTokens);
  const mentioned = (kind: string): string[] =>
    tokens.filter((token) => token.kind === kind).map(({ body }) => body);
  for (const name of mentioned('agent')) {
    const isDeclared = agentPolicy.subagents.some((subagent) => subagent.name === name);
    if (!isDeclared) throw notDeclared('Subagent', name);
  }
  const bindings = getRegisteredAgentSkillReferences(agentPolicy);
  const allowed = bindings.map(({ runtimeName }) => runtimeName);
  const names = mentioned('skill').map((body) =>
    resolveMainSessionSkillReference(
      parseSkillMentionReference(body).runtimeName,
      allowed,
      bindings,
    ),
  );
  assertMainSessionSkillNames(allowed, names, mentioned('plugin'));
}

function isNkappChatInputSkillId(id: string): boolean {
  return id.length <= maxSkillIdLength && parseSkillReference(id) !== undefined;
}

function listTexts(input: AgentInput): string[] {
  if (typeof input === 'string') return [input];
  return input
    .flatMap(({ type, content = [] }) => (type === 'message' ? content : []))
    .flatMap(({ type, text = '' }) => (type === 'input_text' ? text : []));
}
