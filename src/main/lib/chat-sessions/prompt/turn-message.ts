import type { QueryRuntime } from '#main/lib/agent-engines/main-session/query-runtime.ts';
import { getProfileAgentRuntime } from '#main/lib/agent-engines/profile-runtime/profile-runtime-hooks.ts';
import type { TurnInputParams } from '#main/lib/data/turn-inputs/turn-input.ts';
import { toUserMessage } from '#main/lib/data/turn-inputs/user-message.ts';
import type { PromptMessage } from '#platform/agent-sdk/options.ts';
import { asReminder } from '#platform/agent-sdk/reminder.ts';
import type { ContentImage } from '#shared/messages/media-parts.ts';
import type { ProfileHooks } from '#main/lib/permissions/hooks/profile-hooks.ts';
import { embedUrlImages, readAttachedImages } from './attached-images.ts';
import type { ManagedUploads } from './managed-image.ts';
import { buildMainSessionPromptFromParts } from './prompt-from-parts.ts';
import { expandProfileReferences } from './reference-mentions.ts';
import { buildTurnReminders } from './turn-reminders.ts';
import { buildMainSessionUserMessage } from './user-message.ts';

interface Deps {
  /** Returns the organisation's additional context. Throws if the message may not be sent. */
  checkPrompt: ProfileHooks['checkPrompt'];
  workspaces: ManagedUploads;
  signal: AbortSignal;
  /** Images that the host adds for the agent only. */
  contextImages?: readonly ContentImage[];
}

/** Builds the agent's message from a turn's input, with its images and reminders. */
export async function buildTurnMessage(
  params: TurnInputParams,
  { sessionId, cwd }: Pick<QueryRuntime, 'sessionId' | 'cwd'>,
  { checkPrompt, workspaces, signal, contextImages = [] }: Deps,
): Promise<PromptMessage> {
  const { id, parts } = toUserMessage(params);
  const images = await readAttachedImages(parts, workspaces);
  const prompt = buildMainSessionPromptFromParts(params.prompt, parts);
  const context = await checkPrompt({ session_id: sessionId, cwd, prompt }, signal);
  const built = buildMainSessionUserMessage({
    sessionId,
    uuid: id,
    prompt: await expandProfileReferences(
      prompt,
      async (mention) =>
        (await getProfileAgentRuntime()?.resolveReference(
          params.chatId,
          params.subChatId,
          mention,
        )) ?? undefined,
    ),
    images: [
      ...images,
      ...contextImages.map(({ image_url: { url } }) => ({
        type: 'image' as const,
        source: { type: 'url' as const, url },
      })),
    ],
    contentImages: parts.filter((part) => part.type === 'image_url'),
    literalContext: [...buildTurnReminders(params, cwd), ...context].map(asReminder).join('\n'),
  });
  const content = await embedUrlImages(built.message.content, workspaces);
  return { ...built, message: { role: 'user', content } };
}
