import { opendir, readdir } from 'node:fs/promises';
import path from 'node:path';
import type { FileAccess } from '#platform/agent-sdk/tools/file-access.ts';
import { isPathInside } from '#platform/system/path-inside.ts';
import { isCalculation, isHarmlessAwk, isHarmlessJq } from './harmless-programs.ts';
import { hasParentSegment } from './shell-commands/plain-command.ts';
import { readLiteralWords, readShellScript } from './shell-commands/read-script.ts';
import type { ShellWord, SimpleCommand } from './shell-commands/shell-command.ts';
import { writesFile } from './shell-commands/writes-file.ts';

interface Place {
  directory: string;
  taskFolder: string;
  files: FileAccess;
  /** Returns whether the user has attached the file with this real path, and so lets the agent read it. */
  isAttached?: (file: string) => boolean;
}

/** Returns the arguments that may be files, or undefined if the program could do more than print. */
type ReadOperands = (args: string[]) => string[] | undefined;

const maxFolders = 20;
const maxMatches = 1000;
/** Longer programs of "awk" and the like are no quick look at a file. */
const maxProgramLength = 1000;

/**
 * These programs print what their operands, which are files, hold or are like. With these options, they neither follow links
 * nor wait for more. Only "grep" searches the content of folders.
 */
const readers = new Map([
  ['ls', /^-[a-zA-KM-Z\d]+$/],
  ['cat', /^-[a-zA-Z]+$/],
  ['head', /^-[a-zA-Z\d]+$/],
  ['tail', /^-[a-eg-zA-EG-Z\d]+$/],
  ['wc', /^-[a-zA-Z]+$/],
  ['grep', /^(?:-[abceg-zA-QS-Z\d]+|--(?:in|ex)clude(?:-dir)?=.*)$/],
  ['sort', /^-(?:[bdfghinruV]*(?:k[\d.,bdfghinrV]*)?|t.?)$/],
  ['cut', /^-(?:[bcf][\d,-]*|d.?|s)$/],
  ['stat', /^-[a-zA-Z]$/],
  ['file', /^-[bi]+$/],
  ['du', /^-[acdhkms\d]+$/],
  ['cmp', /^-[bls]$/],
  ['diff', /^-(?:[bBiqsuwy]+|U\d+)$/],
  ['column', /^-(?:t|t?s.?)$/],
  ['comm', /^-[123]+$/],
  ['fold', /^-(?:s|s?w\d*)$/],
  ['nl', /^-ba$/],
  ['paste', /^-(?:s|s?d.?)$/],
  ['md5sum', /^-b$/],
  ['sha256sum', /^-b$/],
  ['find', /^-(?:i?name|type|(?:max|min)depth|size|mtime|o|not|print|ls|\d+)$/],
  ['test', /^-[defrswxz]$/],
  ['[', /^-[defrswxz]$/],
]);

/** These programs can look at the folder that they run in, and so do the tools for which "pwd" stands in a relayed command. */
const listers = new Set(['du', 'find', 'ls', 'pwd']);

const isOption = (arg: string): boolean => arg.startsWith('-');

/** Accepts arguments that are no files, if all of them match. */
const texts =
  (allowed: RegExp): ReadOperands =>
  (args) =>
    args.every((arg) => allowed.test(arg)) ? [] : undefined;

const anyTexts = texts(/^/);
const noArguments = texts(/^(?!)/);
const oneOption: ReadOperands = (args) =>
  args.length > 1 ? undefined : texts(/^-[a-zA-Z]+$/)(args);
const only =
  (...allowed: string[]): ReadOperands =>
  (args) =>
    allowed.includes(args.join(' ')) ? [] : undefined;

const dateArgument = /^(?:\+|--date=|--iso-8601|--rfc-3339=|-I|--utc$|-[uR]$)/;
/** With such arguments, these programs print only lines of their operands, the time or what the computer is like. */
const printers = new Map<string, ReadOperands>([
  [
    'date',
    (args) =>
      texts(dateArgument)(args.filter((arg, index) => arg !== '-d' && args[index - 1] !== '-d')),
  ],
  ['df', texts(/^-[hk]$/)],
  ['hostname', noArguments],
  ['id', oneOption],
  ['nproc', noArguments],
  ['pwd', oneOption],
  ['true', noArguments],
  ['uname', oneOption],
  ['uptime', noArguments],
  ['whoami', noArguments],
  ['git', only('--version')],
  ['node', only('--version', '-v')],
  ['python3', runPython],
  ['basename', anyTexts],
  ['dirname', anyTexts],
  ['echo', anyTexts],
  ['printf', texts(/^(?!-)(?:[^%]|%[%sdbq]|%\d?\.\d[fg])*$/)],
  ['seq', texts(/^-?\d{1,6}$/)],
  // It would write what another program prints into a temporary file.
  ['tac', (files) => (files.length > 0 && !files.some(isOption) ? files : undefined)],
  ['tr', anyTexts],
  ['which', anyTexts],
  ['command', ([option]) => (option === '-v' ? [] : undefined)],
  // The second operand would be the file that it writes.
  ['uniq', texts(/^-[cdiu]+$/)],
  ['sed', readLines],
  ['awk', runAwk],
  ['iconv', convertText],
  ['jq', runJq],
  ['pdftotext', readPdf],
  ['unzip', listArchive],
]);

/** Reads a call such as "sed -n 5,20p a.md". Most other scripts could write files. */
function readLines([option, script = '', ...files]: string[]): string[] | undefined {
  const isPrinting = option === '-n' && /^(?:\d+|\$)(?:,(?:\d+|\$))?p$/.test(script);
  return isPrinting && !files.some(isOption) ? files : undefined;
}

/** Reads a call such as "awk -F, '{ sum += $2 } END { print sum }' a.csv". */
function runAwk(args: string[]): string[] | undefined {
  let start = 0;
  while (/^-[Fv]/.test(args[start] ?? '')) start += args[start]!.length === 2 ? 2 : 1;
  return runHarmless(isHarmlessAwk, args.slice(start));
}

function runPython(args: string[]): string[] | undefined {
  const [option, program = ''] = args;
  if (option === '-c' && args.length === 2) return runHarmless(isCalculation, [program]);
  return only('--version', '-V')(args);
}

/** Reads a call such as "jq -r '.items | length' a.json". */
function runJq(args: string[]): string[] | undefined {
  const start = args.findIndex((arg) => !/^-[cerS]+$/.test(arg));
  return start < 0 ? undefined : runHarmless(isHarmlessJq, args.slice(start));
}

function runHarmless(
  isHarmless: (program: string) => boolean,
  [program = '', ...files]: string[],
): string[] | undefined {
  if (program.length > maxProgramLength || [program, ...files].some(isOption)) return undefined;
  return isHarmless(program) ? files : undefined;
}

/** Reads a call such as "iconv -f latin1 -t utf8 a.csv". With a slash, the name of an encoding would be that of a file. */
function convertText(args: string[]): string[] | undefined {
  const [option = '', encoding = '', ...rest] = args;
  if (option === '-c') return convertText(args.slice(1));
  if (!/^-[ft]$/.test(option)) return args.some(isOption) ? undefined : args;
  return /^[\w.:-]+(?:\/\/(?:IGNORE|TRANSLIT))?$/.test(encoding) ? convertText(rest) : undefined;
}

/** Reads a call such as "pdftotext -layout a.pdf -", which would write a file without the last word. */
function readPdf(args: string[]): string[] | undefined {
  const isPage = (index: number): boolean => /^-[fl]$/.test(args[index - 1] ?? '');
  const [file = '', output, ...more] = args.filter(
    (arg, index) => !/^-(?:f|l|layout|raw|nopgbrk)$/.test(arg) && !isPage(index),
  );
  return output === '-' && more.length === 0 && !isOption(file) ? [file] : undefined;
}

/** Reads a call such as "unzip -l a.zip". The program reads patterns by itself. */
function listArchive([option, file = '', ...more]: string[]): string[] | undefined {
  const isPlain = /^[^-*?[][^*?[]*\.\w+$/.test(file) && more.length === 0;
  return option === '-l' && isPlain ? [file] : undefined;
}

/**
 * Returns the real paths that a command such as "date; cd reports && head june.md | wc -l" reads, if it only tells the time
 * and the like, or lists and prints files inside the task's folder and those that the user has attached. Returns undefined
 * for any other command.
 */
export async function listReadFiles(
  command: string,
  { directory, taskFolder, files, isAttached = () => false }: Place,
): Promise<string[] | undefined> {
  const script = readShellScript(command);
  if (!script?.isPlainList || script.hasHiddenEffects || script.commands.length === 0)
    return undefined;
  // If a "cd" fails, the rest runs in the previous folder, so every possible folder is checked.
  const folders = new Set([directory]);
  const read = new Set<string>();
  const isOpen = (target: string) => isPathInside(taskFolder, target) || isAttached(target);
  for (const call of script.commands) {
    const inputs = call.redirections.filter(({ operator }) => operator === '<');
    const redirections = call.redirections.filter((each) => !inputs.includes(each));
    const operands = readOperands({ ...call, redirections });
    const sources = readLiteralWords(inputs.map(({ target }) => target));
    if (!operands || !sources || sources.some(hasParentSegment)) return undefined;
    const isMove = call.words[0]!.value === 'cd';
    const patterns = call.words.filter(({ dynamic }) => dynamic === 'pattern');
    const matches = await Promise.all(
      patterns.flatMap((pattern) => Array.from(folders, (place) => findMatches(pattern, place))),
    );
    const program = call.words[0]!.value;
    const isNamed = program !== 'find' && operands.length > 0;
    const own = listers.has(program) && !isNamed ? ['.'] : [];
    const named = [...operands, ...sources, ...own].flatMap((name) =>
      Array.from(folders, (place) => path.resolve(place, name)),
    );
    const isSearch = program === 'grep' && call.words.some(({ value }) => /^-\w*r/.test(value));
    // Of two folders, "diff" compares the files. Without a file, "grep -r" searches the folder that it runs in.
    const roots = [...(isSearch ? folders : []), ...named, ...matches.flat()];
    const searched =
      isSearch || program === 'diff' ? await Promise.all(roots.map((root) => listBelow(root))) : [];
    for (const file of [...named, ...matches.flat(), ...searched.flat()]) {
      const target = file && (await files.resolve(file).catch(() => undefined));
      if (!target || !(isMove || isOpen(target))) return undefined;
      read.add(target);
      if (isMove) folders.add(target);
    }
    if (folders.size > maxFolders) return undefined;
  }
  return isPathInside(taskFolder, directory) ? [...read] : undefined;
}

const confiningOptions: Readonly<Record<string, string>> = {
  // It could fill the disk with what another program prints, and leave it there when it is stopped. Without enough memory, it fails.
  sort: '-S1G -T/dev/null',
  // Warnings and failures would load modules from the folder of the task.
  python3: '-I',
};

/** Adds the options without which some programs could do more than print. */
export function confineReaders(command: string): string {
  const { commands, text } = readShellScript(command)!;
  return commands.reduceRight((all, { words: [program] }) => {
    const options = program && confiningOptions[program.value];
    return options ? `${all.slice(0, program.end)} ${options}${all.slice(program.end)}` : all;
  }, text);
}

/** Returns the files that the call reads, apart from those of patterns, or undefined if it may do more than print. */
function readOperands({ words, assignments, redirections }: SimpleCommand): string[] | undefined {
  const isSilent = redirections.every(
    (each) => !each.operator.startsWith('<') && !each.target.dynamic && !writesFile(each),
  );
  const literal = words.filter(({ dynamic }) => dynamic !== 'pattern');
  const [program = '', ...args] = readLiteralWords(literal) ?? [];
  if (assignments.length > 0 || !isSilent || words[0]?.dynamic) return undefined;
  const options = readers.get(program);
  // A pattern that matches no file stays as it is.
  const patterns = words.filter(({ dynamic }) => dynamic === 'pattern');
  if (patterns.some(({ value }) => isOption(value) && !options?.test(value))) return undefined;
  const isMove = program === 'cd' && args.length === 1 && !isOption(args[0]!);
  if (options || isMove) {
    const isHarmless = args.every((arg) => !isOption(arg) || options?.test(arg));
    const operands = args.filter((arg) => !isOption(arg));
    return isHarmless && !operands.some(hasParentSegment) ? operands : undefined;
  }
  // For these, a file's name would mean something else.
  const operands = literal.length === words.length ? printers.get(program)?.(args) : undefined;
  return operands?.some(hasParentSegment) ? undefined : operands;
}

/**
 * Returns what the shell may put into the place of a pattern such as "reports/*.csv", with the folder. Undefined stands for
 * anything else.
 */
async function findMatches(
  { value }: ShellWord,
  directory: string,
): Promise<(string | undefined)[]> {
  const { dir, base } = path.posix.parse(value);
  if (!/^[^*?[\]{}]*$/.test(dir) || !/^[^.[\]{}][^[\]{}]*$/.test(base) || hasParentSegment(dir))
    return [undefined];
  const folder = path.resolve(directory, dir);
  const names = (await readdir(folder).catch(() => [])).filter((name) => !name.startsWith('.'));
  // A file's name can look like an option.
  if (names.length > maxMatches || (dir === '' && names.some(isOption))) return [undefined];
  return [folder, ...names.map((name) => path.join(folder, name))];
}

/** Returns what lies in a folder and those below it, or undefined in the list if it is too much. */
async function listBelow(folder: string | undefined): Promise<(string | undefined)[]> {
  const found: string[] = [];
  const entries = folder && (await opendir(folder, { recursive: true }).catch(() => undefined));
  if (!entries) return [];
  try {
    for await (const entry of entries) {
      if (found.length === maxMatches) return [undefined];
      found.push(path.join(entry.parentPath, entry.name));
    }
  } catch {
    // A folder that another program has removed meanwhile, or that is closed.
    return [undefined];
  }
  return found;
}
