import { lstat, readFile, realpath } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { CodedError, errorCode } from '#shared/errors.ts';
import type { NkappFileViewerService } from '../files/file-viewers.ts';
import { defineViewOperation, type ViewCaller, type ViewOperation } from './view-operations.ts';

const maxFileBytes = 30 * 1024 * 1024;
const operationIdForm = /^[\w.:-]{1,128}$/;

const log = createCategoryLogger('AppFileViews');

/** A file as a view reads it. */
interface ViewFile {
  readonly name: string;
  /** In Base64. */
  readonly content: string;
  /** Names this content. Saving needs it, so that nobody overwrites what somebody else has written since. */
  readonly revision: string;
}

export type SaveOutcome =
  | { readonly state: 'saved'; readonly revision: string; readonly name: string }
  | { readonly state: 'cancelled' }
  | { readonly state: 'failed'; readonly errorCode: string };

interface SaveRequest {
  readonly content: string;
  readonly revision?: string;
  /** Asks the user where to save. */
  readonly saveAs?: { readonly suggestedName?: string };
}

interface Deps {
  readonly viewers: Pick<NkappFileViewerService, 'resolveMainFile'>;
  /** Returns the path that the user chooses, or null. */
  readonly chooseSavePath: (caller: ViewCaller, suggestedName: string) => Promise<string | null>;
  /** Throws if a view that must save a file first holds it. */
  readonly assertFileIsFree: (file: string) => Promise<void>;
}

/** Reads and saves the file that a view shows. */
export class FileSaveOperation {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async read({ scope, origin }: ViewCaller): Promise<ViewFile> {
    const { name, realPath } = await this.#deps.viewers.resolveMainFile(scope, origin);
    const bytes = await readFile(realPath);
    if (bytes.length > maxFileBytes) throw new CodedError('FILE_TOO_LARGE');
    return { name, content: bytes.toString('base64'), revision: sha256Hex(bytes) };
  }

  /** Never throws. The outcome tells why a file could not be saved. */
  async save(caller: ViewCaller, request: SaveRequest, operationId?: string): Promise<SaveOutcome> {
    const startedAt = Date.now();
    const id = operationId !== undefined && operationIdForm.test(operationId);
    const fields = { ...(id && { operationId }), stage: 'operation' };
    log.info('Saving the file of a View', { ...fields, result: 'started' });
    const outcome = await this.#save(caller, request).catch((error: unknown): SaveOutcome => {
      return { state: 'failed', errorCode: errorCode(error) ?? 'FILE_OPERATION_FAILED' };
    });
    log.info('Saving the file of a View', {
      ...fields,
      result: outcome.state,
      durationMs: Math.max(0, Date.now() - startedAt),
      ...('errorCode' in outcome && { errorCode: outcome.errorCode }),
    });
    return outcome;
  }

  async #save(
    caller: ViewCaller,
    { content, revision, saveAs }: SaveRequest,
  ): Promise<SaveOutcome> {
    const { viewers, chooseSavePath, assertFileIsFree } = this.#deps;
    const bytes = Buffer.from(content, 'base64');
    if (bytes.length > maxFileBytes) throw new CodedError('FILE_TOO_LARGE');
    const { scope, origin } = caller;
    const original = await viewers.resolveMainFile(scope, origin);
    let target = original.realPath;
    if (saveAs) {
      const chosen = await chooseSavePath(caller, saveAs.suggestedName ?? original.name);
      if (chosen === null) return { state: 'cancelled' };
      const canonical = await realpath(chosen).catch(async () =>
        path.join(await realpath(path.dirname(chosen)), path.basename(chosen)),
      );
      if (!(await this.originalMatchesTarget(original.realPath, chosen, canonical))) {
        await assertFileIsFree(canonical);
        caller.assertCurrent();
        return writeTo(canonical, bytes);
      }
      ({ realPath: target } = await viewers.resolveMainFile(scope, origin));
    }
    const before = await readFile(target);
    if (sha256Hex(before) !== revision) throw new CodedError('FILE_CHANGED');
    caller.assertCurrent();
    return writeTo(target, bytes);
  }

  /** Tests whether a chosen target is the file that the view already shows. */
  async originalMatchesTarget(
    original: string,
    target: string,
    canonicalTarget: string,
  ): Promise<boolean> {
    const resolved = path.resolve(original);
    if ([target, canonicalTarget].some((file) => path.resolve(file) === resolved)) return true;
    try {
      const originalFolder = await realpath(path.dirname(original));
      const targetFolder = path.dirname(canonicalTarget);
      const [a, b] = await Promise.all(
        [originalFolder, targetFolder].map((folder) => lstat(folder, { bigint: true })),
      );
      const isSameFolder =
        a!.ino === 0n && b!.ino === 0n
          ? originalFolder === targetFolder
          : a!.dev === b!.dev && a!.ino === b!.ino;
      if (!isSameFolder) return false;
    } catch (error) {
      if (isMissing(error)) return false;
      throw error;
    }
    const [name, targetName] = [path.basename(original), path.basename(canonicalTarget)];
    if (name === targetName) return true;
    if (normalizeName(name) !== normalizeName(targetName)) return false;
    const inspect = (file: string) =>
      lstat(file, { bigint: true }).catch((error: unknown) => {
        if (isMissing(error)) return undefined;
        throw error;
      });
    const first = await inspect(original);
    if (!first) return true;
    const second = await inspect(canonicalTarget);
    return first.ino !== 0n && first.dev === second?.dev && first.ino === second.ino;
  }
}

async function writeTo(file: string, bytes: Buffer): Promise<SaveOutcome> {
  const mode = await lstat(file).then(
    (stats) => stats.mode & 0o777,
    () => 0o644,
  );
  await writeFileAtomic(file, bytes, { mode });
  return { state: 'saved', revision: sha256Hex(bytes), name: path.basename(file) };
}

/** Some file systems do not tell such names apart. */
function normalizeName(name: string): string {
  return name.normalize('NFC').toLowerCase();
}

function isMissing(error: unknown): boolean {
  return errorCode(error) === 'ENOENT' || errorCode(error) === 'ENOTDIR';
}

/** Returns the operations with which a view reads and saves the file that it shows. */
export function createFileOperations(files: FileSaveOperation): ViewOperation[] {
  const saveSchema = z.strictObject({
    content: z.base64(),
    revision: z.string().optional(),
    saveAs: z.strictObject({ suggestedName: z.string().min(1).max(255).optional() }).optional(),
    operationId: z.string().optional(),
  });
  return [
    defineViewOperation('ui.file.read', z.strictObject({}), (caller) => files.read(caller)),
    defineViewOperation('ui.file.save', saveSchema, (caller, { operationId, ...request }) =>
      files.save(caller, request, operationId),
    ),
  ];
}
