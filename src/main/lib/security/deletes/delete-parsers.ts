import path from 'node:path';
import { isRedirection, type ShellWord } from './shell-words.ts';

export interface DeleteTarget {
  path: string;
  /** The word as it was written. */
  source: string;
  recursive: boolean;
  /** Set if this is deleted only because an earlier command, such as a "cd", has failed. */
  isUnexpected?: boolean;
}

export type TargetResolution =
  | { kind: 'resolved'; targets: DeleteTarget[] }
  | { kind: 'unresolved'; reason: string };

export interface PathOptions {
  homeDirectory: string;
  platform: NodeJS.Platform;
}

/** The working directory is undefined if an earlier command has changed it in an unknown way. */
type Directory = string | undefined;

const shredValueOptions = ['-n', '-s', '--iterations', '--size', '--random-source'];

export function unresolved(reason: string): TargetResolution {
  return { kind: 'unresolved', reason: `删除目标不明确：${reason}` };
}

export function noTargets(command: string): TargetResolution {
  return unresolved(`${command} 命令没有提供具体删除路径。`);
}

/** Reads the targets from the arguments of rm, unlink or shred. */
export function parsePosixDeleteTargets(
  command: string,
  words: readonly ShellWord[],
  cwd: Directory,
  options: PathOptions,
): TargetResolution {
  const targets: ShellWord[] = [];
  let recursive = false;
  for (let index = 0; index < words.length; index++) {
    const word = words[index]!;
    if (isRedirection(word)) break;
    if (word.value === '--') {
      targets.push(...words.slice(index + 1));
      break;
    }
    if (!/^-./.test(word.value)) targets.push(word);
    else if (command === 'shred' && shredValueOptions.includes(word.value)) index++;
    else recursive ||= /^-[a-z]*r|^--r(?:ec\w*|e)?$/i.test(word.value);
  }
  return targets.length > 0
    ? resolveTargetTokens(targets, cwd, recursive, options)
    : noTargets(command);
}

/** Reads the targets from the arguments of del, erase, deltree, rd or rmdir. */
export function parseCmdDeleteTargets(
  command: string,
  words: readonly ShellWord[],
  cwd: Directory,
  options: PathOptions,
): TargetResolution {
  const targets: ShellWord[] = [];
  let recursive = command === 'deltree';
  for (const word of words) {
    if (isRedirection(word)) break;
    if (word.value.toLowerCase() === '/s') {
      if (command === 'del' || command === 'erase')
        return unresolved(`${command} /S 会按文件名递归筛选目标，请先列出具体路径后重试。`);
      recursive = true;
    }
    if (/^\/[a-z?](?::.*)?$/i.test(word.value)) continue;
    if (/^-./.test(word.value))
      return unresolved(`${command} 包含不受支持的 CMD 参数“${word.raw}”。`);
    if (/[?*[]/.test(word.value))
      return unresolved(`路径“${word.raw}”包含 CMD 通配符，请先列出具体路径后重试。`);
    targets.push(word);
  }
  return targets.length > 0
    ? resolveTargetTokens(targets, cwd, recursive, options)
    : noTargets(command);
}

export function resolveTargetTokens(
  words: readonly ShellWord[],
  cwd: Directory,
  recursive: boolean,
  options: PathOptions,
): TargetResolution {
  const targets: DeleteTarget[] = [];
  for (const word of words) {
    const { raw, value, dynamicReason } = word;
    if (dynamicReason) return unresolved(`路径“${raw}”${dynamicReason}，请先列出具体路径后重试。`);
    if (value === '') return unresolved('删除路径不能为空。');
    const resolved = resolveLiteralPath(word, cwd, options);
    if (resolved === undefined) return unresolved(`无法基于当前工作目录解析路径“${raw}”。`);
    targets.push({ path: resolved, source: raw, recursive });
  }
  return { kind: 'resolved', targets };
}

function resolveLiteralPath(
  { raw, value }: ShellWord,
  cwd: Directory,
  { homeDirectory, platform }: PathOptions,
): string | undefined {
  const paths = platform === 'win32' ? path.win32 : path.posix;
  if (value.includes('\0')) return undefined;
  // A tilde before a name stands for another user's home directory.
  if (raw.startsWith('~'))
    return /^~(?:\/|$)/.test(raw) ? paths.join(homeDirectory, value.slice(1)) : undefined;
  const native = platform === 'win32' ? value.replace(/^\/([a-z])\//i, '$1:/') : value;
  // A trailing separator stays, because it makes the command follow a link to a folder.
  if (paths.isAbsolute(native)) return paths.normalize(native);
  return cwd === undefined ? undefined : paths.join(cwd, native);
}
