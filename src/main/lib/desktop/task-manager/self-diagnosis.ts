import { existsSync, mkdirSync } from 'node:fs';
import path from 'node:path';
import { rejectInLocalIdentityPhase1A } from '#main/auth/identity/phase-restriction.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';

export class DebugChatNotFoundError extends CodedError {
  constructor(chatId: string) {
    super('DEBUG_CHAT_NOT_FOUND', { details: { kind: 'debug', chatId } });
  }
}

export class DebugOpenPathError extends CodedError {
  readonly path: string;

  constructor(folder: string, reason: string) {
    super('DEBUG_OPEN_PATH_FAILED', { message: reason, details: { kind: 'debug', reason } });
    this.path = folder;
  }
}

interface ProjectDataDeps {
  /** Returns null for an unknown chat. */
  readChat: (chatId: string) => { worktreePath: string | null; workspacePath: string } | null;
  agentHome: string;
  openPath: (folder: string) => Promise<void>;
  assertAllowed?: () => void;
}

/** Opens the folder in which the engine keeps a chat's data, or the folder above if there is none yet. */
export async function openDebugProjectDataDir(
  chatId: string,
  deps: ProjectDataDeps,
): Promise<{ success: true; path: string; fallback: boolean }> {
  const { readChat, agentHome, openPath } = deps;
  const { assertAllowed = () => rejectInLocalIdentityPhase1A('debug.openProjectDataDir') } = deps;
  assertAllowed();
  const chat = readChat(chatId);
  if (!chat) throw new DebugChatNotFoundError(chatId);
  const name = (chat.worktreePath ?? chat.workspacePath).replaceAll(/[^A-Za-z0-9]/g, '-');
  const projects = path.join(agentHome, 'projects');
  const own = path.join(projects, name);
  const fallback = !existsSync(own);
  if (fallback) mkdirSync(projects, { recursive: true });
  const folder = fallback ? projects : own;
  try {
    await openPath(folder);
  } catch (error) {
    throw new DebugOpenPathError(folder, errorMessage(error));
  }
  return { success: true, path: folder, fallback };
}

const logLabels = [
  'app-session-log',
  'app-log',
  'cli-project',
  'cli-workspace',
  'cli-projectless-task-folder',
] as const;

export type LogLabel = (typeof logLabels)[number];

/** Returns the existing folders that help to explain a failure, each once. */
export function getSelfHealLogCandidates(
  lookups: Readonly<Record<LogLabel, () => string | null>>,
): { label: LogLabel; path: string }[] {
  const seen = new Set<string>();
  return logLabels.flatMap((label) => {
    try {
      const folder = lookups[label]();
      if (!folder || !existsSync(folder)) return [];
      const normalized = path.resolve(folder);
      if (seen.has(normalized)) return [];
      seen.add(normalized);
      return { label, path: folder };
    } catch {
      // A folder that cannot be determined has nothing to show.
      return [];
    }
  });
}
