import { homedir } from 'node:os';
import path from 'node:path';
import {
  ARTIFACT_FILE_EXTENSION_PATTERN,
  extractBashOutputArtifactPaths,
} from '#shared/artifacts/shell-results.ts';

const maxPaths = 400;
const maxPlaces = 20;
const moves = /(?:^|[\s;&|(])(?:mv|cp)\s/;
const word = /'([^'\n]+)'|"([^"\n]+)"|`([^`\n]+)`|((?:\\.|[^\s'"`<>|;&()=,])+)/g;
/** Programs print file names with spaces unquoted. */
const pathToEndOfLine = /(?:^|\s)(\/.+)$/gm;
const changeOfDirectory =
  /(?:^|[\s;&|(])cd\s+(?:'([^'\n]+)'|"([^"\n]+)"|((?:\\.|[^\s'"`<>|;&()])+))/g;

interface CommandTexts {
  command: string;
  output: string;
  /** The command may have moved these files together with their folder. */
  earlierFiles: readonly string[];
  toHostPath?: (file: string) => string;
}

/**
 * Returns the documents that a command or its output names, resolved against each possible directory. The caller
 * must check on disk whether the command wrote them.
 */
export function listNamedDocuments(
  { command, output, earlierFiles, toHostPath = (file) => file }: CommandTexts,
  directories: readonly string[],
): string[] {
  const places = new Set(directories);
  let place = directories[0] ?? '/';
  for (const target of matches(command, changeOfDirectory)) {
    place = path.resolve(place, target);
    places.add(place);
    if (places.size === maxPlaces) break;
  }
  const words = matches(command, word);
  const names = [
    ...words,
    ...matches(output, word),
    ...matches(output, pathToEndOfLine),
    ...extractBashOutputArtifactPaths(command, output),
  ]
    .filter(isDocument)
    .map((name) => toHostPath(name));
  if (moves.test(command)) {
    const all = new Set([...names, ...earlierFiles].map((name) => path.basename(name)));
    const moved = Array.from(all).slice(0, maxPaths);
    const folders = words.filter((name) => !isDocument(name) && !name.startsWith('-'));
    // Any file could be in any folder, so the number of combinations is capped.
    for (const folder of folders.slice(0, Math.ceil(maxPaths / moved.length))) {
      names.push(...moved.map((name) => path.join(folder, name)));
    }
  }
  const paths = new Set<string>();
  for (const name of names) {
    for (const directory of places) paths.add(path.resolve(directory, name));
    if (paths.size >= maxPaths) break;
  }
  return Array.from(paths);
}

function isDocument(name: string): boolean {
  return ARTIFACT_FILE_EXTENSION_PATTERN.test(name);
}

/** Returns the captured paths, unescaped, with "~" expanded and a trailing full stop removed. */
function matches(text: string, pattern: RegExp): string[] {
  return Array.from(text.matchAll(pattern), ([, ...groups]) =>
    (groups.find((group) => group !== undefined) ?? '')
      .replaceAll(/\\(.)/g, '$1')
      .replace(/^~(?=\/|$)/, () => homedir())
      .replace(/(?<![.:])[.:]+$/, ''),
  );
}
