import {
  findStartedCommands,
  programName,
  type StartedCommand,
} from '#main/lib/permissions/shell-commands/started-commands.ts';

const deleters = ['rm', 'unlink', 'shred'];
const deleterInText = new RegExp(String.raw`(?:^|[\s;&|(/'"\x60])(?:${deleters.join('|')})\s`);
const gitOptionsWithValue = ['-C', '-c', '--git-dir', '--work-tree', '--namespace'];
const dryRun = /^-[a-zA-Z]*n|^--dry-run$/;

/**
 * Returns whether the command appears to delete files permanently. This prevents accidents; it is not a security
 * boundary.
 */
export function deletesFiles(command: string): boolean {
  return deletesThrough(findStartedCommands(command));
}

/** Returns whether one of the started commands deletes files. A text that cannot be read is searched for names. */
export function deletesThrough({
  commands,
  unread,
}: Pick<ReturnType<typeof findStartedCommands>, 'commands' | 'unread'>): boolean {
  return commands.some(isDeletion) || unread.some((text) => deleterInText.test(text));
}

function isDeletion({ words, programs }: StartedCommand): boolean {
  // A variable in front of a program usually holds a launcher such as sudo.
  const candidates = words[0]?.dynamic === 'expansion' ? words : programs;
  const names = candidates.map(({ value }) => programName(value));
  if (names.some((name) => deleters.includes(name))) return true;
  const argsOf = (name: string): string[] => {
    const index = names.indexOf(name);
    return index < 0
      ? []
      : words.slice(words.indexOf(candidates[index]!) + 1).map(({ value }) => value);
  };
  return (
    argsOf('find').includes('-delete') ||
    cleansRepository(argsOf('git')) ||
    mirrorsFolder(argsOf('rsync'))
  );
}

function cleansRepository(args: string[]): boolean {
  const start = args.findIndex(
    (arg, index) => !arg.startsWith('-') && !gitOptionsWithValue.includes(args[index - 1] ?? ''),
  );
  return args[start] === 'clean' && !args.slice(start).some((arg) => dryRun.test(arg));
}

function mirrorsFolder(args: string[]): boolean {
  const deletes = args.some((arg) => /^--(?:del$|delete|remove-source-files$)/.test(arg));
  return deletes && !args.some((arg) => dryRun.test(arg));
}
