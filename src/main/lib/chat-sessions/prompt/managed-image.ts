import type { ChatWorkspaces } from '#main/lib/data/workspaces/chat-workspaces.ts';

export type ManagedUploads = Pick<
  ChatWorkspaces,
  'resolveManagedAttachmentSource' | 'resolveReadableChatUploadSource'
>;

/**
 * Where an image lies that the application keeps for a task. An agent can write there, so links that lead
 * elsewhere are not followed.
 */
export function resolveManagedImage(file: string, uploads: ManagedUploads): Promise<string> {
  const source = uploads.resolveManagedAttachmentSource(file);
  if (!source) throw new Error('Unmanaged image attachment path');
  return uploads.resolveReadableChatUploadSource(file, source.chatId);
}
