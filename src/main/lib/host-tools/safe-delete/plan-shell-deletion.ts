import {
  type DeleteTarget,
  noTargets,
  parseCmdDeleteTargets,
  parsePosixDeleteTargets,
  type PathOptions,
  resolveTargetTokens,
  type TargetResolution,
  unresolved,
} from '#main/lib/security/deletes/delete-parsers.ts';
import {
  extractNestedShellCommand,
  findExecutableIndex,
} from '#main/lib/security/deletes/nested-commands.ts';
import {
  fromPosixWord,
  isRedirection,
  type ShellDialect,
  type ShellWord,
  splitShellCommands,
  splitShellWords,
} from '#main/lib/security/deletes/shell-words.ts';
import { readShellScript } from '#main/lib/permissions/shell-commands/read-script.ts';
import type {
  ShellProcess,
  Statement,
} from '#main/lib/permissions/shell-commands/shell-command.ts';
import {
  findCommandsStartedBy,
  programName,
} from '#main/lib/permissions/shell-commands/started-commands.ts';
import { extractPowerShellDeletePaths } from '../sandbox/host-shell/command-paths.ts';
import { deletesFiles, deletesThrough } from '../shell/delete-commands.ts';

/** A call within a command line of any dialect. */
interface Call {
  words: ShellWord[];
  /** Calls of the same process share a working directory. */
  process: ShellProcess;
  /** Set if the call runs only once those before it in the statement have succeeded. */
  chain?: Statement;
  /** The here-documents that a shell would run. */
  inputs: string[];
  /** Returns whether the call deletes files in a way that names no targets. */
  isIndirectDeletion: () => boolean;
}

interface Place {
  /** Undefined if the folder is not certain. */
  folder: string | undefined;
  /** Where the process is instead if its last "cd" has failed. Calls of the same chain do not run then. */
  fallback?: { folder: string | undefined; chain?: Statement };
}

/** Deeper nesting is unresolved. It could also repeat its whole text at each level. */
const maxDepth = 8;
/** The system refuses longer paths. */
const maxPathLength = 4096;
const shellNames = /^(?:ba|z|da|k|a)?sh$/;
const noDeletion: TargetResolution = { kind: 'resolved', targets: [] };
const cmdDeleters = ['del', 'erase', 'deltree', 'rd', 'rmdir'];
const deleters: Record<ShellDialect, string[]> = {
  posix: ['rm', 'unlink', 'shred'],
  cmd: cmdDeleters,
  powershell: [...cmdDeleters, 'rm', 'ri', 'remove-item'],
};

const parsePowerShellDeleteTargets: typeof parsePosixDeleteTargets = (name, args, cwd, options) => {
  const end = args.findIndex(isRedirection);
  const words = end < 0 ? args : args.slice(0, end);
  const paths = extractPowerShellDeletePaths([name, ...words.map(({ raw }) => raw)]);
  // PowerShell expands wildcards and lists itself, also where no shell would.
  if (!paths || paths.some((file) => /[*?[,']/.test(file))) return noTargets(name);
  const targets = words.filter(({ raw }) => paths.includes(raw));
  const isRecursive = words.some(({ value }) => /^-r/i.test(value));
  return resolveTargetTokens(targets, cwd, isRecursive, options);
};

const targetParsers: Record<ShellDialect, typeof parsePosixDeleteTargets> = {
  posix: parsePosixDeleteTargets,
  cmd: parseCmdDeleteTargets,
  powershell: parsePowerShellDeleteTargets,
};

/** Returns what a command line would delete. A deletion whose targets it cannot name is unresolved. */
export function planShellDeletion(
  command: string,
  startDirectory: string | undefined,
  options: PathOptions,
): TargetResolution {
  return plan(command, { folder: startDirectory }, options, 'posix', 0);
}

function plan(
  command: string,
  start: Place,
  options: PathOptions,
  dialect: ShellDialect,
  depth: number,
): TargetResolution {
  const calls = depth > maxDepth ? undefined : listCalls(command, dialect);
  if (!calls) return deletesFiles(command) ? unresolved('命令无法解析。') : noDeletion;
  const targets: DeleteTarget[] = [];
  const places = new Map<ShellProcess, Place>();
  for (const call of calls) {
    const index = findExecutableIndex(call.words);
    const name = programName(call.words[index]?.value ?? '');
    const args = call.words.slice(index + 1);
    const place = findPlace(call, places, start);
    if (['cd', 'pushd', 'popd'].includes(name)) {
      const folder = changeDirectory(args, place.folder, options);
      places.set(call.process, { folder, fallback: { folder: place.folder, chain: call.chain } });
      continue;
    }
    const planText = (text: string, inner: ShellDialect) =>
      plan(text, place, options, inner, depth + 1);
    const nested = extractNestedShellCommand(name, args);
    let plans: TargetResolution[] = [];
    if (nested.kind === 'resolved') plans = [planText(nested.command, nested.dialect)];
    else if (shellNames.test(name)) plans = call.inputs.map((text) => planText(text, 'posix'));
    else if (deleters[dialect].includes(name))
      plans = planTargets(place, (cwd) => targetParsers[dialect](name, args, cwd, options));
    if (plans.length === 0 && call.isIndirectDeletion()) plans = [noTargets(name)];
    for (const found of plans) {
      if (found.kind === 'unresolved') return found;
      targets.push(...found.targets);
    }
  }
  return { kind: 'resolved', targets };
}

function planTargets(
  { folder, fallback }: Place,
  resolve: (cwd: string | undefined) => TargetResolution,
): TargetResolution[] {
  const expected = resolve(folder);
  const others = fallback && resolve(fallback.folder);
  if (expected.kind === 'unresolved' || others?.kind !== 'resolved') return [expected];
  const known = new Set(expected.targets.map((target) => target.path));
  const targets = others.targets.filter((target) => !known.has(target.path));
  const unexpected = targets.map((target) => ({ ...target, isUnexpected: true }));
  return [expected, { kind: 'resolved', targets: unexpected }];
}

/** Returns undefined if the new directory is not certain. */
function changeDirectory(
  args: ShellWord[],
  cwd: string | undefined,
  options: PathOptions,
): string | undefined {
  const moved = resolveTargetTokens(args, cwd, false, options);
  if (moved.kind === 'unresolved' || args.length !== 1 || args[0]!.value === '-') return undefined;
  const { path } = moved.targets[0]!;
  return path.length <= maxPathLength ? path : undefined;
}

function listCalls(command: string, dialect: ShellDialect): Call[] | undefined {
  if (dialect !== 'posix') {
    const process = {};
    return splitShellCommands(command, dialect).map((text) => ({
      words: splitShellWords(text),
      process,
      inputs: [],
      isIndirectDeletion: () => false,
    }));
  }
  const script = readShellScript(command);
  const chains = new Map<object, Statement | undefined>();
  // Inner statements come first.
  for (const statement of script?.statements ?? []) {
    const isChain = !script!.text.slice(statement.start, statement.end).includes('||');
    for (const call of statement.commands)
      if (!chains.has(call)) chains.set(call, isChain ? statement : undefined);
  }
  return script?.commands.map((call, index, calls) => ({
    words: call.words.map(fromPosixWord),
    process: call.process,
    chain: chains.get(call),
    inputs: call.redirections.flatMap(({ operator, target, body }) =>
      operator === '<<<' ? target.value : (body?.text ?? []),
    ),
    isIndirectDeletion: () => deletesThrough(findCommandsStartedBy(call, calls[index - 1])),
  }));
}

/** A subshell starts where its parent is. */
function findPlace(
  { process, chain }: Call,
  places: ReadonlyMap<ShellProcess, Place>,
  start: Place,
): Place {
  for (let each: ShellProcess | undefined = process; each; each = each.parent) {
    const place = places.get(each);
    if (!place) continue;
    const isCertain = chain !== undefined && place.fallback?.chain === chain;
    return isCertain ? { folder: place.folder } : place;
  }
  return start;
}
