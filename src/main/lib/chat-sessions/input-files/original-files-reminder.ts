import type { chatWorkspaces } from '#main/lib/data/workspaces/chat-workspaces.ts';
import { isPathInside } from '#platform/system/path-inside.ts';
import type { TurnPrepareHook } from '../environment/turn-prepare.ts';
import { neutralizeHostTags } from '../prompt/host-tags.ts';
import { collectOriginalLocalFilePaths, resolveOriginalLocalFilePaths } from './original-paths.ts';

interface Deps {
  isEnabled: () => boolean;
  workspaces: Pick<typeof chatWorkspaces, 'getChatUploadsDirectoryById'>;
}

const heading =
  "These paths of the message are the user's originals, not copies. Change them only if the user asks for that:";

/** Returns the hook that tells the agent which files of a message are the user's own. */
export function createOriginalFilesHook({ isEnabled, workspaces }: Deps): TurnPrepareHook {
  return async ({ chatId, hasUserInput, parts, workspace }) => {
    const root = workspace?.roots.find(({ kind }) => kind === 'primary')?.path;
    // Literal text is never a mention, even if it looks like one.
    const mentioned = collectOriginalLocalFilePaths(
      parts.filter((part) => part.type !== 'text' || !part.literal),
    );
    if (!hasUserInput || !root || mentioned.size === 0 || !isEnabled()) return {};
    // Pasted and dropped files are copies too, although they have no resource path.
    const uploads = workspaces.getChatUploadsDirectoryById(chatId);
    const lines = [...resolveOriginalLocalFilePaths(mentioned, root, parts, chatId, workspaces)]
      .filter((file) => !isPathInside(uploads, file))
      .map((file) => `- ${JSON.stringify(file)}`);
    if (lines.length === 0) return {};
    return { reminderText: neutralizeHostTags([heading, ...lines].join('\n')) };
  };
}
