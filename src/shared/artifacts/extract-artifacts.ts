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
import { findRemovedFiles } from './removed-files.ts';

export interface ExtractedArtifact {
  filePath: string;
  /** The user sees this path. */
  displayPath: string;
  name: string;
  /** "changed" means that the turn edited the text; the line counts are then set. */
  kind: 'changed' | 'file';
  /** "host-derived" means that the entry comes from the host's record of the file's content. */
  source: Finding['source'] | 'host-derived';
  additions?: number;
  deletions?: number;
  /** True if the file did not exist before the turn. */
  isNew: boolean;
  /** Relative to the root for presented files. */
  relativePath?: string;
  /** Artifacts with the same key are listed together under the group's name. */
  groupKey?: string;
  groupName?: string;
}

export interface ExtractionOptions extends PartReading {
  /** Empty if the root is unknown. */
  repoRoot: string;
  presentedRelativePathRoot?: string;
}

interface ReadMessage {
  role: string;
  parts: readonly MessagePart[];
}

/**
 * Returns the files that the assistant's messages created, changed, moved or presented, without accessing the
 * disk.
 */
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
        // Folders are not artifacts.
        if (!ARTIFACT_FILE_EXTENSION_PATTERN.test(finding.path)) continue;
      }
      const key = toComparableArtifactPath(finding.path);
      const known = files.get(key);
      files.set(key, known ? { ...known, isNew: known.isNew || finding.isNew } : finding);
      if (finding.change) changes.record(key, finding.change);
      if (finding.isPresented) presented.set(key, finding.path);
    }
    for (const key of Array.from(findRemovedFiles(parts), toComparableArtifactPath)) {
      files.delete(key);
      presented.delete(key);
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

/** Moves the artifacts at or below a path to its destination. */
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
