import { readShellScript } from '#main/lib/permissions/shell-commands/read-script.ts';
import { extractNestedShellCommand } from './nested-commands.ts';
import { fromPosixWord, isAssignment } from './shell-words.ts';

const kindsByName = new Map([
  ['kpw', 'kpw'],
  ['lark-cli', 'lark'],
  ['wecom-cli', 'wecom'],
  ['jorl-kit', 'jorl-kit'],
  ['xepo', 'xepo'],
  ['zibo', 'zibo'],
  ['zrv', 'zrv'],
  ['ub-cli', 'ub-cli'],
] as const);

type ManagedCliKind = typeof kindsByName extends Map<unknown, infer Kind> ? Kind : never;

const launcher = /^(?:powershell|pwsh|cmd|command|env|sh|bash|zsh|dash)(?:\.exe)?$/i;
const maxDepth = 16;

export function classifyExecutableBasename(name: string): ManagedCliKind | undefined {
  const kinds: ReadonlyMap<string, ManagedCliKind> = kindsByName;
  return kinds.get(name.toLowerCase().replace(/\.(?:exe|cmd)$/, ''));
}

/** Lists the managed command-line tools that a command starts, each once, in the order found. */
export function classifyManagedCliCommands(command: string, depth = 0): ManagedCliKind[] {
  if (depth > maxDepth) return [];
  const { commands = [] } = readShellScript(command) ?? {};
  const kinds = commands.flatMap((call) => {
    const words = call.words.map(fromPosixWord);
    // Quote removal would also drop the backslashes of a Windows path.
    const name = basenameOf(words[0]?.raw.replaceAll(/['"]/g, '') ?? '');
    const kind = classifyExecutableBasename(name);
    if (kind) return [kind];
    const nested = /^(?:powershell|pwsh)(?:\.exe)?$/i.test(name)
      ? extractNestedShellCommand('pwsh', words)
      : undefined;
    const inner =
      nested?.kind === 'resolved'
        ? nested.command
        : readCommonShellWrapperCommand(
            name,
            words.map(({ value }) => value),
          );
    return inner ? classifyManagedCliCommands(inner, depth + 1) : [];
  });
  return [...new Set(kinds)];
}

/** Returns the command that a wrapper runs, or undefined if the words are no call of a wrapper. */
export function readCommonShellWrapperCommand(
  basename: string,
  [, ...args]: readonly string[],
): string | undefined {
  const from = (isStart: (word: string) => boolean): string[] | undefined => {
    const index = args.findIndex(isStart);
    return index < 0 ? undefined : args.slice(index);
  };
  const name = basename.toLowerCase();
  if (/^(?:sh|bash|zsh|dash)(?:\.exe)?$/.test(name)) {
    const rest = from((word) => /^-(?=[a-z]*$).*c/i.test(word));
    return rest && (rest[1] ?? '').trim();
  }
  if (/^cmd(?:\.exe)?$/.test(name))
    return from((word) => word.toLowerCase() === '/c')
      ?.slice(1)
      .join(' ');
  if (name === 'command') return args.join(' ');
  if (/^env(?:\.exe)?$/.test(name))
    return from((word) => !word.startsWith('-') && !isAssignment(word))?.join(' ');
  if (name !== 'sudo') return undefined;
  const isProgram = (program: string) =>
    launcher.test(program) || classifyExecutableBasename(program) !== undefined;
  return from((word) => !word.startsWith('-') && isProgram(basenameOf(word)))?.join(' ');
}

function basenameOf(word: string): string {
  return word.split(/[/\\]/).at(-1)!;
}
