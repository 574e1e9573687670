import type { UserMessagePart } from '#shared/messages/parts.ts';
import { extractStructuredSteerRuntimeMentions } from '#shared/messages/runtime-mentions.ts';

type SteerSkillMentions =
  | { accepted: true }
  | { accepted: false; code: 'runtime_capability_unavailable'; message: string };

/** Refuses a message that mentions a skill which the running agent has not loaded. It needs its own turn. */
export function resolveSteerSkillMentionText(
  parts: readonly UserMessagePart[],
  loadedSkillNames: readonly string[],
): SteerSkillMentions {
  // Literal text is never a mention, even if it looks like one.
  const text = parts.map((part) => (part.type === 'text' && !part.literal ? part.text : '')).join();
  const { skillNames } = extractStructuredSteerRuntimeMentions(text);
  if (skillNames.every((name) => loadedSkillNames.includes(name))) return { accepted: true };
  return {
    accepted: false,
    code: 'runtime_capability_unavailable',
    message: 'The selected Skill is not loaded in the running task; the message remains queued.',
  };
}
