import { randomUUID } from 'node:crypto';
import { createReadStream, createWriteStream, existsSync } from 'node:fs';
import { rm, stat } from 'node:fs/promises';
import path from 'node:path';
import { pipeline } from 'node:stream/promises';
import { t } from '#main/lib/desktop/language.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import type { Dialogs, ShellWindow } from '#platform/shell/api.ts';
import { readPicture } from '#platform/reader-process/read-picture.ts';
import { renameWithRetry } from '#platform/system/rename-retry.ts';
import { findUserFolder } from '#platform/system/user-folder.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import type { SaveResult } from '#shared/files/file-actions.ts';
import { fileNameOf } from '#shared/files/file-name.ts';
import type { FileAccessScope } from '../access/file-access-scope.ts';
import { withSystemFileAccess } from '../access/system-file-access.ts';
import { validatePngIntegrity } from '../images/png-integrity.ts';
import { suggestTextDocumentCopyPath } from './text-documents.ts';

interface Deps {
  dialogs: Pick<Dialogs, 'save' | 'saveFolder'>;
  /** Where the first file is saved. Later ones go where the last one went. */
  usualFolder: string;
}

const maxImageBytes = 16 * 1024 * 1024;
const imagePrefix = /^data:image\/(?:png|jpeg|webp|gif);base64,/;
const log = createCategoryLogger('FileSaver');

/** Saves files where the user chooses. */
export class FileSaver {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Copies a file. `resolveSource` authorises it, and does so again after the dialog. */
  async saveFileAs(
    resolveSource: () => Promise<string>,
    scope?: FileAccessScope,
  ): Promise<SaveResult> {
    const source = await resolveSource();
    if (!(await stat(source)).isFile()) throw new CodedError('FILE_NOT_REGULAR');
    const { dialogs, usualFolder } = this.#deps;
    const usual = path.join(dialogs.saveFolder ?? usualFolder, path.basename(source));
    const proposed = existsSync(usual)
      ? await suggestTextDocumentCopyPath(usual, t('desktop.copyLabel'), true)
      : usual;
    const filePath = await this.#choose(null, path.basename(proposed), undefined, scope);
    if (filePath === null) return { state: 'cancelled' };
    const current = await resolveSource();
    return write(filePath, () =>
      withSystemFileAccess(() => copyAtomically(current, filePath), scope?.assertCurrent),
    );
  }

  /** Saves the image of a data URL. */
  async saveImageAs(
    { source, fileName, title }: { source: string; fileName: string; title?: string },
    window: ShellWindow | null,
    scope?: FileAccessScope,
  ): Promise<SaveResult> {
    const bytes = await decodeImage(source).catch(() => undefined);
    if (!bytes) return { state: 'failed', reason: 'invalid-image' };
    const filePath = await this.#choose(window, fileNameOf(fileName), title, scope);
    if (filePath === null) return { state: 'cancelled' };
    return write(filePath, () => writeFileAtomic(filePath, bytes, { mode: 0o644 }));
  }

  async #choose(
    window: ShellWindow | null,
    name: string,
    title: string | undefined,
    scope?: FileAccessScope,
  ) {
    const { dialogs, usualFolder: start } = this.#deps;
    const file = await dialogs.save(window, { name, title: title ?? t('desktop.saveAs'), start });
    if (!file) return null;
    // Only what exists has an owner.
    scope?.assertPath(existsSync(file) ? file : path.dirname(file));
    return file;
  }
}

/** Returns the content of a data URL, or undefined unless it is a sound image. */
async function decodeImage(source: string): Promise<Buffer | undefined> {
  const [prefix] = imagePrefix.exec(source) ?? [];
  if (!prefix || source.length - prefix.length > Math.ceil(maxImageBytes / 3) * 4) return undefined;
  const base64 = source.slice(prefix.length);
  if (/[^A-Za-z\d+/]/.test(base64.replace(/==?$/, ''))) return undefined;
  const bytes = Buffer.from(base64, 'base64');
  if (bytes.length === 0 || bytes.length > maxImageBytes) return undefined;
  validatePngIntegrity(bytes);
  return (await readPicture('checkPicture', bytes, {})) && bytes;
}

async function write(filePath: string, work: () => Promise<void>): Promise<SaveResult> {
  try {
    await work();
    return { state: 'saved', filePath };
  } catch (error) {
    log.warn('Failed to save a file', { filePath, error: errorMessage(error) });
    return { state: 'failed', reason: 'write-failed' };
  }
}

/** A failed copy leaves an existing target as it was, and the target may be the source itself. */
async function copyAtomically(source: string, target: string): Promise<void> {
  const temporary = path.join(path.dirname(target), `.${randomUUID()}.tmp`);
  try {
    await pipeline(
      createReadStream(source),
      createWriteStream(temporary, { flags: 'wx', flush: true }),
    );
    await renameWithRetry(temporary, target);
  } finally {
    await rm(temporary, { force: true });
  }
}

export function createFileSaver(): FileSaver {
  return new FileSaver({
    dialogs: getShell().dialogs,
    usualFolder: findUserFolder('DOCUMENTS'),
  });
}
