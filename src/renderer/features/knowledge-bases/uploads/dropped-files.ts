/**
 * Returns the dropped files and those in the dropped folders, with their paths. Call it in the drop event, after which
 * the data is gone.
 */
export async function listDroppedFiles({ items }: DataTransfer): Promise<File[]> {
  const dropped = Array.from(items, (item) => {
    const entry = item.webkitGetAsEntry();
    if (entry?.isDirectory) return listFolder(entry as FileSystemDirectoryEntry);
    const file = item.getAsFile();
    return Promise.resolve(file ? [file] : []);
  });
  return (await Promise.all(dropped)).flat();
}

async function listFolder(folder: FileSystemDirectoryEntry): Promise<File[]> {
  const reader = folder.createReader();
  const files: File[] = [];
  for (;;) {
    const entries = await new Promise<FileSystemEntry[]>((resolve, reject) => {
      reader.readEntries(resolve, reject);
    });
    // The browser returns them in several parts.
    if (entries.length === 0) return files;
    for (const entry of entries) {
      if (entry.isDirectory) files.push(...(await listFolder(entry as FileSystemDirectoryEntry)));
      else files.push(await readFile(entry as FileSystemFileEntry));
    }
  }
}

async function readFile(entry: FileSystemFileEntry): Promise<File> {
  const file = await new Promise<File>((resolve, reject) => entry.file(resolve, reject));
  // The browser sets the path only for files of a chosen folder.
  return Object.defineProperty(file, 'webkitRelativePath', { value: entry.fullPath.slice(1) });
}

/** A folder also brings what is in its hidden folders, such as ".git". */
export function isHidden({ name, webkitRelativePath }: File): boolean {
  return name.startsWith('.') || /\/\.[^/]/.test(webkitRelativePath);
}
