import path from 'node:path';
import { CodedError } from '#shared/errors.ts';
import { getVmMountPath, translateVmToHost } from '../vm-paths.ts';

/**
 * Translates a command line from the guest into host paths. `roots` holds the workspace and then the additional
 * directories. `readOnlyDirectories` have mounts of their own. Throws if a path tries to leave its mount.
 */
export function translateCommonCliVmInvocation(
  cwd: string | undefined,
  argv: readonly string[],
  roots: readonly string[],
  readOnlyDirectories: readonly string[] = [],
): { cwd: string; argv: string[] } {
  const [workspace, ...additional] = roots;
  if (!workspace || !cwd) throw new Error('CLI VM workspace required');
  const isMounted = (file: string, directory = workspace): boolean =>
    `${file}/`.startsWith(`${getVmMountPath(directory)}/`);
  if (!isMounted(cwd)) throw new CodedError('CLI_CWD_OUTSIDE_VM_MOUNT');

  const translate = (file: string): string => {
    if (!/^\/(?:sessions|accounts)\//.test(file)) return file;
    const root = [workspace, ...readOnlyDirectories].find((each) => isMounted(file, each));
    if (root === undefined) throw new Error(`CLI VM path outside current mount: ${file}`);
    const pieces = file.split(path.posix.sep);
    if (pieces.some((piece) => piece === '.' || piece === '..' || piece.includes('\\'))) {
      throw new Error('Invalid CLI VM path');
    }
    const translated = translateVmToHost(file, root, root === workspace ? additional : []);
    if (translated === undefined) throw new Error('Ambiguous CLI VM mount');
    return translated;
  };
  const translateArgument = (argument: string): string => {
    const option = /^(?:-[^/=]*=)?@?/.exec(argument)![0];
    return option + translate(argument.slice(option.length));
  };
  return { cwd: translate(cwd), argv: argv.map(translateArgument) };
}
