export interface RelativeFile {
  file: File;
  /** The path below the chosen folder or archive, which names that folder first. */
  relativePath: string;
}

export interface FolderUploadEntry {
  file: File;
  /** The folders from the upload's root to the file. */
  folderSegments: string[];
  filePath: string;
}

/** Finds the place of each file below the upload's root. With `stripCommonRoot`, a folder that holds all is left out. */
export function buildFolderEntries(
  items: readonly (File | RelativeFile)[],
  stripCommonRoot: boolean,
): FolderUploadEntry[] {
  const located = items.map((item) => {
    const { file, relativePath } = item instanceof File ? locate(item) : item;
    return { file, segments: relativePath.split(/[/\\]/).filter(Boolean) };
  });
  const root = stripCommonRoot
    ? findCommonRoot(located.map(({ segments }) => segments))
    : undefined;
  return located.map(({ file, segments }) => {
    const own = root !== undefined && segments[0] === root ? segments.slice(1) : segments;
    if (own.length === 0 || own.includes('..')) throw new Error('Invalid folder file path');
    return { file, folderSegments: own.slice(0, -1), filePath: own.join('/') };
  });
}

function locate(file: File): RelativeFile {
  return { file, relativePath: file.webkitRelativePath || file.name };
}

function findCommonRoot(paths: readonly string[][]): string | undefined {
  const root = paths[0]?.[0];
  const isShared = paths.every((segments) => segments.length > 1 && segments[0] === root);
  return isShared ? root : undefined;
}
