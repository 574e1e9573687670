import { stat } from 'node:fs/promises';
import type { Dispose } from '#shared/async/disposable.ts';
import type { OpenResult, OpenTarget } from '#shared/files/file-actions.ts';

/** Somebody who may have changes that are not in a file yet, such as an editor. */
export interface FileHolder {
  /** Throws if the file has to be saved and released before another program opens it. */
  assertFree: (file: string) => Promise<void>;
  /** Saves and releases the file, and opens it in another program. Returns nothing if it does not hold the file. */
  handOver: (file: string, target: OpenTarget) => Promise<OpenResult | undefined>;
}

const holders = new Set<FileHolder>();

export function addFileHolder(holder: FileHolder): Dispose {
  holders.add(holder);
  return () => void holders.delete(holder);
}

/** Nobody holds folders and missing files. */
async function mayBeHeld(file: string): Promise<boolean> {
  if (holders.size === 0) return false;
  return stat(file).then(
    (stats) => stats.isFile(),
    () => false,
  );
}

export async function assertFileIsFree(file: string): Promise<void> {
  if (!(await mayBeHeld(file))) return;
  for (const holder of holders) await holder.assertFree(file);
}

/** Has the holder of a file open it in another program. Returns nothing if nobody holds it. */
export async function handOverHeldFile(
  file: string,
  target: OpenTarget,
): Promise<OpenResult | undefined> {
  if (!(await mayBeHeld(file))) return undefined;
  for (const holder of holders) {
    const result = await holder.handOver(file, target);
    if (result) return result;
  }
  return undefined;
}
