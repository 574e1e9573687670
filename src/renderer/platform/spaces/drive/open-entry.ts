import type { DriveEntry } from '#shared/spaces/drive.ts';
import type { SpaceDriveContext } from '#shared/spaces/route-request.ts';

interface Deps {
  drive: { stat: (context: SpaceDriveContext, path: string) => Promise<DriveEntry> };
  /** Saves a copy of a file where the user chooses. */
  save: (context: SpaceDriveContext, id: string) => Promise<void>;
  /** Opens an address in the system's browser. */
  openExternal: (url: string) => Promise<void>;
}

/** Opens a file or link of a drive, in the application through `preview`, or outside of it. */
export async function openSpaceDriveEntry(
  { drive, save, openExternal }: Deps,
  context: SpaceDriveContext,
  entry: DriveEntry,
  isOutside: boolean,
  preview?: (entry: DriveEntry) => void,
): Promise<void> {
  const { id, type, path } = entry;
  if (!id) throw new Error('Missing entry ID');
  const show = (shown: DriveEntry): void => {
    if (!preview) throw new Error('Preview unavailable');
    preview(shown);
  };
  if (type !== 'link') {
    if (isOutside) await save(context, id);
    else show(entry);
    return;
  }
  // Somebody may have replaced the link since the list was read.
  const current = await drive.stat(context, path);
  const { url = '' } = current;
  if (current.id !== id || current.type !== 'link' || !/^https?:\/\//i.test(url))
    throw new Error('Invalid link');
  if (isOutside) await openExternal(url);
  else show(current);
}
