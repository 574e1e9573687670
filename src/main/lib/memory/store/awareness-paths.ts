import path from 'node:path';
import { getChatIdentityScope } from '#main/auth/identity/scope.ts';
import { pathManager } from '#main/lib/data/paths/path-manager.ts';
import { CodedError } from '#shared/errors.ts';
import { AWARENESS_RELATIVE_DIR } from '#shared/memory/memory-files.ts';
import { cloudMemory } from '../cloud-memory.ts';

export const DEFAULT_AGENT_NAME = 'default';

const agentName = /^[a-zA-Z0-9][\w-]{0,63}$/;

/** Returns the directory that holds all memory of the current identity. */
export function getAwarenessRootDir(): string {
  return pathManager.getSdkResourceDir(AWARENESS_RELATIVE_DIR, getChatIdentityScope()?.identityKey);
}

/** Returns the directory of an agent's persona and instructions. */
export function getAwarenessDir(agent = DEFAULT_AGENT_NAME): string {
  if (!agentName.test(agent)) throw new CodedError('INVALID_INPUT');
  return path.join(getAwarenessRootDir(), agent);
}

/** Returns the directory of an agent's `MEMORY.md`, `USER.md` and daily notes. */
export function getLocalMemoryDirectory(agent = DEFAULT_AGENT_NAME): string {
  return cloudMemory.rolloutDirectories.get(agent) ?? getAwarenessDir(agent);
}

/** Returns the file with the importance and the age of every entry. */
export function getMetaFilePath(agent = DEFAULT_AGENT_NAME): string {
  return path.join(getAwarenessDir(agent), '.memory-meta.json');
}
