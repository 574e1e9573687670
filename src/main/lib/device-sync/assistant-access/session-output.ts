import { lstat, readdir, realpath } from 'node:fs/promises';
import path from 'node:path';
import { resolveClaimSourcePath } from '#main/lib/system/claim-files/source-root.ts';
import type { SessionOutput, SessionOutputProvider } from '../session-sdk/api.ts';
import { PersonalAssistantError } from '../session-sdk/errors.ts';
import { findSessionChat, readWorkspaceRoot } from '../mobile-remote/session-rows.ts';
import { readSessionOutputDirectory } from '../mobile-remote/workspace-ids.ts';

type Listing = Omit<SessionOutput, 'sessionId'>;

export const sessionOutputProvider: SessionOutputProvider = {
  getSessionOutput: async ({ sessionId }) => ({
    sessionId,
    ...(await readSessionOutput(sessionId)),
  }),
};

/** Lists the results of a task: the files in its output folder or, without one, in the folder that it works in. */
async function readSessionOutput(sessionId: string): Promise<Listing> {
  const directory = requireDirectory(sessionId);
  const listing = await readOutputDirectory(directory);
  if (requireDirectory(sessionId) === directory) return listing;
  throw new PersonalAssistantError('RESULT_UNAVAILABLE', 'the folder of the task has changed');
}

function requireDirectory(sessionId: string): string {
  if (!findSessionChat(sessionId)) throw new PersonalAssistantError('SESSION_NOT_FOUND');
  return readSessionOutputDirectory(sessionId) ?? readWorkspaceRoot(sessionId);
}

/** Lists the entries of a folder, but not those below them. It never follows a link. */
export async function readOutputDirectory(directory: string): Promise<Listing> {
  const degraded = new Set<string>();
  const files: Listing['files'] = [];
  try {
    await assertNoLink(directory);
    for (const name of (await readdir(directory)).toSorted()) {
      const found = await lstat(path.join(directory, name)).catch(() => undefined);
      if (found?.isSymbolicLink()) degraded.add('output_symlink_skipped');
      // Other systems cannot have such names, so other devices refuse them.
      else if (!found || /[\\:]/.test(name)) degraded.add('output_entry_unavailable');
      else if (found.isFile() || found.isDirectory()) {
        files.push({
          relativePath: name,
          type: found.isFile() ? 'file' : 'directory',
          ...(found.isFile() && { sizeBytes: found.size }),
          updatedAt: Math.max(0, Math.trunc(found.mtimeMs)),
        });
      }
    }
    await assertNoLink(directory);
  } catch {
    return { files: [], degraded: ['output_unavailable'] };
  }
  return { files, degraded: Array.from(degraded).toSorted() };
}

async function assertNoLink(directory: string): Promise<void> {
  const isPlain = (await lstat(directory)).isDirectory();
  // The user's home folder may be a link.
  const expected = path.resolve(resolveClaimSourcePath(directory));
  if (!isPlain || (await realpath(directory)) !== expected) {
    throw new Error('The folder is reached through a link');
  }
}
