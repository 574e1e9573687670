import { safeDeleteToolName } from '#shared/mcp/tool-names.ts';

export interface FileDeletionRequest {
  cwd: string;
  platform: NodeJS.Platform;
  /** True if shell commands run in the sandbox. */
  isVzxMode?: boolean;
  /** True if the session works inside the local virtual machine. */
  isVmMode?: boolean;
  /** Undefined if the security settings have no say in deletions. */
  fileDeleteProtectionEnabled?: boolean;
}

const trashCommands: Partial<Record<NodeJS.Platform, string>> = {
  darwin: '"mv -n" into "~/.Trash/"',
  win32: '"SendToRecycleBin" through "powershell.exe"',
};

/** Returns the sentence that tells the model how to delete files. It begins with a space. */
export function buildFileDeletionInstruction(
  request: FileDeletionRequest,
  vmWorkspacePath: string,
): string {
  const { cwd, platform, isVmMode, isVzxMode, fileDeleteProtectionEnabled } = request;
  if (isVmMode) {
    return ` To delete a file, use \`Bash\` to create a ".trash" directory under ${vmWorkspacePath}, move the file there with "mv -n", and tell the user where to find it.`;
  }
  const command = trashCommands[platform] ?? '"gio trash"';
  if (fileDeleteProtectionEnabled === false) {
    return ` Never delete a file for good: move exactly the requested targets to the trash, with ${command}. If you may not do that, explain the limitation and ask the user to move them to the Trash or Recycle Bin by hand.`;
  }
  if (fileDeleteProtectionEnabled || isVzxMode) {
    return ` Delete files only with the tool \`${safeDeleteToolName}\` and their full host-native paths: it moves them to the user's Trash or Recycle Bin.`;
  }
  return ` To delete a file, move it to the system trash with ${command}; as a last resort move it into ".trash" under ${cwd} and tell the user.`;
}
