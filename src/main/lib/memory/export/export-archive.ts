import { randomUUID } from 'node:crypto';
import { createWriteStream, existsSync } from 'node:fs';
import { rm, stat } from 'node:fs/promises';
import path from 'node:path';
import { pipeline } from 'node:stream/promises';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { assertIdentityFileAccess } from '#main/lib/data/workspaces/identity-file-access.ts';
import { renameWithRetry } from '#platform/system/rename-retry.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { getAwarenessDir, getLocalMemoryDirectory } from '../store/awareness-paths.ts';
import { AwarenessIdentityContext } from '../store/identity-context.ts';
import { readContents } from './read-contents.ts';

interface ExportRequest {
  /** The identity for which the user chose the file. */
  confirmedScope: LocalIdentityScope;
  savePath: string;
  agentName?: string;
}

/**
 * Writes an agent's persona, instructions and memory into a zip archive. If it fails, or if the identity changes
 * meanwhile, an existing file at the path stays as it was.
 */
export function exportAwarenessArchive({
  confirmedScope,
  savePath,
  agentName,
}: ExportRequest): Promise<{ success: true; path: string; sizeBytes: number }> {
  return runWithChatIdentityScope(confirmedScope, async () => {
    const identity = new AwarenessIdentityContext();
    identity.assertCurrent();
    const awarenessDir = getAwarenessDir(agentName);
    assertAccess(savePath);
    assertAccess(awarenessDir);
    const entries = await readContents(awarenessDir, getLocalMemoryDirectory(agentName));
    const { default: yazl } = await import('yazl');
    const zip = new yazl.ZipFile();
    for (const { name, bytes } of entries) zip.addBuffer(bytes, name, { compressionLevel: 6 });
    zip.end();
    const temporary = path.join(path.dirname(savePath), `.awareness-export-${randomUUID()}.tmp`);
    try {
      const file = createWriteStream(temporary, { flags: 'wx', mode: 0o600, flush: true });
      await pipeline(zip.outputStream, file);
      identity.assertCurrent();
      assertAccess(savePath);
      await renameWithRetry(temporary, savePath);
      return { success: true as const, path: savePath, sizeBytes: (await stat(savePath)).size };
    } finally {
      await rm(temporary, { force: true });
    }
  });
}

/** Only what exists has an owner, so a new file is judged by its directory. */
function assertAccess(file: string): void {
  const existing = existsSync(file) ? file : path.dirname(file);
  if (existing === file || existsSync(existing)) assertIdentityFileAccess(existing);
}
