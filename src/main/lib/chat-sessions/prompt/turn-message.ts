import type { QueryRuntime } from '#main/lib/agent-engines/main-session/query-runtime.ts';
import type { TurnInputParams } from '#main/lib/data/turn-inputs/turn-input.ts';
import { toUserMessage } from '#main/lib/data/turn-inputs/user-message.ts';
import type { PromptMessage } from '#platform/agent-sdk/options.ts';
import { asReminder } from '#platform/agent-sdk/reminder.ts';
import type { ProfileHooks } from '#main/lib/permissions/hooks/profile-hooks.ts';
import { readAttachedImages } from './attached-images.ts';
import type { ManagedUploads } from './managed-image.ts';
import { buildMainSessionPromptFromParts } from './prompt-from-parts.ts';
import { buildTurnReminders } from './turn-reminders.ts';
import { buildMainSessionUserMessage } from './user-message.ts';

interface Means {
  /** What the organisation adds to the message. Fails when it may not be sent. */
  checkPrompt: ProfileHooks['checkPrompt'];
  workspaces: ManagedUploads;
  signal: AbortSignal;
}

/** A message of the user as the agent gets it, with all that is told beside it. */
export async function buildTurnMessage(
  params: TurnInputParams,
  { sessionId, cwd }: Pick<QueryRuntime, 'sessionId' | 'cwd'>,
  { checkPrompt, workspaces, signal }: Means,
): Promise<PromptMessage> {
  const { id, parts } = toUserMessage(params);
  const images = await readAttachedImages(parts, workspaces);
  const prompt = buildMainSessionPromptFromParts(params.prompt, parts);
  const context = await checkPrompt({ session_id: sessionId, cwd, prompt }, signal);
  return buildMainSessionUserMessage({
    sessionId,
    uuid: id,
    prompt,
    images,
    literalContext: [...buildTurnReminders(params), ...context].map(asReminder).join('\n'),
  });
}
