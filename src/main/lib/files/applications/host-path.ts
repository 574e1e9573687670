import path from 'node:path';
import type { Dispose } from '#shared/async/disposable.ts';
import type { ConversationFile } from '#shared/files/file-records.ts';

export interface ChatFileContext {
  worktreePath: string;
  outputDirectory?: string | null;
  additionalDirectories: readonly string[];
}

type HostPathResolver = (file: ConversationFile) => string | null;

let resolver: HostPathResolver | undefined;

/** Called by the virtual machine, whose agents name files by their paths there. */
export function provideHostPathResolver(next: HostPathResolver): Dispose {
  resolver = next;
  return () => {
    if (resolver === next) resolver = undefined;
  };
}

/** Returns the path on this computer of a file that a conversation names. */
export function toHostPath(file: ConversationFile): string {
  return resolver?.(file) ?? file.path;
}

/** Returns the path on this computer for one that an agent named, or null if it has none or several. */
export function resolveHostPath(
  file: string,
  context: ChatFileContext,
  executionEnv: string,
  getVmMountPath?: (worktreePath: string) => string,
): string | null {
  if (!/^\/(?:sessions|accounts)\//.test(file)) return path.isAbsolute(file) ? file : null;
  const { worktreePath, outputDirectory, additionalDirectories } = context;
  const mount = executionEnv === 'vm' ? getVmMountPath?.(worktreePath) : undefined;
  if (!mount || !file.startsWith(`${mount}/`)) return null;
  const segments = file.slice(mount.length + 1).split('/');
  if (segments.some((segment) => /^\.{0,2}$|\\/.test(segment))) return null;
  const [root, ...others] = [...new Set([outputDirectory, ...additionalDirectories])].filter(
    (folder) => folder && folder !== worktreePath && path.basename(folder) === segments[0],
  );
  if (others.length > 0) return null;
  return root ? path.join(root, ...segments.slice(1)) : path.join(worktreePath, ...segments);
}
