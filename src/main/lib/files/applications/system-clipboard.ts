import { access, constants } from 'node:fs/promises';
import { getShell } from '#main/lib/desktop/shell.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { readProgramOutput } from '#main/lib/system/program-output.ts';
import { runProgram as runSystemProgram } from '#main/lib/system/run-program.ts';
import type { Clipboard } from '#platform/shell/api.ts';
import type { FileReferenceResult } from '#shared/desktop-api/system-requests.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { FileOperationError, withSystemFileAccess } from '../access/system-file-access.ts';
import {
  FILE_REFERENCE_FORMATS,
  formatFileReferences,
  parseFileReferences,
} from './file-references.ts';
import { toPowerShellArguments } from '#main/lib/system/platform/powershell.ts';

const macScript = `
ObjC.import('AppKit');
function run(files) {
  const board = $.NSPasteboard.generalPasteboard;
  board.clearContents;
  const addresses = $(files.map((file) => $.NSURL.fileURLWithPath(file)));
  if (!board.writeObjects(addresses)) throw new Error('Refused');
}`;

const windowsScript = `
Add-Type -AssemblyName System.Windows.Forms
$files = New-Object System.Collections.Specialized.StringCollection
foreach ($file in $data.files) { [void]$files.Add($file) }
[System.Windows.Forms.Clipboard]::SetFileDropList($files)`;

const pngDataUrl = /^data:image\/png;base64,([A-Za-z0-9+/]+={0,2})$/;

interface Deps {
  clipboard: () => Clipboard;
  platform?: NodeJS.Platform;
  runProgram?: typeof runSystemProgram;
  log?: CategoryLogger;
}

/** Puts files and images on the system clipboard, and reads files that another program has put there. */
export class SystemClipboardService {
  readonly #clipboard: Deps['clipboard'];
  readonly #platform: NodeJS.Platform;
  readonly #runProgram: typeof runSystemProgram;
  readonly #log: CategoryLogger;

  constructor({ clipboard, platform, runProgram, log }: Deps) {
    this.#clipboard = clipboard;
    this.#platform = platform ?? process.platform;
    this.#runProgram = runProgram ?? runSystemProgram;
    this.#log = log ?? createCategoryLogger('Clipboard');
  }

  /** Copies files so that a file manager or a mail program can paste them. Throws a `FileOperationError`. */
  async copyFileReferences(
    files: readonly string[],
    assertCurrent: () => void = () => {},
  ): Promise<void> {
    try {
      await withSystemFileAccess(async () => {
        await Promise.all(files.map((file) => access(file, constants.R_OK)));
        assertCurrent();
        await this.#copy(files);
      }, assertCurrent);
    } catch (error) {
      assertCurrent();
      if (error instanceof FileOperationError) throw error;
      throw new FileOperationError('FILE_OPERATION_FAILED', 'Native file copy failed', error);
    }
  }

  async readFileReferences(): Promise<FileReferenceResult> {
    return this.#platform === 'linux' ? this.#readLinuxReferences() : { status: 'none' };
  }

  async writeImage(dataUrl: string): Promise<void> {
    const [, content] = pngDataUrl.exec(dataUrl) ?? [];
    if (!content) throw new Error('Invalid clipboard image data');
    await this.#clipboard().write({ image: Buffer.from(content, 'base64') });
  }

  async #copy(files: readonly string[]): Promise<void> {
    const run = (file: string, args: string[]): Promise<string> =>
      readProgramOutput(this.#runProgram, file, args, { timeout: 10_000 });
    if (this.#platform === 'darwin') {
      await run('osascript', ['-l', 'JavaScript', '-e', macScript, ...files]);
      return;
    }
    if (this.#platform === 'win32') {
      const command = toPowerShellArguments(windowsScript, { files }).at(-1)!;
      const options = ['-NoProfile', '-NonInteractive', '-STA'];
      await run('powershell.exe', [...options, '-EncodedCommand', command]);
      return;
    }
    const isCopied =
      this.#platform === 'linux' &&
      (await this.#clipboard().formats.write(formatFileReferences(files)));
    if (isCopied) return;
    const message = 'Native file copy is unavailable on this platform';
    throw new FileOperationError('CAPABILITY_UNAVAILABLE', message);
  }

  async #readLinuxReferences(): Promise<FileReferenceResult> {
    const { formats } = this.#clipboard();
    const offered = await formats.list().catch((error: unknown) => {
      const reason = { reason: 'read-failed', error: errorMessage(error) };
      this.#log.warn('Failed to read clipboard formats', reason);
      return null;
    });
    const names = new Map(offered?.map((name) => [name.toLowerCase(), name]));
    let problem: { source: string; reason: string } | undefined;
    for (const { mimeType, source } of FILE_REFERENCE_FORMATS) {
      const result = await this.#readFormat(names.get(mimeType) ?? mimeType, source);
      if (result.status === 'ok') {
        const { entries, rejectedCount, truncated } = result;
        const facts = { source, entryCount: entries.length, rejectedCount, truncated };
        this.#log.debug('Resolved clipboard file references', facts);
        return result;
      }
      if (result.status === 'invalid') problem = { source, reason: result.reason };
    }
    if (!problem) return { status: 'none' };
    this.#log.warn('Failed to parse clipboard file references', problem);
    return { status: 'invalid', reason: problem.reason };
  }

  async #readFormat(name: string, source: string): Promise<FileReferenceResult> {
    try {
      const content = await this.#clipboard().formats.read(name);
      return content?.length ? parseFileReferences(content, source) : { status: 'none' };
    } catch {
      return { status: 'invalid', reason: 'read-failed' };
    }
  }
}

let shared: SystemClipboardService | undefined;

export function getSystemClipboard(): SystemClipboardService {
  shared ??= new SystemClipboardService({ clipboard: () => getShell().clipboard });
  return shared;
}
