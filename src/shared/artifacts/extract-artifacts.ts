import { fileNameOf } from '#shared/files/file-name.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import {
  getArtifactRelativePath,
  getDisplayPath,
  isAbsoluteArtifactPath,
  toComparableArtifactPath,
} from './artifact-paths.ts';
import { ContentChanges } from './content-changes.ts';
import { type Finding, findInPart, type PartReading } from './part-findings.ts';
import { ARTIFACT_FILE_EXTENSION_PATTERN } from './shell-results.ts';

export interface ExtractedArtifact {
  filePath: string;
  /** As people see it. */
  displayPath: string;
  name: string;
  /** "changed": the turn has edited its text, and the counts say how much. */
  kind: 'changed' | 'file';
  /** "host-derived": from our own record of what the text was and is. */
  source: Finding['source'] | 'host-derived';
  additions?: number;
  deletions?: number;
  /** It was not there before. */
  isNew: boolean;
  /** From the folder against which presented files are named. */
  relativePath?: string;
}

export interface ExtractionOptions extends PartReading {
  /** Empty when it is not known. */
  repoRoot: string;
  presentedRelativePathRoot?: string;
}

interface ReadMessage {
  role: string;
  parts: readonly MessagePart[];
}

/** The files that the assistant's messages have made, changed, moved and presented, without a look at the disk. */
export function extractArtifacts(messages: Iterable<ReadMessage>, options: ExtractionOptions) {
  const { repoRoot, presentedRelativePathRoot: presentedRoot } = options;
  const changes = new ContentChanges();
  const files = new Map<string, Finding>();
  const presented = new Map<string, string>();
  for (const { role, parts } of messages) {
    if (role !== 'assistant') continue;
    for (const finding of parts.flatMap((part) => findInPart(part, options))) {
      if (!isAbsoluteArtifactPath(finding.path)) continue;
      if (finding.movedFrom) {
        move(files, changes, finding.movedFrom, finding.path);
        // A folder is no artifact itself.
        if (!ARTIFACT_FILE_EXTENSION_PATTERN.test(finding.path)) continue;
      }
      const key = toComparableArtifactPath(finding.path);
      const known = files.get(key);
      files.set(key, known ? { ...known, isNew: known.isNew || finding.isNew } : finding);
      if (finding.change) changes.record(key, finding.change);
      if (finding.isPresented) presented.set(key, finding.path);
    }
  }
  const artifacts = Array.from(
    files,
    ([key, { path, source, isNew = false }]): ExtractedArtifact => {
      const counts = changes.count(key);
      const relativePath = presentedRoot && getArtifactRelativePath(path, presentedRoot);
      return {
        filePath: path,
        displayPath: getDisplayPath(path, repoRoot),
        name: fileNameOf(path),
        ...(counts
          ? { kind: 'changed', source: 'host-derived', ...counts }
          : { kind: 'file', source }),
        isNew,
        ...(relativePath && { relativePath }),
      };
    },
  );
  const presentedPaths = [...presented.values()];
  return {
    artifacts,
    presentations: presentedPaths.map((filePath) => ({ filePath })),
    presentedPaths,
  };
}

/** What lay there, and below it, goes along. */
function move(
  files: Map<string, Finding>,
  changes: ContentChanges,
  source: string,
  target: string,
): void {
  for (const [key, finding] of Array.from(files)) {
    const below = getArtifactRelativePath(finding.path, source);
    if (below === null) continue;
    const path = key === toComparableArtifactPath(source) ? target : `${target}/${below}`;
    const next = toComparableArtifactPath(path);
    files.delete(key);
    files.set(next, { ...finding, path });
    changes.move(key, next);
  }
}
