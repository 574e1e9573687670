import { realpath } from 'node:fs/promises';
import path from 'node:path';
import { sessionMemoryPath } from '#main/lib/data/chats/chat-records.ts';
import { prepared } from '#main/lib/data/db/database.ts';
import { getDeviceUserDataDir, getDevizovevDir } from '#main/lib/data/paths/path-manager.ts';
import { getWorkspaceCwdByChatId } from '#main/lib/data/workspaces/chat-directories.ts';
import { assertIdentityFileAccess } from '#main/lib/data/workspaces/identity-file-access.ts';
import { readSmallFile } from '#main/lib/system/read-small-file.ts';
import { listTranscriptProjectDirectoryCandidates } from '#platform/agent-sdk/session/transcript-paths.ts';
import { isPathInside } from '#platform/system/path-inside.ts';
import type { Task, TaskCaller } from './task-caller.ts';

export const SESSION_MEMORY_MAX_BYTES = 32 * 1024;

interface DataRoots {
  userData: string;
  agentHome: string;
}

interface SessionMemoryLocation {
  root: string;
  relativePath: string;
  inHostSession: boolean;
}

/** Returns the summary that an engine keeps of a conversation, if there is a safe one. Never throws. */
export async function readSessionMemory(
  task: Task,
  { signal, isConfined }: Pick<TaskCaller, 'signal' | 'isConfined'>,
  roots?: DataRoots,
): Promise<string | undefined> {
  const file = sessionMemoryPath.read(task.subChat);
  // The summary can repeat what the agent has remembered about the owner, which is not for guests.
  if (file === undefined || isConfined) return undefined;
  try {
    const dataRoots = roots ?? { userData: getDeviceUserDataDir(), agentHome: getDevizovevDir() };
    const location = resolveSessionMemoryLocation(task, file, dataRoots);
    if (!location) return undefined;
    const [root, target] = await Promise.all([realpath(location.root), realpath(file)]);
    if (path.relative(root, target) !== location.relativePath || signal.aborted) return undefined;
    if (location.inHostSession) assertIdentityFileAccess(target, 'local-artifact');
    return await readSmallFile(target, SESSION_MEMORY_MAX_BYTES);
  } catch {
    // The summary is an extra: the task's details are complete without it.
    return undefined;
  }
}

/** An engine reports the path, so it counts only where this conversation's own summary belongs. */
function resolveSessionMemoryLocation(
  { chat, subChat }: Task,
  file: string,
  { userData, agentHome }: DataRoots,
): SessionMemoryLocation | undefined {
  if (!path.isAbsolute(file) || path.basename(file) !== 'summary.md') return undefined;
  const { id, sessionId } = subChat;
  const isPlainName = path.basename(id) === id && id !== '.' && id !== '..';
  if (isPlainName && isPathInside(path.join(userData, 'devizovev-sessions', id), file)) {
    return { root: userData, relativePath: path.relative(userData, file), inHostSession: true };
  }
  const workspace = getWorkspaceCwdByChatId(chat.id);
  if (!workspace || !sessionId || !/^[a-zA-Z0-9-]+$/.test(sessionId)) return undefined;
  const relativePath = path.relative(agentHome, file);
  const isOwn = listTranscriptProjectDirectoryCandidates(workspace).some(
    (project) =>
      relativePath === path.join('projects', project, sessionId, 'session-memory', 'summary.md'),
  );
  const other = prepared('SELECT 1 FROM sub_chats WHERE session_id = $sessionId AND id <> $id');
  if (!isOwn || other.get({ sessionId, id })) return undefined;
  return { root: agentHome, relativePath, inHostSession: false };
}
