import { realpath, stat } from 'node:fs/promises';
import path from 'node:path';
import { assertLocalIdentityScope, runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { getChatWithDetails, getSubChatById } from '#main/lib/data/chats/read-chats.ts';
import { getDesktopControlSession } from '#main/lib/data/chats/sub-chat-sessions.ts';
import { createLocalProject, listLocalProjects } from '#main/lib/data/projects/local-projects.ts';
import { normalizeRootPaths } from '#main/lib/data/projects/project-folders.ts';
import { getLocalProject } from '#main/lib/data/projects/project-records.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { MAX_PROJECT_ROOT_PATHS, newProjectSchema } from '#shared/sidebar/project-records.ts';
import { DesktopControlError } from '../desktop-control-error.ts';

/** The modes in which a session can open, such as one for slides. The area that has them registers them. */
export interface WorkspaceModes {
  getWorkspaceModeById: (id: string) => { hidden?: boolean } | undefined;
  isWorkspaceModeAvailableInRegistry: (id: string, isHidden: boolean) => boolean;
}

interface LocalProjectInput {
  localProjectId?: string;
  projectName?: string;
  workingDirectories?: readonly string[];
}

interface ResolvedProject {
  id: string;
  name: string;
  directories: string[];
}

/** Returns a live session of the current identity with its task and its working directory. Throws for any other. */
export function requireSession(sessionId: string) {
  const subChat = getSubChatById(sessionId);
  if (!subChat || !getDesktopControlSession(sessionId)) {
    const message = 'Desktop session is missing, archived or deleted';
    throw new DesktopControlError('SESSION_NOT_FOUND', message);
  }
  const chat = getChatWithDetails(subChat.chatId);
  if (!chat) throw new DesktopControlError('SESSION_NOT_FOUND', 'Desktop session is missing');
  const directory = chat.worktreePath ?? chat.project?.path;
  if (!directory) {
    const message = 'Desktop task has no workspace';
    throw new DesktopControlError('SESSION_WORKSPACE_MISSING', message);
  }
  return { subChat, chat, directory };
}

/** Returns the real paths of existing directories, without duplicates. */
export async function resolveDesktopWorkingDirectories(
  paths: readonly string[],
): Promise<string[]> {
  for (const directory of paths) {
    if (path.isAbsolute(directory.trim()) && !directory.includes('\0')) continue;
    const message = `Working directory must be absolute: ${directory}`;
    throw new DesktopControlError('ROOT_PATH_INVALID', message);
  }
  if (
    new Set(paths.map((directory) => path.resolve(directory.trim()))).size > MAX_PROJECT_ROOT_PATHS
  ) {
    const message = `At most ${MAX_PROJECT_ROOT_PATHS} working directories are supported`;
    throw new DesktopControlError('ROOT_PATH_LIMIT_EXCEEDED', message);
  }
  return Promise.all(normalizeRootPaths(paths).map(resolveDirectory));
}

async function resolveDirectory(directory: string): Promise<string> {
  try {
    const real = await realpath(directory);
    if ((await stat(real)).isDirectory()) return real;
  } catch {
    // Whatever the reason, the directory cannot be used.
  }
  const message = `Working directory is unavailable: ${directory}`;
  throw new DesktopControlError('WORKING_DIRECTORY_UNAVAILABLE', message);
}

export function resolveControlWorkspaceMode(
  modeId: string,
  modes: WorkspaceModes | undefined,
): string {
  const mode = modes?.getWorkspaceModeById(modeId);
  if (!mode || mode.hidden) {
    const message = `Unknown or hidden workspace mode: ${modeId}`;
    throw new DesktopControlError('INVALID_INPUT', message);
  }
  if (!modes?.isWorkspaceModeAvailableInRegistry(modeId, false)) {
    const message = `Workspace mode is not available: ${modeId}`;
    throw new DesktopControlError('MODE_NOT_AVAILABLE', message);
  }
  return modeId;
}

/** Returns the project that the input names, or one with the same name and directories, or else a new one. */
export function resolveDesktopLocalProject(
  input: LocalProjectInput,
  scope: LocalIdentityScope,
  assertCurrent: () => void,
): Promise<ResolvedProject> {
  return runWithChatIdentityScope(scope, async () => {
    const { localProjectId, projectName, workingDirectories = [] } = input;
    if (localProjectId) {
      const project = getLocalProject(localProjectId);
      if (!project)
        throw new DesktopControlError('PROJECT_NOT_FOUND', 'Local project was not found');
      const directories = await resolveDesktopWorkingDirectories(project.rootPaths);
      return { id: project.id, name: project.name, directories };
    }
    const name = projectName?.trim();
    if (!name) {
      const message = 'project_name is required for a new local project';
      throw new DesktopControlError('INVALID_INPUT', message);
    }
    const directories = await resolveDesktopWorkingDirectories(workingDirectories);
    assertCurrent();
    assertLocalIdentityScope(scope);
    const known = listLocalProjects().items.find(
      (project) => project.name === name && isSameSet(project.rootPaths, directories),
    );
    const project = known ?? createProject(name, directories);
    return { id: project.id, name: project.name, directories };
  });
}

function createProject(name: string, rootPaths: string[]) {
  return createLocalProject(newProjectSchema.parse({ name, rootPaths })).project;
}

function isSameSet(some: readonly string[], others: readonly string[]): boolean {
  return some.length === others.length && some.every((item) => others.includes(item));
}
