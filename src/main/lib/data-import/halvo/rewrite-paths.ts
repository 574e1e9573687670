import { chmod, lstat, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { readRegularFile } from '#main/lib/system/contained-files.ts';
import { escapePattern } from '#main/lib/security/vault/replace-strings.ts';
import { isInsideDirectory } from '../foreign-data/files.ts';
import { copySourceFile } from '../workflow/source-files.ts';

/** Where an edition of Halvo keeps its data. */
export interface HalvoDataLocation {
  home: string;
  /** The name of the folder in the home folder. */
  dataDirectoryName: string;
  /** The folder that was chosen, which may be another one. */
  dataRoot: string;
}

interface RewriteRule {
  from: string;
  to: string;
}

export type Rewrite = (text: string) => string;

const HOME_ANCHORS = ['~', '$HOME', '${HOME}', '%USERPROFILE%', '$env:USERPROFILE'];
const PATH_SEPARATORS = ['/', '\\'];
const REWRITABLE_EXTENSIONS: ReadonlySet<string> = new Set(
  '.md .txt .json .jsonl .yaml .yml .toml .py .js .mjs .ts .sh .ps1 .bat .html .css .csv'.split(
    ' ',
  ),
);
const MAX_REWRITABLE_FILE_BYTES = 2 * 1024 * 1024;
/** The rest of a path in a text, without the punctuation that follows it. */
const referencePath = /[\\/]([^\s"'`<>|()[\]{}]*[^\s"'`<>|()[\]{}.,;:!?，。；：！？])/y;

/** Lists the forms in which texts name the data folder, longest first, each with its replacement. */
function createDataRootRewriteRules(
  { home, dataDirectoryName, dataRoot }: HalvoDataLocation,
  targetRoot: string,
): RewriteRule[] {
  const rules = new Map([
    [dataRoot, targetRoot],
    [path.join(home, dataDirectoryName), targetRoot],
  ]);
  if (isInsideDirectory(home, targetRoot)) {
    const target = path.relative(home, targetRoot).split(path.sep);
    for (const anchor of HOME_ANCHORS) {
      for (const separator of PATH_SEPARATORS) {
        const from = anchor + separator + dataDirectoryName;
        rules.set(from, [anchor, ...target].join(separator));
      }
    }
  }
  return Array.from(rules, ([from, to]) => ({ from, to })).toSorted(
    (a, b) => b.from.length - a.from.length,
  );
}

/**
 * Returns a function that replaces the data folder in a text with `targetRoot`. With `isMigratedReference`, only paths of
 * files for which it returns true are replaced. It gets them relative to the folder, with "/" as the separator.
 */
export function createHalvoDataRootRewriter(
  location: HalvoDataLocation,
  targetRoot: string,
  isMigratedReference: (relativePath: string) => boolean = () => true,
): Rewrite {
  const rules = createDataRootRewriteRules(location, targetRoot);
  const targets = new Map(rules.map(({ from, to }) => [from, to]));
  const names = rules.map(({ from }) => escapePattern(from)).join('|');
  const pattern = new RegExp(String.raw`(?:${names})(?![\p{L}\p{N}_-])`, 'gu');
  return (text) =>
    text.replaceAll(pattern, (found, position: number) => {
      const reference = readReferenceRelativePath(text, position + found.length);
      return isMigratedReference(reference) ? targets.get(found)! : found;
    });
}

/** Copies a file, and replaces paths in it if it is a text of ordinary size. */
export async function copyHalvoFileWithRewrite(
  source: string,
  target: string,
  rewrite: Rewrite,
): Promise<void> {
  const text = await readRewritableText(source);
  if (text === undefined) return copySourceFile(source, target);
  await writeFile(target, rewrite(text), { flag: 'wx' });
  await chmod(target, (await lstat(source)).mode & 0o777);
}

async function readRewritableText(file: string): Promise<string | undefined> {
  if (!REWRITABLE_EXTENSIONS.has(path.extname(file).toLowerCase())) return undefined;
  try {
    const content = await readRegularFile(file, MAX_REWRITABLE_FILE_BYTES);
    return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(content);
  } catch {
    return undefined;
  }
}

function readReferenceRelativePath(text: string, position: number): string {
  referencePath.lastIndex = position;
  return (referencePath.exec(text)?.[1] ?? '').replaceAll('\\', '/');
}
