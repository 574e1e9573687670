import { realpath } from 'node:fs/promises';
import path from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { redactDiagnosticJson, redactDiagnosticText } from '#main/lib/diagnostics/redaction.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import {
  findRegularFile,
  type ReadRule,
  readSourceFile,
  type SourceContent,
} from './source-files.ts';
import type { ListedDiagnosticFile } from './types.ts';

/** Decides what is left out when the archive grows: first the optional content, last the critical. */
export type EntryPriority = 'critical' | 'standard' | 'optional';

export interface PackageLimits {
  /** Optional content stops at this size. */
  softPackageSize: number;
  hardPackageSize: number;
}

interface SourceFile {
  sourcePath: string;
  zipPath: string;
  rule: ReadRule;
  priority: EntryPriority;
  /** The directory below which no link may lead to the file. Defaults to the file's own. */
  root?: string;
  /** Returns undefined to leave the file out. The default removes secrets. */
  sanitize?: (source: SourceContent) => Buffer<ArrayBuffer> | undefined;
}

/** The space for the metadata and the inventory, which are written last. */
export const finalReportReserve = 512 * 1024;
const maxSkipMessages = 200;

/** Collects the entries of an archive within its limits, or lists the files that would be in it. */
export class ArchiveContents {
  readonly limits: PackageLimits;
  readonly isListOnly: boolean;
  readonly entries = new Map<string, Buffer<ArrayBuffer>>();
  readonly listedFiles: ListedDiagnosticFile[] = [];
  readonly errors: string[] = [];
  /** The size of the entries before compression. */
  rawSize = 0;
  readonly #zipPaths = new Set<string>();
  #skippedCount = 0;

  constructor(limits: PackageLimits, isListOnly: boolean) {
    this.limits = limits;
    this.isListOnly = isListOnly;
  }

  /** Adds an entry if it fits. */
  addContent(
    zipPath: string,
    content: Buffer<ArrayBuffer>,
    priority: EntryPriority,
    skipReason = 'package size',
  ): void {
    if (this.isListOnly) return;
    const { softPackageSize, hardPackageSize } = this.limits;
    const limit = {
      critical: hardPackageSize,
      standard: hardPackageSize - finalReportReserve,
      optional: softPackageSize,
    }[priority];
    if (this.rawSize + content.length > limit) {
      this.reportSkipped(zipPath, content.length, skipReason);
      return;
    }
    this.entries.set(this.#claimZipPath(zipPath), content);
    this.rawSize += content.length;
  }

  /** Adds a JSON document without its secrets. */
  addJson(zipPath: string, value: unknown, priority: EntryPriority = 'standard'): void {
    this.addContent(zipPath, toRedactedJson(value), priority);
  }

  /** Adds records as one JSON document per line. */
  addJsonLines(zipPath: string, records: readonly unknown[]): void {
    const lines = records.map((record) => `${JSON.stringify(redactDiagnosticJson(record))}\n`);
    this.addContent(zipPath, Buffer.from(lines.join('')), 'standard');
  }

  /** Adds a file without its secrets. A missing file adds nothing. Other failures are recorded. */
  async addFile({
    sourcePath,
    zipPath,
    rule,
    priority,
    root = path.dirname(sourcePath),
    sanitize = redactFile,
  }: SourceFile): Promise<void> {
    try {
      // A link may lead to the root, as in a home folder on another disk.
      const realRoot = await realpath(root);
      const target = path.join(realRoot, path.relative(root, sourcePath));
      const found = await findRegularFile(realRoot, target);
      if (!found) {
        this.reportSkipped(zipPath, 0, 'symbolic link');
        return;
      }
      if (rule.maxSize === 0 && found.size > this.limits.hardPackageSize) {
        this.reportSkipped(zipPath, found.size, 'package size');
        return;
      }
      if (this.isListOnly) {
        this.#listFile(target, zipPath);
        return;
      }
      const source = await readSourceFile(target, rule, realRoot);
      // Removing secrets from a large file takes a while.
      await nextTurn();
      const content = sanitize(source);
      if (!content) this.reportSkipped(zipPath, source.fullSize, 'unreadable content');
      else this.addContent(zipPath, content, priority);
    } catch (error) {
      if (errorCode(error) !== 'ENOENT')
        this.errors.push(`read ${sourcePath}: ${errorMessage(error)}`);
    }
  }

  reportSkipped(zipPath: string, size: number, reason: string): void {
    this.#skippedCount += 1;
    if (this.#skippedCount <= maxSkipMessages)
      this.errors.push(`skipped ${zipPath} (${size} bytes): ${reason}`);
  }

  /** Lists a file once, even if several steps take it. */
  #listFile(sourcePath: string, zipPath: string): void {
    if (this.listedFiles.some((listed) => listed.sourcePath === sourcePath)) return;
    this.listedFiles.push({ sourcePath, zipPath: this.#claimZipPath(zipPath) });
  }

  #claimZipPath(wanted: string): string {
    const { dir, name, ext } = path.posix.parse(wanted);
    let zipPath = wanted;
    for (let number = 2; this.#zipPaths.has(zipPath); number += 1)
      zipPath = path.posix.join(dir, `${name}-${number}${ext}`);
    this.#zipPaths.add(zipPath);
    return zipPath;
  }
}

/** Removes the secrets from a text file. Returns undefined for a binary one. */
function redactFile({ content, isCut }: SourceContent): Buffer<ArrayBuffer> | undefined {
  if (content.subarray(0, 8192).includes(0)) return undefined;
  const text = content.toString();
  const value = isCut ? undefined : parseJson(text);
  const isStructured = typeof value === 'object' && value !== null;
  return isStructured ? toRedactedJson(value) : Buffer.from(redactDiagnosticText(text));
}

/** Returns a JSON document without its secrets. */
export function toRedactedJson(value: unknown, isCompact = false): Buffer<ArrayBuffer> {
  const text = JSON.stringify(redactDiagnosticJson(value), null, isCompact ? 0 : 2);
  return Buffer.from(`${text}\n`);
}
