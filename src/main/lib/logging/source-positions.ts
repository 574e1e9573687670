import { readFileSync } from 'node:fs';
import { SourceMap } from 'node:module';
import { fileURLToPath } from 'node:url';

const builtPosition = /(file:\/\/(?:(?!file:)[^\s()])+\.js):(\d+):(\d+)/g;
const maxKnownPositions = 1000;
const knownPositions = new Map<string, string>();

/**
 * Replaces the positions in a stack of the built application by those in the source. Node's own option reads the source
 * map of every file at start-up, which takes time and memory; this reads only the maps that a logged error needs.
 */
export function toSourcePositions(stack: string): string {
  const maps = new Map<string, SourceMap | undefined>();
  return stack.replaceAll(builtPosition, (built, file: string, line: string, column: string) => {
    const known = knownPositions.get(built);
    if (known !== undefined) return known;
    if (!maps.has(file)) maps.set(file, readSourceMap(file));
    const position = findPosition(maps.get(file), Number(line), Number(column)) ?? built;
    if (knownPositions.size >= maxKnownPositions) knownPositions.clear();
    knownPositions.set(built, position);
    return position;
  });
}

function readSourceMap(file: string): SourceMap | undefined {
  try {
    return new SourceMap(JSON.parse(readFileSync(`${fileURLToPath(file)}.map`, 'utf8')));
  } catch {
    return undefined;
  }
}

function findPosition(
  map: SourceMap | undefined,
  line: number,
  column: number,
): string | undefined {
  const entry = map?.findEntry(line - 1, column - 1);
  if (!entry || !('originalSource' in entry)) return undefined;
  return `${entry.originalSource}:${entry.originalLine + 1}:${entry.originalColumn + 1}`;
}
