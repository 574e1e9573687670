import type * as z from 'zod';
import type { TurnInputParams } from '#main/lib/data/turn-inputs/turn-input.ts';
import { findMentionTokens, parseSkillMentionReference } from '#shared/messages/mention-tokens.ts';
import { skillCreationPartSchema, type UserMessagePart } from '#shared/messages/parts.ts';
import {
  type AllowedSkills,
  resolveSkillReference,
  type SkillReferenceBinding,
} from '../skill-references/skill-references.ts';

export const createSkillId = 'host:create-skill';

export type SkillCreationRequest = z.infer<typeof skillCreationPartSchema>;

/** "explicit": the message carries a request to create a skill. "official": it only mentions the skill for it. */
export type SkillCreationAdmission = 'explicit' | 'official';

export interface CreationInput extends Pick<
  TurnInputParams,
  'controlAction' | 'userMessageParts' | 'prompt'
> {
  /** The skills of the session's agent, if it has declared them. */
  skillReferences?: readonly SkillReferenceBinding[];
  mainSessionSkills?: AllowedSkills;
}

/** Returns the message's one valid request to create a skill, without any fields that do not belong to it. */
export function parseSkillCreationRequestPart(parts: unknown): SkillCreationRequest | null {
  const [request, ...others] = listRequests(parts);
  if (request === undefined || others.length > 0) return null;
  return skillCreationPartSchema.safeParse(request).data ?? null;
}

/**
 * Returns the input with its admission as a skill creation turn, if it has one. The turn must mention the builtin
 * skill "create-skill", which must be enabled. Never rejects.
 */
export async function prepareSkillCreationAdmission<Input extends CreationInput>(
  input: Input,
  isCreateSkillEnabled: () => Promise<boolean>,
): Promise<Input & { skillCreationAdmission?: SkillCreationAdmission }> {
  const refused = { ...input, skillCreationAdmission: undefined };
  if (input.controlAction) return refused;
  const request = parseSkillCreationRequestPart(input.userMessageParts);
  if (!request && listRequests(input.userMessageParts).length > 0) return refused;
  if (!mentionsCreateSkill(input)) return refused;
  const isEnabled = await isCreateSkillEnabled().catch(() => false);
  if (!isEnabled) return refused;
  return { ...input, skillCreationAdmission: request ? 'explicit' : 'official' };
}

function listRequests(parts: unknown): unknown[] {
  if (!Array.isArray(parts)) return [];
  return (parts as (Partial<UserMessagePart> | null | undefined)[]).filter(
    (part) => part?.type === 'skill-creation-request',
  );
}

function mentionsCreateSkill({
  prompt,
  skillReferences,
  mainSessionSkills,
}: CreationInput): boolean {
  const names = findMentionTokens(prompt)
    .filter(({ kind }) => kind === 'skill')
    .map(({ body }) => parseSkillMentionReference(body).runtimeName);
  const isRestricted = mainSessionSkills !== undefined && mainSessionSkills !== 'all';
  if (!skillReferences || !isRestricted) return names.includes(createSkillId);
  return names.some((name) => resolveSkillReference(name, skillReferences)?.id === createSkillId);
}
