import type { TurnInputParams } from '#main/lib/data/turn-inputs/turn-input.ts';
import type { ChatWorkspaces } from '#main/lib/data/workspaces/chat-workspaces.ts';
import type { UserMessagePart } from '#shared/messages/parts.ts';

export type UploadAdopter = Pick<ChatWorkspaces, 'adoptUpload'>;

/**
 * Gives the message copies of attachments that were uploaded elsewhere. While a task is being created, the composer
 * already stores files for the next one, but the message can still go to the first.
 */
export async function adoptUploads(
  params: TurnInputParams,
  workspaces: UploadAdopter,
): Promise<TurnInputParams> {
  const { chatId, userMessageParts } = params;
  if (!userMessageParts) return params;
  const adopt = async (part: UserMessagePart): Promise<UserMessagePart> => {
    if (part.type !== 'data-file' && part.type !== 'data-image') return part;
    const { filePath, source } = part.data;
    // The user's own files stay where they are.
    if (filePath === undefined || source) return part;
    const own = await workspaces.adoptUpload(chatId, filePath);
    return own === filePath ? part : { ...part, data: { ...part.data, filePath: own } };
  };
  return { ...params, userMessageParts: await Promise.all(userMessageParts.map(adopt)) };
}
