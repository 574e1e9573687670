import path from 'node:path';
import { readContainedFile } from '#main/lib/system/contained-files.ts';
import { fromFileUri } from '#main/lib/system/file-uri.ts';
import { isRecord, parseJson, toTrimmedText } from '#shared/json.ts';
import { listEntries } from '../foreign-data/files.ts';
import { type PresentedArtifact, toPresentedArtifact } from '../foreign-data/choose-placement.ts';
import type { HalvoArtifactIndex, Unchecked } from './halvo-format.ts';

const indexLimit = 4 * 1024 * 1024;

interface Session {
  id: string;
  name: string | null;
  cwd: string | null;
}

/** Reads which files were handed over in the sessions. Most of them have no such index. */
export async function readPresentedArtifacts(
  indexRoot: string,
  sessions: readonly Session[],
): Promise<Map<string, PresentedArtifact[]>> {
  const indexed = new Set((await listEntries(indexRoot)).map(({ name }) => name));
  const artifacts = new Map<string, PresentedArtifact[]>();
  for (const session of sessions) {
    const file = `${session.id}.json`;
    if (indexed.has(file)) artifacts.set(session.id, await readIndex(indexRoot, file, session));
  }
  return artifacts;
}

async function readIndex(
  indexRoot: string,
  file: string,
  { id, name, cwd }: Session,
): Promise<PresentedArtifact[]> {
  const content = await readContainedFile(indexRoot, file, indexLimit).catch(() => '');
  const index = parseJson(content.toString());
  const { artifacts }: Unchecked<HalvoArtifactIndex> = isRecord(index) ? index : {};
  return (Array.isArray(artifacts) ? artifacts : []).filter(isRecord).flatMap((artifact) => {
    const sourcePath = toAbsolutePath(toTrimmedText(artifact.uri));
    if (sourcePath === null) return [];
    const fileName = toTrimmedText(artifact.name) || undefined;
    return [toPresentedArtifact(name ?? id, cwd, sourcePath, fileName)];
  });
}

function toAbsolutePath(location: string): string | null {
  const file = artifactUriToAbsolutePath(location) ?? location;
  return path.isAbsolute(file) ? path.resolve(file) : null;
}

/** Returns null for anything but a "file:" URI of an absolute path. */
export function artifactUriToAbsolutePath(
  uri: string,
  platform: string = process.platform,
): string | null {
  const text = uri.trim();
  if (!URL.canParse(text) || new URL(text).protocol !== 'file:') return null;
  const file = fromFileUri(text, platform);
  const paths = platform === 'win32' ? path.win32 : path.posix;
  return paths.isAbsolute(file) ? file : null;
}
