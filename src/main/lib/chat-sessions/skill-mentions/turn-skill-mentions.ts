import { getChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { TurnInputParams } from '#main/lib/data/turn-inputs/turn-input.ts';
import { resolveIdentitySkillMentions } from '#main/lib/extensions/identity-extensions/skill-mentions.ts';
import {
  createAppSkillAliasResolver,
  isAppSkillName,
  resolveAppSkillMentionText,
} from '#main/lib/extensions/skill-references/app-skill-alias.ts';
import {
  type AllowedSkills,
  assertMainSessionSkillNames,
  notDeclared,
  resolveMainSessionSkillReference,
} from '#main/lib/extensions/skill-references/skill-references.ts';
import {
  getExcludedBuiltinSkillIds,
  getSkillService,
} from '#main/lib/extensions/skill-management/skill-service.ts';
import type { TurnPolicy } from '#shared/chat-session/turn-policy.ts';
import { findMentionTokens } from '#shared/messages/mention-tokens.ts';
import type { UserMessagePart } from '#shared/messages/parts.ts';
import { extractStructuredSteerRuntimeMentions } from '#shared/messages/runtime-mentions.ts';
import { neutralizeHostTags } from '../prompt/host-tags.ts';

/**
 * Returns the input with its skill mentions under their runtime names. Throws if the policy forbids one, or a sub-agent that
 * the input mentions.
 */
export async function resolveTurnSkillMentions(
  params: TurnInputParams,
  policy: Pick<TurnPolicy, 'skills' | 'subAgents' | 'exclusiveSubAgents'>,
): Promise<TurnInputParams> {
  const { userMessageParts: parts = [], runtimeReminders = [] } = params;
  if (policy.exclusiveSubAgents) assertSubAgentMentions(parts, policy.subAgents);
  const selected = readMentions(parts);
  if (selected.skillNames.length + selected.pluginFolderNames.length === 0) return params;
  const allowed = policy.skills ?? 'all';
  const alias = selected.skillNames.some(isAppSkillName)
    ? await loadAppSkillAlias(allowed)
    : undefined;
  const organizationSkills = await findOrganizationSkills(selected.skillNames);
  const resolve = (mentioned: string): string => {
    const name = organizationSkills?.get(mentioned) ?? alias?.(mentioned) ?? mentioned;
    // The user's own skills may have names, such as Chinese ones, that are no valid references.
    return policy.skills?.includes(name) ? name : resolveMainSessionSkillReference(name, allowed);
  };
  const hints = new Set<string>();
  const userMessageParts = parts.map((part) => {
    if (part.type !== 'text' || part.literal) return part;
    const { text, context } = resolveAppSkillMentionText(part.text, resolve, false);
    if (context) hints.add(neutralizeHostTags(context));
    return { ...part, text };
  });
  const { skillNames, pluginFolderNames } = readMentions(userMessageParts);
  assertMainSessionSkillNames(allowed, skillNames, pluginFolderNames);
  return { ...params, userMessageParts, runtimeReminders: [...runtimeReminders, ...hints] };
}

function assertSubAgentMentions(
  parts: readonly UserMessagePart[],
  subAgents: TurnPolicy['subAgents'],
): void {
  const undeclared = findMentionTokens(readMentioningText(parts)).find(
    ({ kind, body }) => kind === 'agent' && !Object.hasOwn(subAgents, body),
  );
  if (undeclared) throw notDeclared('Subagent', undeclared.body);
}

/** Maps the names of the organisation's skills to those that engines know. */
async function findOrganizationSkills(
  names: readonly string[],
): Promise<ReadonlyMap<string, string | null> | undefined> {
  const scope = getChatIdentityScope();
  try {
    return scope && (await resolveIdentitySkillMentions(scope, names));
  } catch {
    // The mentions may mean other skills, which do not depend on the organisation's.
    return undefined;
  }
}

function readMentions(parts: readonly UserMessagePart[]) {
  return extractStructuredSteerRuntimeMentions(readMentioningText(parts));
}

/** Literal text is never a mention, even if it looks like one. */
function readMentioningText(parts: readonly UserMessagePart[]): string {
  return parts.map((part) => (part.type === 'text' && !part.literal ? part.text : '')).join('\n');
}

/** Returns the mapping of the application skill's names for the skills that are installed now. */
export async function loadAppSkillAlias(
  selectedSkills: AllowedSkills,
): Promise<(name: string) => string> {
  const skills = (await getSkillService().list()).filter(({ disabled }) => !disabled);
  const protectedNames = skills.filter(({ source }) => source === 'user').map(({ name }) => name);
  return createAppSkillAliasResolver({
    protectedNames,
    availableNames: skills.map(({ name }) => name),
    selectedSkills,
    excludedBuiltinIds: getExcludedBuiltinSkillIds(),
    builtinRuntimeName: protectedNames.includes('nk-app') ? undefined : 'nk-app',
  });
}
