import {
  type DeleteTarget,
  noTargets,
  parseCmdDeleteTargets,
  parsePosixDeleteTargets,
  type PathOptions,
  resolveTargetTokens,
  type TargetResolution,
} from '#main/lib/security/deletes/delete-parsers.ts';
import {
  extractNestedShellCommand,
  findExecutableIndex,
} from '#main/lib/security/deletes/nested-commands.ts';
import {
  isRedirection,
  normalizeExecutableName,
  type ShellDialect,
  splitCompoundCommands,
  splitShellCommands,
  splitShellWords,
} from '#main/lib/security/deletes/shell-words.ts';
import { extractPowerShellDeletePaths } from '../sandbox/host-shell/command-paths.ts';
import { deletesFiles, withoutHereDocuments } from './delete-commands.ts';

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
  dialect: ShellDialect = 'posix',
): TargetResolution {
  const targets: DeleteTarget[] = [];
  let cwd = startDirectory;
  const segments =
    dialect === 'posix'
      ? splitCompoundCommands(withoutHereDocuments(command))
      : splitShellCommands(command, dialect);
  for (const segment of segments) {
    const words = splitShellWords(
      segment.replace(/^(?:(?:then|else|do)\s+|[({]\s*)+/, ''),
      dialect,
    );
    const index = findExecutableIndex(words);
    const name = normalizeExecutableName(words[index]?.value ?? '');
    const args = words.slice(index + 1);
    if (['cd', 'pushd', 'popd'].includes(name)) {
      const moved = resolveTargetTokens(args, cwd, false, options);
      const isCertain = args.length === 1 && args[0]!.value !== '-' && !segment.startsWith('(');
      cwd = isCertain && moved.kind === 'resolved' ? moved.targets[0]!.path : undefined;
      continue;
    }
    const nested = extractNestedShellCommand(name, args);
    let plan: TargetResolution | undefined;
    if (nested.kind === 'resolved')
      plan = planShellDeletion(nested.command, cwd, options, nested.dialect);
    else if (deleters[dialect].includes(name))
      plan = targetParsers[dialect](name, args, cwd, options);
    else if (dialect === 'posix' && deletesFiles(segment)) plan = noTargets(name);
    if (plan?.kind === 'unresolved') return plan;
    targets.push(...(plan?.targets ?? []));
  }
  return { kind: 'resolved', targets };
}
