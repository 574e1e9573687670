import { existsSync, readFileSync } from 'node:fs';
import { mkdir, readFile, rm } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { renameWithRetry } from '#platform/system/rename-retry.ts';
import { parseJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { extractZipEntry } from './archives.ts';
import type { ArchKey } from './artifacts.ts';
import { type RuntimePaths, versionFileName, windowsExecutableName } from './runtime-paths.ts';

const recordSchema = z.object({
  version: z.string().min(1),
  arch: z.enum(['amd64', 'arm64']),
  path: z.string(),
  updatedAt: z.string(),
});

type ComputerUseWindowsRuntimeRecord = z.infer<typeof recordSchema>;

const peOffsetPosition = 0x3c;
/** "PE", two zero bytes, and the arm64 machine type in little-endian order. */
const arm64PeHeader = Buffer.from([0x50, 0x45, 0, 0, 0x64, 0xaa]);

/** Keeps each version in its own directory, because Windows cannot replace a program that is running. */
export class WindowsRuntime {
  readonly #paths: RuntimePaths;
  readonly #log: CategoryLogger;
  readonly #currentFile: string;
  readonly #pendingFile: string;

  constructor({ paths, log }: { paths: RuntimePaths; log: CategoryLogger }) {
    this.#paths = paths;
    this.#log = log;
    this.#currentFile = paths.inHome('current.json');
    this.#pendingFile = paths.inHome('pending.json');
  }

  /** Returns a path that may not exist. */
  getComputerUseWindowsBinaryPath(): string {
    const paths = this.#paths;
    const bundled = paths.getBundledComputerUseDir();
    if (bundled) return path.join(bundled, windowsExecutableName);
    const legacy =
      paths.archKey === 'amd64' ? windowsExecutableName : 'computer-use-arm64-unavailable.exe';
    return this.#readInstalled(this.#currentFile)?.path ?? paths.inHome('bin', legacy);
  }

  getVersion(): string | undefined {
    const paths = this.#paths;
    const bundled = paths.getBundledComputerUseDir();
    return (
      (bundled && readText(path.join(bundled, versionFileName))) ||
      this.#readInstalled(this.#currentFile)?.version ||
      (paths.archKey === 'amd64' && readText(paths.inHome(versionFileName))) ||
      undefined
    );
  }

  getPendingVersion(): string | undefined {
    return this.#readInstalled(this.#pendingFile)?.version;
  }

  /** Places the archive's executable beside the current one and records it as pending. */
  async stage(zip: Buffer, version: string, arch: ArchKey): Promise<void> {
    const executable = this.#paths.getVersionedExecutable(version, arch);
    await mkdir(path.dirname(executable), { recursive: true });
    await extractZipEntry(zip, windowsExecutableName, `${executable}.partial`);
    await renameWithRetry(`${executable}.partial`, executable);
    const record = { version, arch, path: executable, updatedAt: new Date().toISOString() };
    await writeFileAtomic(this.#pendingFile, JSON.stringify(record));
  }

  /** Returns whether a pending runtime has become the current one. Throws if it is for another processor. */
  async promotePendingWindowsRuntime(): Promise<boolean> {
    const pending = this.#paths.platform === 'win32' && this.#readInstalled(this.#pendingFile);
    if (!pending) return false;
    const { version, arch } = pending;
    const target = this.#paths.getTargetArtifact(arch).version;
    if (version !== target) {
      await rm(this.#pendingFile, { force: true });
      const fields = { pending: version, target };
      this.#log.warn('Discarding computer-use pending runtime outside pinned version', fields);
      return false;
    }
    if (arch === 'arm64' && !isArm64Executable(await readFile(pending.path))) {
      throw new Error(`computer-use pending ${version}/${arch} is not an arm64 executable`);
    }
    await renameWithRetry(this.#pendingFile, this.#currentFile);
    await writeFileAtomic(this.#paths.inHome(versionFileName), version);
    this.#log.info('computer-use Windows pending runtime promoted', { version, arch });
    return true;
  }

  #readInstalled(file: string): ComputerUseWindowsRuntimeRecord | undefined {
    const record = this.#readWindowsRuntimeRecord(file);
    return record && existsSync(record.path) ? record : undefined;
  }

  /** A record counts only if it is for this processor and names its own version's executable. */
  #readWindowsRuntimeRecord(file: string): ComputerUseWindowsRuntimeRecord | undefined {
    const { data: record } = recordSchema.safeParse(parseJson(readText(file)));
    if (!record || record.arch !== this.#paths.archKey) return undefined;
    const expected = this.#paths.getVersionedExecutable(record.version, record.arch);
    return path.resolve(record.path) === path.resolve(expected) ? record : undefined;
  }
}

function isArm64Executable(bytes: Buffer): boolean {
  if (bytes.length < peOffsetPosition + 4) return false;
  const start = bytes.readUInt32LE(peOffsetPosition);
  return bytes.subarray(start, start + arm64PeHeader.length).equals(arm64PeHeader);
}

/** Returns the trimmed content, or an empty text if the file cannot be read. */
function readText(file: string): string {
  try {
    return readFileSync(file, 'utf8').trim();
  } catch {
    return '';
  }
}
