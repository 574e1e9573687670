import { fileNameOf } from '#shared/files/file-name.ts';
import { isRecord } from '#shared/json.ts';
import { channelToolNames } from '#shared/im-channels/tool-names.ts';
import type { ToolPart } from '#shared/messages/assistant-parts.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import { extractAssistantTextArtifactPaths, getArtifactRelativePath } from './artifact-paths.ts';
import type { ContentChange } from './content-changes.ts';
import {
  type FileTransfer,
  parseBashFileTransferCommand,
  parseBashMoveCandidates,
} from './file-transfers.ts';
import { extractCanonicalMediaTaskPaths, listNamedFiles } from './publications.ts';
import {
  ARTIFACT_FILE_EXTENSION_PATTERN,
  extractBashCommandArtifactPaths,
  extractBashOutputArtifactPaths,
  projectBashResult,
} from './shell-results.ts';
import { baseToolName } from './tool-names.ts';

/** Describes a file that a message part refers to. */
export interface Finding {
  path: string;
  source: 'file-tool' | 'shell' | 'presented' | 'media' | 'artifact' | 'text';
  isNew?: boolean;
  change?: ContentChange;
  movedFrom?: string;
  isPresented?: boolean;
}

export interface PartReading {
  /** Files that an answer only links to count if they are inside one of these directories. */
  allowedDirectories?: readonly string[];
  isPresentTool: (partType: string) => boolean;
  /** Counts media sent to a chat platform as final artifacts. */
  channelMediaAsFinalArtifact?: boolean;
  /** Counts a write only if its tool succeeded. */
  requireWriteToolSuccess?: boolean;
}

export function findInPart(part: MessagePart, reading: PartReading): Finding[] {
  if (part.type === 'text') {
    const { allowedDirectories = [] } = reading;
    return extractAssistantTextArtifactPaths(part.text)
      .filter((path) =>
        allowedDirectories.some((root) => getArtifactRelativePath(path, root) !== null),
      )
      .map((path) => ({ path, source: 'text' }));
  }
  if (part.type === 'artifact') {
    const isNew = part.metadata?.kind === 'created';
    return part.path === undefined ? [] : [{ path: part.path, source: 'artifact', isNew }];
  }
  return part.type.startsWith('tool-') ? findInTool(part as ToolPart, reading) : [];
}

function findInTool(part: ToolPart, reading: PartReading): Finding[] {
  const { state, output } = part;
  const input = isRecord(part.input) ? part.input : {};
  const hasSucceeded = state === 'output-available' && !isFailed(output);
  const name = baseToolName(part.type);
  if (reading.isPresentTool(part.type))
    return hasSucceeded ? present(listNamedFiles(input.files)) : [];
  if (name === channelToolNames.sendMedia) {
    const sent = [...listNamedFiles(input.images), ...listNamedFiles(input.files)];
    return hasSucceeded && reading.channelMediaAsFinalArtifact ? present(sent) : [];
  }
  if (name === 'nuvikwork_media_task') {
    const paths = hasSucceeded ? extractCanonicalMediaTaskPaths(output) : [];
    return paths.map((path) => ({ path, source: 'media', isNew: true }));
  }
  if (reading.requireWriteToolSuccess && !hasSucceeded) return [];
  if (name === 'Write' || name === 'Edit') return findWrittenFiles(part, input);
  return name === 'Bash' && typeof input.command === 'string'
    ? findInCommand(input.command, output, reading)
    : [];
}

function findWrittenFiles(
  { output, toolDiffs }: ToolPart,
  input: Record<string, unknown>,
): Finding[] {
  if (toolDiffs) {
    return toolDiffs.map(({ path, oldText, newText }) => ({
      path,
      source: 'file-tool',
      isNew: oldText === null || oldText === undefined,
      change: { before: oldText ?? '', after: newText },
    }));
  }
  const done = isRecord(output) ? output : {};
  const path = done.filePath ?? input.file_path;
  if (typeof path !== 'string') return [];
  const isNew = done.type === 'create';
  return [{ path, source: 'file-tool', isNew, change: readChange(input, isNew) }];
}

function readChange(input: Record<string, unknown>, isNew: boolean): ContentChange | undefined {
  const { content, old_string: before, new_string: after } = input;
  if (typeof before === 'string' && typeof after === 'string') {
    return { before, after, isPassage: true };
  }
  if (typeof content !== 'string') return undefined;
  return { after: content, ...(isNew && { before: '' }) };
}

function findInCommand(command: string, output: unknown, reading: PartReading): Finding[] {
  const { exitCode, resultText } = projectBashResult(output);
  if (reading.requireWriteToolSuccess && exitCode !== null && exitCode !== 0) return [];
  const transfer = parseBashFileTransferCommand(command);
  const copy = transfer?.operation === 'cp' ? findTransferred(transfer) : undefined;
  return [
    ...parseBashMoveCandidates(command, '').map(findTransferred),
    ...(copy && ARTIFACT_FILE_EXTENSION_PATTERN.test(copy.path) ? [copy] : []),
    ...[
      ...extractBashCommandArtifactPaths(command),
      ...extractBashOutputArtifactPaths(command, resultText),
    ].map((path): Finding => ({ path, source: 'shell' })),
  ];
}

/** A destination without a file extension is treated as a directory. */
function findTransferred({ operation, sourcePath, destinationPath }: FileTransfer): Finding {
  const isFile = (path: string): boolean => ARTIFACT_FILE_EXTENSION_PATTERN.test(path);
  const goesInside = sourcePath !== null && isFile(sourcePath) && !isFile(destinationPath);
  const path = goesInside ? `${destinationPath}/${fileNameOf(sourcePath)}` : destinationPath;
  const movedFrom = operation === 'mv' && sourcePath !== null ? sourcePath : undefined;
  return { path, source: 'shell', movedFrom };
}

function present(paths: string[]): Finding[] {
  return paths.map((path) => ({ path, source: 'presented', isPresented: true }));
}

function isFailed(result: unknown): boolean {
  return isRecord(result) && (result.isError === true || result.success === false);
}
