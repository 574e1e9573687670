import { type Dirent, existsSync, readdirSync, realpathSync, type Stats } from 'node:fs';
import { open, stat } from 'node:fs/promises';
import path from 'node:path';
import { getManagedSkillsDir } from '#main/lib/data/paths/path-manager.ts';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';
import { FileAccess } from '#platform/agent-sdk/tools/file-access.ts';
import { isPathInside } from '#platform/system/path-inside.ts';
import type { Translator } from '#shared/locale/translate.ts';
import { listGitPrograms } from './git-programs.ts';
import { expandHome, findFolders } from './named-files.ts';
import type { ExportedVariables } from './replaced-programs.ts';
import {
  findStartedCommands,
  programName,
  type StartedCommand,
} from './shell-commands/started-commands.ts';
import type { ShellWord } from './shell-commands/shell-command.ts';

export interface CommandPlace {
  directory: string;
  /** The task's folder. */
  taskFolder: string;
  /** The folder of the plugin whose command this is. The command and its scripts can find it by a variable. */
  pluginRoot?: string;
  /** What earlier commands have put into variables. */
  exported?: ExportedVariables;
}

export const scriptName =
  /\.(?:applescript|bat|cmd|command|go|java|[cm]?[jt]s|lua|php|pl|ps1|py|r|rb|scpt|sh|sql|swift|vbs|wsf)$/i;
/** The first file that they are given is a script, whatever its name is. */
const interpreter =
  /^(?:\.|source|(?:ba|c|da|fi|k|tc|tcl|z)?sh|bunx?|deno|expect|node|npx|osascript|perl|php|poetry|pwsh|python[\d.]*|r|rscript|ruby|uvx?)$/;
const shell = /^(?:\.|source|.*sh)$/;
/** These programs run what files with such names hold, or one that an option or a command names, as in ".read x". */
const usualScripts: Readonly<Record<string, string[]>> = {
  awk: [],
  gdb: ['.gdbinit'],
  lldb: ['.lldbinit'],
  mysql: [],
  psql: [],
  sed: [],
  sqlite3: [],
  make: ['GNUmakefile', 'makefile', 'Makefile'],
  npm: ['package.json'],
  pnpm: ['package.json'],
  yarn: ['package.json'],
};
/** An interpreter that is given a folder runs one of these in it. */
const folderScripts = ['__main__.py', 'index.js', 'package.json'];
/** More is too long for a review, and is not read. */
const maxLength = 100_000;
/** Every script costs time, however short it is. */
const scriptLength = 100;
/** Bounds how often the disk is asked. */
const maxWords = 2000;
/** How deep the packages are searched that a script loads. */
const maxDepth = 3;

/**
 * Returns the text of the scripts and programs that a command names, by path, of the variables that it uses, and of what
 * Git runs in a repository, because the command alone does not say what they do. It leaves out what is installed, and others
 * only if the rest is already too long for a review.
 */
export async function readNamedScripts(
  command: string,
  { directory, taskFolder, pluginRoot, exported = new Map() }: CommandPlace,
): Promise<Record<string, string>> {
  const { commands } = findStartedCommands(command);
  let runsGit = false;
  const expand = (name: string): string => expandHome(name, exported.get('HOME'));
  const folders = findFolders(commands.flatMap(listMoves).map(expand), directory);
  const toPaths = (names: readonly string[]): string[] =>
    names.flatMap((name) =>
      folders.map((folder) => path.resolve(folder, expand(name))).filter(existsSync),
    );
  const isFile = (name: string): boolean => toPaths([name]).length > 0;
  const listings: Listings = new Map();
  const named = new Set<string>();
  const candidates = new Set<string>();
  /** Adds what a text runs or loads, which can be the command or a script. */
  const addFrom = (text: string, places: readonly string[]): void => {
    const { commands: calls } = findStartedCommands(text);
    const run = toPaths(calls.flatMap((each) => listScripts(each, isFile)));
    const searched = pluginRoot ? [...places, pluginRoot] : places;
    for (const file of [
      ...run,
      ...searched.flatMap((place) => findMentioned(text, place, listings)),
    ]) {
      named.add(file);
      candidates.add(file);
    }
    const started = calls.flatMap(({ programs }) => programs.map(({ value }) => value));
    runsGit ||= started.some((program) => programName(program) === 'git');
    for (const file of toPaths(started.slice(0, maxWords))) candidates.add(file);
  };
  const hasCode = commands.some(({ programs }) => programs.some(runsCode));
  addFrom(command, hasCode ? folders : []);
  const files = new FileAccess(directory);
  const root = await files.resolve(taskFolder);
  const used = new Set(Array.from(command.matchAll(/\$\{?!?(\w+)/g), ([, name]) => name));
  const variables = Array.from(exported).filter(([name]) => used.has(name) && name !== 'PATH');
  const scripts = new Map(
    variables.map(([name, value]) => [`$${name}`, value.slice(0, maxLength)]),
  );
  let length = 0;
  // What a script runs joins the end of the list.
  for (const candidate of candidates) {
    if (length >= maxLength) break;
    const file = await files.resolve(candidate).catch(() => undefined);
    const stats = file && (await stat(file).catch(() => undefined));
    if (!stats) continue;
    const isInTask = isPathInside(root, file);
    if (!isInTask && isInstalled(file, stats)) continue;
    // Behind a launcher such as "timeout", a program and its data look the same.
    const isExecutable = (stats.mode & 0o111) !== 0;
    const name = isInTask ? path.relative(root, file) : file;
    if (!stats.isFile() || !(isExecutable || named.has(candidate)) || scripts.has(name)) continue;
    const text = await readStart(file);
    scripts.set(name, text);
    length += scriptLength + text.length;
    if (!text.includes('\0')) addFrom(text, listLoadedFolders(text, path.dirname(candidate)));
  }
  const repositories = runsGit ? await Promise.all(folders.map(listGitPrograms)) : [];
  const run = [...new Set(repositories.flat())].join('\n');
  if (run) scripts.set('.git', run);
  return Object.fromEntries(scripts);
}

/**
 * Returns the scripts in the folder, and in those below it, whose names stand in a text. Most languages load a script by its
 * name alone, and take one that lies beside the program for the library of that name.
 */
function findMentioned(text: string, start: string, listings: Listings): string[] {
  const words = listWords(text);
  const found: string[] = [];
  let folders = [start];
  for (let depth = 0; depth <= maxDepth; depth++) {
    const inner: string[] = [];
    // Links can lead to the same folder in more ways than anybody could follow.
    const seen = new Set<string>();
    for (const folder of folders) {
      const listing = readFolder(folder, seen, listings);
      const wanted = new Set(depth > 0 ? [...words, ...packageStarts] : words);
      for (const entry of [...wanted].flatMap((word) => listing.get(word) ?? [])) {
        const { name } = entry;
        const file = path.join(folder, name);
        if (scriptName.test(name)) found.push(file);
        // A link can lead to either.
        if (!entry.isFile()) inner.push(file);
      }
    }
    folders = inner;
  }
  return found;
}

/** Returns the script's folder, and those above it from which it loads others, as in "../lib/mail.js". */
function listLoadedFolders(script: string, folder: string): string[] {
  const ways = script.match(/(?<![\w.])\.\.(?:[\s"'`,/\\]+\.\.)*(?!\.)/g) ?? [];
  const above = ways.map((way) => path.resolve(folder, ...(way.match(/\.\./g) ?? [])));
  return [...new Set([folder, ...above])];
}

/** Returns whether the program is an interpreter whose code can load others. What a shell runs is read like the command. */
function runsCode({ value }: ShellWord): boolean {
  const name = programName(value);
  return interpreter.test(name) && !shell.test(name);
}

const listWords = (text: string): Set<string> => new Set(text.match(/[\p{L}\p{N}_-]+/gu));

/** A folder is loaded through a script of one of these names. */
const packageStarts = ['__init__', 'index'];

/** What each folder holds, by name without extension. Thousands of scripts in one folder can load each other. */
type Listings = Map<string, Map<string, Dirent[]>>;

/** Returns nothing for a folder that has been seen, by whatever path. */
function readFolder(folder: string, seen: Set<string>, listings: Listings): Map<string, Dirent[]> {
  try {
    const place = realpathSync(folder);
    if (seen.has(place)) return new Map();
    seen.add(place);
    const known = listings.get(place);
    if (known) return known;
    const listing = new Map<string, Dirent[]>();
    for (const entry of readdirSync(place, { withFileTypes: true })) {
      const { name } = path.parse(entry.name);
      const namesakes = listing.get(name);
      if (namesakes) namesakes.push(entry);
      else listing.set(name, [entry]);
    }
    listings.set(place, listing);
    return listing;
  } catch {
    return new Map();
  }
}

/** Returns whether a file comes with the application or the system, so that no agent of an ordinary user has written it. */
function isInstalled(file: string, { uid: owner }: Stats): boolean {
  const isSystems = owner === 0 && (process.getuid?.() ?? 0) !== 0;
  const places = [applicationDirectory(), getManagedSkillsDir()];
  return isSystems || places.some((place) => isPathInside(place, file));
}

/** Returns whether `readNamedScripts` may have left something out. */
function areScriptsCut(scripts: Readonly<Record<string, string>>): boolean {
  const texts = Object.values(scripts);
  return scriptLength * texts.length + Buffer.byteLength(texts.join('')) >= maxLength;
}

/** Returns what the user has to read before an unconfined command may run: its text, and that of its scripts. */
export function showWithScripts(
  command: string,
  scripts: Readonly<Record<string, string>>,
  t: Translator,
): string {
  return [
    command,
    ...(runsUnknown(command) ? [`⟨${t('permissions.scriptsUnknown')}⟩`] : []),
    ...(areScriptsCut(scripts) ? [`⟨${t('permissions.scriptsCut')}⟩`] : []),
    ...Object.entries(scripts).map(([name, text]) =>
      text.includes('\0')
        ? `⟨${name}: ${t('permissions.noText')}⟩`
        : `⟨${name}⟩\n${text.trimEnd()}`,
    ),
  ].join('\n\n');
}

/** Returns the folders to which the command moves, or in which it starts another one. */
function listMoves({ words }: StartedCommand): string[] {
  const [program = '', ...args] = words.map(({ value }) => value);
  // Without a folder, "cd" goes home.
  if (/^(?:cd|pushd)$/.test(program)) return args.length > 0 ? args : ['~'];
  return listOptionValues(args);
}

/** Returns what options may name, as in "-f x", "-fx", "--file x" and "--file=x". */
function listOptionValues(args: readonly string[]): string[] {
  return args.flatMap((arg, index) => [
    ...(arg.startsWith('-') ? [arg.replace(/^-(?:-[^=]*=|.?)/, '')] : []),
    ...(/^-[^=]*$/.test(args[index - 1] ?? '') ? [arg] : []),
  ]);
}

/** Returns whether a variable, pattern or other command decides what runs. */
function runsUnknown(command: string): boolean {
  const { commands, isComplete } = findStartedCommands(command);
  const isOpen = ({ dynamic }: ShellWord): boolean => dynamic !== undefined && dynamic !== 'home';
  const runsOpenWord = ({ words, programs }: StartedCommand): boolean =>
    programs.some((program) => {
      const args = words.slice(words.indexOf(program) + 1);
      const script = args.find(({ value }) => !value.startsWith('-'));
      return (
        isOpen(program) ||
        (interpreter.test(programName(program.value)) && script && isOpen(script))
      );
    });
  return !isComplete || commands.some(runsOpenWord);
}

function listScripts(
  { words, programs, inputs }: StartedCommand,
  isFile: (name: string) => boolean,
): string[] {
  const valuesOf = (list: readonly ShellWord[]): string[] => list.map(({ value }) => value);
  const run = programs.flatMap((program) => {
    const name = programName(program.value);
    const args = valuesOf(words.slice(words.indexOf(program) + 1));
    if (interpreter.test(name)) return findInterpreted(name, args, valuesOf(inputs), isFile);
    if (!Object.hasOwn(usualScripts, name)) return [];
    const inCommands = args.flatMap((arg) => arg.split(/[\s"';]+/).slice(1));
    return [...usualScripts[name]!, ...listOptionValues(args), ...inCommands];
  });
  return [...run, ...valuesOf([...words, ...inputs]).filter((value) => scriptName.test(value))];
}

/** Returns the files that may hold what an interpreter runs. */
function findInterpreted(
  name: string,
  args: string[],
  inputs: string[],
  isFile: (name: string) => boolean,
): string[] {
  for (const [index, arg] of args.slice(0, maxWords).entries()) {
    if (isFile(arg)) return [arg, ...folderScripts.map((script) => path.join(arg, script))];
    const option = args[index - 1] ?? '';
    if (option === '-m') {
      const module = arg.replaceAll('.', '/');
      return [`${module}.py`, `${module}/__main__.py`];
    }
    // The code is an argument, and the files behind it are data. What a shell gets in this way is read like the command.
    if (!shell.test(name) && /^-\w*[ce]$/.test(option)) return [];
  }
  return inputs;
}

async function readStart(file: string): Promise<string> {
  const handle = await open(file);
  try {
    const { buffer, bytesRead } = await handle.read({ buffer: Buffer.alloc(maxLength) });
    return buffer.toString('utf8', 0, bytesRead);
  } finally {
    await handle.close();
  }
}
