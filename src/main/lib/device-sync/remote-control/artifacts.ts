import { stat } from 'node:fs/promises';
import { getChatWithDetails } from '#main/lib/data/chats/read-chats.ts';
import { sessionHistoryService } from '#main/lib/data/session-history/session-history-service.ts';
import { getSubChatSessionInfo } from '#main/lib/data/session-history/sub-chat-session-info.ts';
import { authorizeExistingPath } from '#main/lib/data/workspaces/authorize-path.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { lookupMimeType } from '#main/lib/system/lookup-mime-type.ts';
import type { ExtractedArtifact } from '#shared/artifacts/extract-artifacts.ts';
import { errorMessage } from '#shared/errors.ts';
import { trackRcArtifactPreview } from './tracking.ts';
import { uploadArtifactFile, type WorkerTransport } from './worker-transport.ts';

const log = createCategoryLogger('RemoteControl');

/** A file of a conversation as remote clients see it. */
interface ArtifactEntry extends Pick<
  ExtractedArtifact,
  'displayPath' | 'name' | 'kind' | 'source' | 'isNew' | 'additions' | 'deletions' | 'relativePath'
> {
  path: string;
  group?: { key: string; name: string };
  mime?: string;
  /** In bytes. Missing if the file no longer exists. */
  size?: number;
  /** An ISO 8601 time. */
  modifiedAt?: string;
}

interface ArtifactSnapshot {
  artifacts: ArtifactEntry[];
  outputDirectory?: string;
}

export function mapExtractedToArtifactEntries(
  extracted: readonly ExtractedArtifact[],
): ArtifactEntry[] {
  return extracted.map((artifact) => {
    const { filePath: path, displayPath, name, kind, source, isNew } = artifact;
    const { additions, deletions, groupKey: key, groupName = '', relativePath } = artifact;
    const mime = lookupMimeType(path);
    return {
      path,
      displayPath,
      name,
      kind,
      source,
      isNew,
      ...(kind === 'changed' && { additions, deletions }),
      ...(key && { group: { key, name: groupName } }),
      ...(relativePath && { relativePath }),
      ...(mime && { mime }),
    };
  });
}

async function enrichArtifactStat(entry: ArtifactEntry): Promise<ArtifactEntry> {
  try {
    const { size, mtime } = await stat(entry.path);
    return { ...entry, size, modifiedAt: mtime.toISOString() };
  } catch {
    return entry;
  }
}

interface Directories {
  outputDirectory: string | null;
  /** Remote clients get files from these only. */
  allowed: string[];
}

function readDirectories(subChatId: string, cwd: string): Directories | undefined {
  const info = getSubChatSessionInfo(subChatId);
  const chat = info && getChatWithDetails(info.chatId);
  if (!chat) return undefined;
  const { outputDirectory, additionalDirectories } = chat;
  const allowed = [outputDirectory, ...additionalDirectories].filter(
    (directory): directory is string => Boolean(directory),
  );
  return { outputDirectory, allowed: allowed.length > 0 ? allowed : [cwd] };
}

/** Returns the files that the conversation has made, or undefined if they cannot be listed. */
export async function computeRcArtifactSnapshot(
  subChatId: string,
  cwd: string,
): Promise<ArtifactSnapshot | undefined> {
  try {
    const directories = readDirectories(subChatId, cwd);
    if (!directories) return undefined;
    const { artifacts } = sessionHistoryService.readRemoteArtifactProjection({
      subChatId,
      cwd,
      allowedDirectories: directories.allowed,
    });
    const entries = await Promise.all(
      mapExtractedToArtifactEntries(artifacts).map(enrichArtifactStat),
    );
    const { outputDirectory } = directories;
    return { artifacts: entries, ...(outputDirectory && { outputDirectory }) };
  } catch (error) {
    log.debug('computeRcArtifactSnapshot failed', { subChatId, error: errorMessage(error) });
    return undefined;
  }
}

interface Session {
  sessionId: string;
  subChatId: string;
  cwd: string;
  transport: Pick<
    WorkerTransport,
    'requestArtifactUpload' | 'putPresigned' | 'completeArtifactUpload'
  >;
}

/** Uploads a file for the remote client. Throws unless the conversation has made it and it lies in its directories. */
export async function prepareArtifact(
  { sessionId, subChatId, cwd, transport }: Session,
  path: unknown,
): Promise<{ artifact_id: string }> {
  const snapshot = await computeRcArtifactSnapshot(subChatId, cwd);
  const entry = snapshot?.artifacts.find((artifact) => artifact.path === path);
  const { displayPath, kind, size, mime } = entry ?? {};
  const asked = typeof path === 'string' ? path : undefined;
  const record = { sessionId, subChatId, path: asked, displayPath, kind, size, mime };
  try {
    if (!entry) throw new Error('artifact_not_found');
    const { outputDirectory, allowed = [] } = readDirectories(subChatId, cwd) ?? {};
    // A link in a directory can lead anywhere.
    const roots = [cwd, outputDirectory ?? cwd, ...allowed];
    const artifactId = await uploadArtifactFile(
      transport,
      await authorizeExistingPath(entry.path, roots),
    );
    trackRcArtifactPreview({ ...record, result: 'success', artifactId });
    return { artifact_id: artifactId };
  } catch (error) {
    trackRcArtifactPreview({ ...record, result: 'failed', failReason: errorMessage(error) });
    throw error;
  }
}
