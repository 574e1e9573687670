import { isRecord } from '#shared/json.ts';
import { isAbsoluteArtifactPath, resolveArtifactPath } from './artifact-paths.ts';
import { readFinalDirectory } from './file-transfers.ts';

/** These extensions mark documents for the user, as opposed to the agent's scripts. */
const documentEndings =
  'docx?|odt|rtf|pdf|xls[xm]?|ods|csv|tsv|pptx?|odp|md|txt|html?|json|xml|ya?ml|ics|eml|epub|' +
  'png|jpe?g|gif|webp|svg|bmp|tiff?|heic|mp3|wav|m4a|ogg|flac|mp4|mov|webm|mkv|zip|tar|t?gz|7z';
export const ARTIFACT_FILE_EXTENSION_PATTERN = new RegExp(
  String.raw`\.(?:${documentEndings})$`,
  'i',
);

/** Matches "Saved to /work/a.pdf", "Created: report.docx" and "File written to 'my report.md'". */
const BASH_OUTPUT_ARTIFACT_PATTERN = new RegExp(
  String.raw`\b(?:saved|created|written|wrote|exported|generated)\b(?: (?:file|report|output))?(?: (?:to|as|at|in))?:?\s+` +
    String.raw`("[^"\n]+"|'[^'\n]+'|${'`[^`\\n]+`'}|[^\n]{0,300}?\.(?:${documentEndings}))(?=[\s.,;:)]|$)`,
  'gi',
);

const quoted = String.raw`r?(?:"([^"\n]*)"|'([^'\n]*)')`;
const writer = String.raw`(?:\.save|\bwriteFile(?:Sync)?|\bwrite_file|\bexport(?:File)?|\bwriteToFile)\s*\(`;
const writerCall = new RegExp(writer, 'i');
const writerCallWithName = new RegExp(String.raw`${writer}\s*${quoted}`, 'gi');
const outputName = new RegExp(
  String.raw`\b(?:output|out|target|destination|dest|final)(?:_?(?:path|filename|file))?\s*=\s*${quoted}`,
  'gi',
);

/** Returns the absolute paths of the documents that a script inside the command writes. */
export function extractBashCommandArtifactPaths(command: string): string[] {
  if (!writerCall.test(command)) return [];
  const names = [writerCallWithName, outputName].flatMap((pattern) =>
    Array.from(command.matchAll(pattern), ([, one, two]) => (one ?? two ?? '').trim()),
  );
  const isDocument = (name: string): boolean =>
    ARTIFACT_FILE_EXTENSION_PATTERN.test(name) && isAbsoluteArtifactPath(name);
  return [...new Set(names.filter(isDocument))];
}

/** Returns the files that the command's output reports as written. */
export function extractBashOutputArtifactPaths(
  command: string,
  output: string,
  cwd?: string,
): string[] {
  const directory = readFinalDirectory(command, cwd);
  const names = Array.from(output.matchAll(BASH_OUTPUT_ARTIFACT_PATTERN), ([, name = '']) =>
    name.trim().replaceAll(/^["'`]|["'`]$/g, ''),
  );
  return [...new Set(names.map((name) => resolveArtifactPath(directory, name)))];
}

/** Returns the exit code and output text from any engine's shell result. */
export function projectBashResult(result: unknown): {
  exitCode: number | null;
  resultText: string;
} {
  if (typeof result === 'string') return { exitCode: null, resultText: result };
  if (Array.isArray(result)) return { exitCode: null, resultText: result.join('\n') };
  if (!isRecord(result)) return { exitCode: null, resultText: '' };
  const { exitCode, exit_code: exitStatus, code, metadata, output, stdout, text } = result;
  const exit = isRecord(metadata) ? metadata.exit : undefined;
  const isSaid = (value: unknown): value is string => typeof value === 'string' && value !== '';
  return {
    exitCode: [exitCode, exitStatus, code, exit].find((value) => typeof value === 'number') ?? null,
    resultText: [output, stdout, text].find(isSaid) ?? JSON.stringify(result),
  };
}
