import { createHash } from 'node:crypto';
import { linkSync, mkdirSync, readdirSync, rmSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import path from 'node:path';
import { resolveJudgedPath } from '#platform/system/judged-path.ts';
import { cutText } from '#shared/cut-text.ts';
import { errorCode } from '#shared/errors.ts';
import type { SpaceMessage } from '#shared/spaces/conversation.ts';
import { FileCatalogue } from '../file-store/file-catalogue.ts';
import type { SessionRecord } from '../sessions/session-record.ts';
import type { DriveFile, SpaceDrive } from '../space-drive/space-drive.ts';
import { listResults } from '../task-runner/task-files.ts';

export type MessageFile = SpaceMessage['files'][number];

interface Options {
  folder: string;
  drive: Pick<SpaceDrive, 'listFiles' | 'addFile'>;
}

/** Disks count bytes, and drives characters. */
const maxNameBytes = 255;
const shortenedName = /-[\da-f]{32}(?:\.|$)/;
/** A member has just deleted the file, or the disk takes "Plan" and "plan" for the same name, or only short paths. */
const unusableNames = ['ENOENT', 'EEXIST', 'ENOTDIR', 'ENAMETOOLONG'];

/** Leads files between the drives of spaces and their assistants. */
export class SpaceFiles {
  readonly #options: Options;

  constructor(options: Options) {
    this.#options = options;
  }

  /** Returns a file of the drive as messages name it. */
  find(spaceId: string, entryId: string): MessageFile | undefined {
    const file = this.#options.drive.listFiles(spaceId).find(({ id }) => id === entryId);
    if (!file) return undefined;
    const { collection, sizeBytes } = file;
    return { entryId, collection, name: path.posix.basename(file.path), sizeBytes };
  }

  /** Returns the paths that `share` gives to the files, by their ids. */
  listPaths(spaceId: string): Map<string, string> {
    const files = this.#options.drive.listFiles(spaceId);
    return new Map(files.map((file) => [file.id, sharedPathOf(file)]));
  }

  /** Shows the drive's present files in a folder. They are links, so nobody may write there. */
  share(spaceId: string, folder: string): void {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    // A running agent has mounted the folder itself.
    for (const name of readdirSync(folder))
      rmSync(path.join(folder, name), { recursive: true, force: true });
    for (const shared of this.#options.drive.listFiles(spaceId)) {
      const target = path.join(folder, sharedPathOf(shared));
      if (!target.startsWith(folder + path.sep)) continue;
      try {
        mkdirSync(path.dirname(target), { recursive: true, mode: 0o700 });
        linkSync(shared.file, target);
      } catch (error) {
        if (!unusableNames.includes(errorCode(error) ?? '')) throw error;
      }
    }
  }

  /** Copies what the assistant has made to the materials. A repeat adds nothing, until `forgetResults` is called. */
  async publishResults(spaceId: string, { id, identityId }: SessionRecord): Promise<MessageFile[]> {
    const catalogue = this.#openCatalogue(identityId);
    const files: MessageFile[] = [];
    for (const [file, stored] of listResults(catalogue, id)) {
      const name = path.posix.basename(file);
      const source = await resolveJudgedPath(catalogue.pathOfBlob(stored.blob));
      // Each version of a file has a blob of its own.
      const added = await this.#options.drive.addFile(spaceId, { id: stored.blob, name, source });
      const { id: entryId, sizeBytes } = added;
      files.push({ entryId, collection: 'materials', name: added.name, sizeBytes });
    }
    return files;
  }

  /** Removes the assistant's own copies of what it has made. */
  async forgetResults({ id, identityId }: SessionRecord): Promise<void> {
    const catalogue = this.#openCatalogue(identityId);
    for (const stored of listResults(catalogue, id).values()) {
      catalogue.delete(stored);
      await rm(catalogue.pathOfBlob(stored.blob), { force: true });
    }
  }

  #openCatalogue(identityId: string): FileCatalogue {
    return new FileCatalogue(this.#options.folder, identityId);
  }
}

function sharedPathOf({ collection, path: place }: DriveFile): string {
  return path.posix.join(collection, ...place.split('/').map(shortenName));
}

/** Returns a name that every disk accepts. Two names stay different, whatever members choose. */
function shortenName(name: string): string {
  if (Buffer.byteLength(name) <= maxNameBytes && !shortenedName.test(name)) return name;
  const { name: stem, ext } = path.parse(name);
  const mark = createHash('sha256').update(name).digest('hex').slice(0, 32);
  return `${cutText(stem, 50)}-${mark}${cutText(ext, 10)}`;
}
