import type { UserMessagePart } from '#shared/messages/parts.ts';
import {
  extractStructuredSteerRuntimeMentions,
  findMissingSteerRuntimeCapability,
  type RuntimeOffer,
} from '#shared/messages/runtime-mentions.ts';

type SteerSkillMentions =
  | { accepted: true }
  | { accepted: false; code: 'runtime_capability_unavailable'; message: string };

/**
 * Refuses a message that mentions a skill or a plugin which the running agent has not loaded. It needs its own turn.
 */
export function resolveSteerSkillMentionText(
  parts: readonly UserMessagePart[],
  loaded: Pick<RuntimeOffer, 'skillNames' | 'pluginFolderNames'>,
): SteerSkillMentions {
  // Literal text is never a mention, even if it looks like one.
  const text = parts.map((part) => (part.type === 'text' && !part.literal ? part.text : '')).join();
  const missing = findMissingSteerRuntimeCapability(
    extractStructuredSteerRuntimeMentions(text),
    { ...loaded, currentMcpToolNames: [] },
    // The gateway offers a running turn the connectors that are switched on now.
    () => true,
  );
  if (!missing) return { accepted: true };
  const name = missing.kind === 'plugin' ? 'plugin' : 'Skill';
  return {
    accepted: false,
    code: 'runtime_capability_unavailable',
    message: `The selected ${name} is not loaded in the running task; the message remains queued.`,
  };
}
