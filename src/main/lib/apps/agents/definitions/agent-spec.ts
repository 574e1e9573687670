import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import {
  type HostSkillsPolicy,
  normalizeHostSkillsPolicy,
} from '#shared/apps/descriptors/host-records.ts';
import { AgentCapabilityError, readExactRecord } from '#shared/apps/errors.ts';
import {
  AppStructureError,
  isDisplayText,
  requireIdentifier,
  requireRecordOf,
  requireText,
} from '#shared/apps/structure.ts';
import { canonicalJson, isPlainRecord } from '#shared/json.ts';
import { deepFreeze } from '#shared/profile/merge.ts';
import { agentLimits } from '../../constants.ts';
import { AppPackageError } from '../../packages/errors.ts';
import { normalizeAgentHostTools } from '../../packages/manifest/main-agent.ts';
import { skillNameSchema } from '../../packages/skills/skill-markdown.ts';

const maxNameLength = 256;
const derivedVersionLength = 16;

/** An agent that the application's agent can start for a part of its work. */
interface AgentSubagent {
  readonly id: string;
  readonly version?: string;
  readonly description: string;
  readonly instructions: string;
  /** The tools of the application that it may call. */
  readonly tools: readonly string[];
  readonly hostTools: readonly string[];
}

interface AgentCapabilities {
  readonly tools: readonly { readonly name: string }[];
  readonly skills: readonly string[];
  readonly subagents: readonly AgentSubagent[];
  readonly hostSkills?: HostSkillsPolicy;
}

/** The description of one agent in its canonical form. Equal specs have equal canonical JSON. */
export type AgentSpec = {
  readonly id: string;
  readonly version: string;
  readonly title?: string;
  readonly instructions: string;
  readonly capabilities: AgentCapabilities;
  readonly model?: unknown;
  readonly presentation?: unknown;
};

/** The digest names one exact spec, to which a session or a request can commit. */
export function createAgentSpecDigest(spec: AgentSpec): string {
  return canonicalJsonDigest(spec);
}

interface SpecDefaults {
  readonly appId?: string;
  readonly title?: string;
}

/**
 * Returns what an application says about an agent in its canonical form. An agent without a version gets one that
 * changes with its content.
 */
export function normalizeAgentSpec(value: unknown, { appId, title }: SpecDefaults = {}): AgentSpec {
  assertPlainData(value, 'agent');
  return asSpecError(() => {
    const keys = [
      'id',
      'version',
      'title',
      'instructions',
      'capabilities',
      'model',
      'presentation',
    ];
    const given = requireRecordOf(value, keys, 'agent');
    const heading = given.title ?? title;
    const { model, presentation } = given;
    const content = {
      ...(heading !== undefined && { title: requireName(heading, 'title') }),
      instructions: requireText(given.instructions, agentLimits.instructionsLength, 'instructions'),
      capabilities: normalizeCapabilities(given.capabilities ?? {}),
      ...(model !== undefined && { model }),
      ...(presentation !== undefined && { presentation }),
    };
    const spec: AgentSpec = {
      id: requireName(given.id ?? appId, 'id'),
      version: requireName(
        given.version ?? canonicalJsonDigest(content).slice(0, derivedVersionLength),
        'version',
      ),
      ...content,
    };
    return deepFreeze(JSON.parse(canonicalJson(spec)) as AgentSpec);
  });
}

function normalizeCapabilities(value: unknown): AgentCapabilities {
  const keys = ['tools', 'skills', 'subagents', 'hostSkills'];
  const { tools, skills, subagents, ...given } = requireRecordOf(value, keys, 'capabilities');
  const hostSkills = normalizeHostSkillsPolicy(given.hostSkills);
  return {
    tools: normalizeTools(tools ?? []),
    skills: normalizeSkills(skills ?? []),
    subagents: normalizeSubagents(subagents ?? []),
    ...(hostSkills && { hostSkills }),
  };
}

/** Returns the tools of `capabilities.tools`, sorted by name. */
function normalizeTools(value: unknown): readonly { readonly name: string }[] {
  const path = 'capabilities.tools';
  const names = requireList(value, agentLimits.tools, path).map((entry, index) => {
    const tool = readExactRecord(entry, ['name']);
    if (!tool) throw invalidSpec(`${path}.${index}`, 'must be an object with a name');
    return requireIdentifier(tool.name, `${path}.${index}.name`);
  });
  return toSortedUnique(names, path).map((name) => ({ name }));
}

/** Returns the skills of `capabilities.skills`, sorted. */
function normalizeSkills(value: unknown): readonly string[] {
  const path = 'capabilities.skills';
  const names = requireList(value, agentLimits.skills, path).map((entry, index) => {
    const { data } = skillNameSchema.safeParse(entry);
    if (data === undefined) throw invalidSpec(`${path}.${index}`, 'must be a Skill name');
    return data;
  });
  return toSortedUnique(names, path);
}

function normalizeSubagents(value: unknown): readonly AgentSubagent[] {
  const path = 'capabilities.subagents';
  const subagents = requireList(value, agentLimits.subagents, path).map((entry, index) =>
    normalizeSubagent(entry, `${path}.${index}`),
  );
  const ids = toSortedUnique(
    subagents.map(({ id }) => id),
    path,
  );
  return ids.map((id) => subagents.find((subagent) => subagent.id === id)!);
}

function normalizeSubagent(value: unknown, path: string): AgentSubagent {
  const keys = ['id', 'version', 'description', 'instructions', 'tools', 'hostTools'];
  const { version, ...given } = requireRecordOf(value, keys, path);
  const { descriptionLength, instructionsLength } = agentLimits;
  const tools = requireList(given.tools ?? [], agentLimits.tools, `${path}.tools`).map(
    (name, index) => requireIdentifier(name, `${path}.tools.${index}`),
  );
  return {
    id: requireIdentifier(given.id, `${path}.id`),
    ...(version !== undefined && { version: requireName(version, `${path}.version`) }),
    description: requireText(given.description, descriptionLength, `${path}.description`),
    instructions: requireText(given.instructions, instructionsLength, `${path}.instructions`),
    tools: toSortedUnique(tools, `${path}.tools`),
    hostTools: normalizeAgentHostTools(given.hostTools, `${path}.hostTools`).toSorted(),
  };
}

function requireName(value: unknown, path: string): string {
  if (isDisplayText(value, maxNameLength)) return value;
  throw invalidSpec(path, `must be a text of 1 to ${maxNameLength} characters`);
}

function requireList(value: unknown, maxLength: number, path: string): readonly unknown[] {
  if (Array.isArray(value) && value.length <= maxLength) return Array.from(value as unknown[]);
  throw invalidSpec(path, `must be an array of at most ${maxLength} entries`);
}

function toSortedUnique(names: readonly string[], path: string): readonly string[] {
  const duplicate = names.find((name, index) => names.indexOf(name) < index);
  if (duplicate === undefined) return names.toSorted();
  throw invalidSpec(path, `must not contain duplicates: ${duplicate}`);
}

const plainTypes = ['string', 'number', 'boolean', 'undefined'];

/** Throws unless the value consists of data alone. `parents` holds the objects that contain the value. */
export function assertPlainData(value: unknown, path: string, parents = new Set<object>()): void {
  if (value === null || plainTypes.includes(typeof value)) return;
  if (typeof value !== 'object') throw invalidSpec(path, 'must contain plain data only');
  if (parents.has(value)) throw invalidSpec(path, 'must not contain cycles');
  const isList = Array.isArray(value);
  if (!isList && !isPlainRecord(value)) throw invalidSpec(path, 'must contain plain objects only');
  parents.add(value);
  for (const key of Reflect.ownKeys(value)) {
    if (typeof key === 'symbol') throw invalidSpec(path, 'must not contain symbol keys');
    if (isList && key === 'length') continue;
    const property = Object.getOwnPropertyDescriptor(value, key)!;
    if (!('value' in property)) throw invalidSpec(`${path}.${key}`, 'must be a data property');
    assertPlainData(property.value, `${path}.${key}`, parents);
  }
  parents.delete(value);
}

function invalidSpec(path: string, fault: string): AgentCapabilityError {
  return new AgentCapabilityError('INVALID_AGENT_SPEC', `${path} ${fault}`, { param: path });
}

/** The rules that the manifest shares report their faults in their own way. */
function asSpecError<Result>(check: () => Result): Result {
  try {
    return check();
  } catch (error) {
    if (!(error instanceof AppStructureError || error instanceof AppPackageError)) throw error;
    throw new AgentCapabilityError('INVALID_AGENT_SPEC', error.message);
  }
}
