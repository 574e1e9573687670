import { readdir, stat } from 'node:fs/promises';
import path from 'node:path';
import { stripVTControlCharacters } from 'node:util';
import { ENGINE_MODES } from '#main/lib/agent-engines/availability/engine-modes.ts';
import { projectEngineNativeDiagnosticRecord } from '#main/lib/agent-engines/diagnostics/native-records.ts';
import { redactDiagnosticText } from '#main/lib/diagnostics/redaction.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';

export interface EngineLogFile {
  zipPath: string;
  sourcePath: string;
  size: number;
  modifiedAt: number;
}

/** Below an engine's storage, logs lie as deep as "config/<task>/home/log/<file>". */
const deepestLogDirectory = 4;
const logDirectoryName = /^logs?$/;
const longestLine = 500;
const truncatedMark = '[truncated]\n';
const omittedMark = '[omitted]';

/** Returns the directories in which the engines keep their files, logs among them. */
export function getHarnessLogDirectories(agentHome: string): string[] {
  return Object.keys(ENGINE_MODES).map((engine) => path.join(agentHome, '.harness', engine));
}

/** Finds the logs below an engine's directory, newest first. Links are not followed. */
export async function scanHarnessLogFiles(
  root: string,
  onError: (message: string) => void,
): Promise<EngineLogFile[]> {
  const files: EngineLogFile[] = [];
  const visit = async (directory: string, depth: number): Promise<void> => {
    const isLogDirectory = logDirectoryName.test(path.basename(directory));
    for (const entry of await readdir(directory, { withFileTypes: true })) {
      const sourcePath = path.join(directory, entry.name);
      try {
        if (entry.isDirectory()) {
          if (depth < deepestLogDirectory) await visit(sourcePath, depth + 1);
          continue;
        }
        const isLog = isLogDirectory && /\.(?:log|txt|jsonl)$/i.test(entry.name);
        // The caller reports links as skipped.
        const isLinkedDirectory = entry.isSymbolicLink() && logDirectoryName.test(entry.name);
        if (!isLog && !isLinkedDirectory) continue;
        const { size, mtimeMs: modifiedAt } = await stat(sourcePath);
        const relative = path.relative(root, sourcePath).split(path.sep);
        const zipPath = ['harness', path.basename(root), ...relative].join('/');
        files.push({ zipPath, sourcePath, size, modifiedAt });
      } catch (error) {
        onError(`scan harness logs ${sourcePath}: ${errorMessage(error)}`);
      }
    }
  };
  await visit(root, 0).catch((error: unknown) => {
    if (errorCode(error) !== 'ENOENT') onError(`scan harness logs ${root}: ${errorMessage(error)}`);
  });
  return files.toSorted((a, b) => b.modifiedAt - a.modifiedAt);
}

/** Returns the runs of an engine that a log tells of. */
export function readRunIds(log: string): string[] {
  return Array.from(log.matchAll(/\brun=([\w-]{1,64})\b/g), ([, id]) => id!);
}

/**
 * Removes secrets from an engine's log. Long lines are cut, because failed requests are logged with the conversation.
 * The result is never longer than the log.
 */
export function sanitizeHarnessLog(log: Buffer<ArrayBuffer>): Buffer<ArrayBuffer> {
  // A private key spans lines, so secrets go before the lines are cut.
  const lines = redactDiagnosticText(stripVTControlCharacters(log.toString())).split('\n');
  const text = lines
    .map((line) => projectEngineNativeDiagnosticRecord(line) ?? line.slice(0, longestLine))
    .join('\n');
  const redacted = Buffer.from(text);
  if (redacted.length <= log.length) return redacted;
  if (log.length < truncatedMark.length)
    return Buffer.from(log.length < omittedMark.length ? '' : omittedMark);
  let start = redacted.length - (log.length - truncatedMark.length);
  while (start < redacted.length && (redacted[start]! & 0xc0) === 0x80) start += 1;
  return Buffer.concat([Buffer.from(truncatedMark), redacted.subarray(start)]);
}
