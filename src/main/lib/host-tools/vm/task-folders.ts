import { existsSync } from 'node:fs';
import { readChatDirectories } from '#main/lib/data/workspaces/chat-directories.ts';
import { activeSkillDirectoryStore } from '#main/lib/extensions/skills/active-skill-directories.ts';
import { type ChatWorkspaces, chatWorkspaces } from '#main/lib/data/workspaces/chat-workspaces.ts';
import { getVmMountPath, translateHostToVm } from './vm-paths.ts';

interface VmTaskFolders {
  /** Mounted inside the task's working directory, by their base names. */
  additionalDirectories: string[];
  /** The task's attachments. Their mount is separate, so that it hides no folder of the user's with the same name. */
  attachments?: string;
}

/**
 * Returns the folders that the virtual machine mounts for a task besides its working directory. Missing ones are left
 * out, because they would make the whole mount fail.
 */
export function readVmTaskFolders(
  chatId: string,
  workspaces: Pick<ChatWorkspaces, 'getChatUploadsDirectoryById'> = chatWorkspaces,
): VmTaskFolders {
  const {
    worktreePath,
    outputDirectory,
    additionalDirectories = [],
  } = readChatDirectories(chatId) ?? {};
  const folders = [outputDirectory, ...additionalDirectories].filter(
    (folder): folder is string => folder !== worktreePath && existsSync(folder ?? ''),
  );
  const attachments = workspaces.getChatUploadsDirectoryById(chatId);
  return {
    additionalDirectories: [...new Set(folders)],
    ...(existsSync(attachments) && { attachments }),
  };
}

/** Returns what the virtual machine mounts for a conversation besides the task's working directory. */
export function readVmMounts(
  chatId: string,
  subChatId: string,
): { additionalDirectories: string[]; readOnlyDirectories: string[] } {
  const { additionalDirectories, attachments } = readVmTaskFolders(chatId);
  const skills = activeSkillDirectoryStore.getDirectories(subChatId);
  return {
    additionalDirectories,
    readOnlyDirectories: attachments ? [attachments, ...skills] : [...skills],
  };
}

/** Returns where the virtual machine has a folder, or undefined if it does not mount it for the task. */
export function findVmMount(
  folder: string,
  workspace: string,
  { additionalDirectories, attachments }: VmTaskFolders,
): string | undefined {
  if (folder === attachments) return getVmMountPath(folder);
  return translateHostToVm(folder, workspace, additionalDirectories);
}

/** Says where the agent's commands find a task's folders in the virtual machine. */
export function readVmPaths(
  chatId: string,
  workspace: string,
  workspaces?: Pick<ChatWorkspaces, 'getChatUploadsDirectoryById'>,
) {
  const folders = readVmTaskFolders(chatId, workspaces);
  return {
    findMount: (folder: string) => findVmMount(folder, workspace, folders),
    readOnlyDirectory: folders.attachments,
  };
}
