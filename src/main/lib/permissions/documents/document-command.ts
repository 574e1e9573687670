import { readdir, readFile, realpath, stat } from 'node:fs/promises';
import path from 'node:path';
import { getManagedSkillsDir } from '#main/lib/data/paths/path-manager.ts';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';
import { resolveJudgedPath } from '#platform/system/judged-path.ts';
import { isPathInside } from '#platform/system/path-inside.ts';
import { listPictures } from '#shared/markdown-pictures.ts';
import { putDocumentFirst } from '#shared/office-skills.ts';
import { readReplacedFile } from '../replaced-file.ts';
import { changesPrograms, type ExportedVariables } from '../replaced-programs.ts';
import { hasParentSegment } from '../shell-commands/plain-command.ts';
import { quoteForBash } from '../shell-commands/quote-for-bash.ts';
import { readCalls, type SingleCall } from '../shell-commands/single-call.ts';
import type { DocumentInput } from './document-preview.ts';

/** A call of an office script that uses only files in the task's folder and those that the user has attached. */
export interface DocumentCommand {
  /** "none" if the call writes nothing. */
  effect: 'none' | 'create' | 'replace' | 'change';
  /** The real path of the document that is read, created or changed. */
  path: string;
  /** The real paths of everything that the call names. */
  files: readonly string[];
  /** The task's folder, outside of which the call can write no file but `original`. */
  folder: string;
  /** The real path of the attached file outside the folder that the call changes in place, if any. */
  original?: string;
  /** What the script is given to write. */
  content: DocumentInput;
  /** Does the same with the application's own script. No file of the task can change what that does. */
  confined: string;
}

interface Place {
  directory: string;
  taskFolder: string;
  exported?: ExportedVariables;
  /** Returns whether the user has attached the file with this real path, and so lets the agent read it. */
  isAttached?: (file: string) => boolean;
}

interface SkillDirectories {
  /** The skills as they ship with the application. */
  bundled: string;
  /** The user's copies, which the agent runs and the user may edit. */
  managed: string;
}

const officeScript = /[/\\](docx|xlsx|pptx|pdf)\.mjs$/;
/** Pictures and tables in JSON. */
const fileInJson = /"(?:file|csv)"\s*:\s*"([^"]+)"/g;
const pageList = /:[\d,-]+$/;

/**
 * Reads a command that runs the unmodified scripts of built-in office skills, and nothing else. Returns nothing for any
 * other command, and if a file that it names lies outside the task's folder and is not attached.
 */
export async function readDocumentCommands(
  command: string,
  place: Place,
  getSkillDirectories: () => SkillDirectories = getDefaultSkillDirectories,
): Promise<DocumentCommand[]> {
  if (place.exported && changesPrograms(place.exported)) return [];
  const calls = readCalls(command).map((call) => readCall(call, place, getSkillDirectories));
  const documents = await Promise.all(calls);
  return documents.every((document) => document !== undefined) ? documents : [];
}

async function readCall(
  call: SingleCall,
  place: Place,
  getSkillDirectories: () => SkillDirectories,
): Promise<DocumentCommand | undefined> {
  try {
    const input = await readInput(call, place);
    const words = call.assignments.length === 0 ? call.words : [];
    const [program, script = '', action = '', ...given] = words;
    const [document = '', ...args] = putDocumentFirst(given);
    const skill = officeScript.exec(script)?.[1];
    if (program !== 'node' || !skill || !document || document.startsWith('-')) return undefined;
    // A relative script could also be an option of the interpreter, such as "-e…".
    if (!path.isAbsolute(script) || words.some(hasParentSegment)) return undefined;
    const named = Array.from((input ?? '').matchAll(fileInJson), ([, file = '']) => file);
    const pictures = listPictures(input ?? '');
    const files = await resolveNames([document, ...args, ...named, ...pictures], place.directory);
    const attached = files.filter((file) => !isPathInside(place.taskFolder, file));
    if (!attached.every((file) => place.isAttached?.(file))) return undefined;
    const target = await findTarget(action, document, args, place);
    const directories = getSkillDirectories();
    if (!target || !(await isUnmodifiedScript(script, skill, directories))) return undefined;
    // The script could also find a file in another way than by its name.
    const approved = files.filter((file) => attached.includes(file) || isHidden(file, place));
    const original = path.join(directories.bundled, skill, 'scripts', `${skill}.mjs`);
    return {
      ...target,
      files,
      folder: place.taskFolder,
      // The pages of a document become a PDF file, as those of several do.
      content: { args: action === 'render' ? [path.basename(document)] : args, input: input ?? '' },
      confined: confine([original, action, document, ...args], input, {
        NUVIKWORK_ONLY_FOLDER: place.taskFolder,
        NUVIKWORK_ATTACHED_FILES: JSON.stringify(approved),
        ...(target.original && { NUVIKWORK_CHANGED_FILE: target.original }),
      }),
    };
  } catch {
    // A path that cannot be checked needs approval like any other command.
    return undefined;
  }
}

/** Throws if the input is a file that cannot be shown. */
async function readInput(
  { input, inputFile }: SingleCall,
  place: Place,
): Promise<string | undefined> {
  if (inputFile === undefined) return input;
  const file = await resolveJudgedPath(inputFile, place.directory);
  const isInside = !hasParentSegment(inputFile) && isPathInside(place.taskFolder, file);
  const text = isInside && (await readReplacedFile(file))?.text;
  if (!text) throw new Error('The input has no text in the folder');
  return text;
}

/** Returns real paths. What is no file's name becomes one that does not exist. */
function resolveNames(names: string[], directory: string): Promise<string[]> {
  return Promise.all(
    names.map((name) =>
      resolveJudgedPath(name.replace(/^--[\w-]+=/, '').replace(pageList, ''), directory),
    ),
  );
}

/** Returns what the call writes. The scripts replace a file only with "--overwrite", and otherwise fail. */
async function findTarget(
  action: string,
  document: string,
  args: string[],
  { directory, taskFolder, isAttached }: Place,
): Promise<Pick<DocumentCommand, 'effect' | 'path' | 'original'> | undefined> {
  const copy = readOption(args, 'to');
  const written = {
    read: undefined,
    calculate: undefined,
    render: copy,
    create: document,
    merge: document,
    edit: copy ?? document,
  };
  if (!Object.hasOwn(written, action)) return undefined;
  const name = written[action as keyof typeof written];
  const file = await resolveJudgedPath(name ?? document, directory);
  if (name === undefined) return { effect: 'none', path: file };
  if (!isPathInside(taskFolder, file)) {
    const isOriginal = action === 'edit' && copy === undefined && isAttached?.(file);
    return isOriginal ? { effect: 'change', path: file, original: file } : undefined;
  }
  if (isHidden(file, { taskFolder })) return undefined;
  // With any other name, the script makes a folder of pictures.
  if (action === 'render' && path.extname(file).toLowerCase() !== '.pdf') return undefined;
  const exists = await stat(file).then(
    () => true,
    () => false,
  );
  if (action === 'edit' && copy === undefined)
    return { effect: exists ? 'change' : 'none', path: file };
  if (!exists) return { effect: 'create', path: file };
  return { effect: args.includes('--overwrite') ? 'replace' : 'none', path: file };
}

function isHidden(file: string, { taskFolder }: Pick<Place, 'taskFolder'>): boolean {
  const segments = path.relative(taskFolder, file).split(path.sep);
  return segments.some((segment) => segment.startsWith('.'));
}

function readOption(args: string[], name: string): string | undefined {
  const index = args.findLastIndex((arg) => arg === `--${name}` || arg.startsWith(`--${name}=`));
  if (index < 0) return undefined;
  return args[index] === `--${name}` ? args[index + 1] : args[index]?.slice(name.length + 3);
}

function confine(
  words: string[],
  input: string | undefined,
  variables: Record<string, string>,
): string {
  const call = [
    // The packaged application is itself the interpreter.
    'NUVIKWORK_RUN_AS_SCRIPT=1',
    ...Object.entries(variables).map(([name, value]) => `${name}=${quoteForBash(value)}`),
    ...[process.execPath, ...words].map(quoteForBash),
  ].join(' ');
  if (input === undefined) return call;
  const lines = input.replace(/\n$/, '').split('\n');
  let end = 'END';
  while (lines.includes(end)) end += '_';
  return [`${call} <<'${end}'`, ...lines, end].join('\n');
}

async function isUnmodifiedScript(
  script: string,
  skill: string,
  { bundled, managed }: SkillDirectories,
): Promise<boolean> {
  const original = path.join(bundled, skill, 'scripts');
  const copy = path.join(await realpath(managed), skill, 'scripts');
  if ((await realpath(script)) !== path.join(copy, `${skill}.mjs`)) return false;
  // Node looks for optional packages beside the script first, so an added neighbour could run too.
  for (const name of await readdir(copy)) {
    const actual = await readFile(path.join(copy, name));
    if (!actual.equals(await readFile(path.join(original, name)))) return false;
  }
  return true;
}

function getDefaultSkillDirectories(): SkillDirectories {
  return {
    bundled: path.join(applicationDirectory(), 'dist/skills'),
    managed: getManagedSkillsDir(),
  };
}
