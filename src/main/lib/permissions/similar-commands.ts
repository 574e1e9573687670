import path from 'node:path';
import { scriptName } from './named-scripts.ts';
import { isRepeatable } from './repeatable-command.ts';
import { readShellScript } from './shell-commands/read-script.ts';
import type { Redirection, ShellWord, SimpleCommand } from './shell-commands/shell-command.ts';
import { findCommandsStartedBy, programName } from './shell-commands/started-commands.ts';
import { isDevice, writesFile } from './shell-commands/writes-file.ts';

/** What sends, shares, pays or deletes is approved each time. Such a word can stand anywhere in a command. */
const consequences = new Set(
  (
    'aws curl ftp mailx mutt nc ncat netcat rclone rsync scp sendmail sftp socat ssh telnet wget ' +
    'deploy forward invite post publish push release reply send share transfer upload ' +
    'buy order pay ' +
    'alter clean delete destroy drop erase insert kill prune purge remove reset rm rmdir shred truncate uninstall ' +
    'unlink update wipe'
  ).split(' '),
);
/** The operands of these programs are files, numbers and texts, and never code or the name of another command. */
const dataPrograms = new Set(
  (
    'cat cmp convert cp cut diff echo ffmpeg ffprobe file grep gzip head ls magick md5sum mkdir pandoc pdfinfo ' +
    'pdftoppm pdftotext printf sha256sum soffice sort stat tail tesseract touch unzip wc zip'
  ).split(' '),
);
/**
 * Hidden files hold what other programs run, and in "https://…" or "macro:///…" there is more than a name. The names "..",
 * "." and "/" stand for a folder that holds others.
 */
const specialName = /:|(?:^|\/)\.[^./]|(?:^|\/)\.\.?\/*$|^\/+$/;
/** A word such as "status" can be the name of a command. */
const commandWord = /^[a-z][a-z-]*$/;

/**
 * Returns what a command has in common with those that differ only in file names, numbers and texts. Files count as
 * different if they lie in other folders. Returns undefined if each run needs its own approval.
 */
export function describeSimilarCommands(
  command: string,
  environment: 'local' | 'sandbox' | 'vm',
): { common: string; isExact: boolean } | undefined {
  // Only a sandbox or virtual machine confines what the agent may have written into a script since the approval.
  if (environment === 'local' && !isRepeatable(command)) return undefined;
  const script = readShellScript(command);
  if (!script || command.split(/[^\w.-]+/).some(hasConsequences)) return undefined;
  const redirections = script.commands.flatMap((call) => call.redirections);
  if (redirections.some(({ target }) => isDevice(target.value))) return undefined;
  let common = script.text;
  // From the end, so that the positions of the earlier ones stay right.
  const values = script.commands.flatMap(listValues).toSorted((a, b) => b.start - a.start);
  for (const { start, end, value } of values) {
    common = `${common.slice(0, start)}<${path.posix.dirname(value)}>${common.slice(end)}`;
  }
  return { common, isExact: common === script.text };
}

/** Finds "send" in "messages-send" and "sendMessage", but not in "send.txt". */
function hasConsequences(word: string): boolean {
  const parts = word.includes('.') ? [word] : word.split(/[-_]|(?<=[a-z])(?=[A-Z])/);
  return parts.some((part) => consequences.has(part.toLowerCase()));
}

/** In a hidden file or a script, a text is what other programs run. */
function writesCode(redirection: Redirection): boolean {
  const { value } = redirection.target;
  return writesFile(redirection) && (specialName.test(value) || scriptName.test(value));
}

function listValues(command: SimpleCommand): ShellWord[] {
  const [program, ...args] = command.words;
  const started = findCommandsStartedBy(command).commands.flatMap(({ programs }) => programs);
  if (!program || program.dynamic || started.length > 1) return [];
  if (command.redirections.some(writesCode)) return [];
  const isOperand = ({ value, dynamic }: ShellWord): boolean => !dynamic && !value.startsWith('-');
  const isValue = (word: ShellWord): boolean => isOperand(word) && !specialName.test(word.value);
  if (dataPrograms.has(programName(program.value))) return args.filter(isValue);
  // The first operand can be a script or its text. Behind an option, it can also be the option's value, and the next is it.
  if (!args[0] || !isOperand(args[0])) return [];
  const isName = ({ value }: ShellWord): boolean =>
    commandWord.test(value) || scriptName.test(value);
  return args.slice(1).filter((word) => isValue(word) && !isName(word));
}
