import type { TurnInputParams } from '#main/lib/data/turn-inputs/turn-input.ts';
import type { ChatWorkspaces } from '#main/lib/data/workspaces/chat-workspaces.ts';
import type { UserMessagePart } from '#shared/messages/parts.ts';

export type UploadAdopter = Pick<ChatWorkspaces, 'adoptUpload' | 'removeDownload'>;

/**
 * Submits the message with copies of attachments that were stored elsewhere. While a task is being created, the composer
 * already stores files for the next one, but the message can still go to the first. A downloaded file stays until the
 * message is accepted, because the user may have to send it again.
 */
export async function submitWithOwnUploads<Result>(
  params: TurnInputParams,
  workspaces: UploadAdopter,
  submit: (adopted: TurnInputParams) => Promise<Result>,
): Promise<Result> {
  const { chatId, userMessageParts } = params;
  if (!userMessageParts) return submit(params);
  const replaced: string[] = [];
  const adopt = async (part: UserMessagePart): Promise<UserMessagePart> => {
    if (part.type !== 'data-file' && part.type !== 'data-image') return part;
    const { filePath, source } = part.data;
    // The user's own files stay where they are.
    if (filePath === undefined || source) return part;
    const own = await workspaces.adoptUpload(chatId, filePath);
    if (own === filePath) return part;
    replaced.push(filePath);
    return { ...part, data: { ...part.data, filePath: own } };
  };
  const adopted = { ...params, userMessageParts: await Promise.all(userMessageParts.map(adopt)) };
  const result = await submit(adopted);
  await Promise.all(replaced.map((file) => workspaces.removeDownload(file)));
  return result;
}
