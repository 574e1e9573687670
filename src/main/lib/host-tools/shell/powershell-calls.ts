import { quoteForBash } from '#main/lib/permissions/shell-commands/quote-for-bash.ts';
import { readShellScript } from '#main/lib/permissions/shell-commands/read-script.ts';
import type { ShellWord } from '#main/lib/permissions/shell-commands/shell-command.ts';
import { programName } from '#main/lib/permissions/shell-commands/started-commands.ts';

interface Insertion {
  at: number;
  text: string;
  /** How much of the command the text replaces. */
  length?: number;
}

/** Each option is added unless the call has it already, possibly in a short form. */
const quietOptions: [pattern: RegExp, option: string][] = [
  [/(?:^|\s)-nop(?:rofile)?(?=\s|$)/i, '-NoProfile'],
  [/(?:^|\s)-noni(?:nteractive)?(?=\s|$)/i, '-NonInteractive'],
  [/(?:^|\s)-o(?:f|utputformat)?(?:\s+|:)(?:text|xml)(?=\s|$)/i, '-OutputFormat Text'],
];
const encodedOption = /^-enc(?:oded(?:command)?)?$/i;
const commandOption = /^-c(?:ommand)?$/i;

/**
 * Makes the calls of PowerShell in a bash command quiet: without the user's profile, without questions, and with plain
 * text in place of progress records.
 */
export function quietPowerShellCalls(command: string): string {
  return editPowerShellCalls(command, ([program, ...args]) => {
    const given = args.map(({ raw }) => raw).join(' ');
    const options = quietOptions.filter(([pattern]) => !pattern.test(given));
    const added = options.map(([, option]) => ` ${option}`).join('');
    return [{ at: program!.end, text: added }, ...silenceProgress(args)];
  });
}

/** Lets the scripts of PowerShell calls find programs by name, although PowerShell cannot search for them itself. */
export function definePowerShellAliases(
  command: string,
  aliases: readonly { name: string; path: string }[],
): string {
  const quote = (text: string): string => `'${text.replaceAll("'", "''")}'`;
  const definitions = aliases.map(
    ({ name, path }) =>
      `if (-not (Get-Command -Name ${quote(name)} -ErrorAction SilentlyContinue)) ` +
      `{ Set-Alias -Scope Local -Name ${quote(name)} -Value ${quote(path)} }; `,
  );
  return editPowerShellCalls(command, (words) => {
    const script = words[words.findIndex(({ value }) => commandOption.test(value)) + 1];
    // A word may have several quoted parts, so the definitions become one in front of it.
    return script && script !== words[0]
      ? [{ at: script.start, text: quoteForBash(definitions.join('')) }]
      : [];
  });
}

/** An encoded script cannot be read here if it is a variable, so PowerShell decodes it. */
function silenceProgress(args: readonly ShellWord[]): Insertion[] {
  const index = args.findIndex(({ value }) => encodedOption.test(value));
  const [option, script] = args.slice(index);
  if (index < 0 || !option || !script) return [];
  const [before, after] = [
    "$ProgressPreference = 'SilentlyContinue'; . ([ScriptBlock]::Create([Text.Encoding]::Unicode.GetString([Convert]::FromBase64String('",
    "'))))",
  ];
  return [
    {
      at: option.start,
      text: `-Command ${quoteForBash(before)}`,
      length: script.start - option.start,
    },
    { at: script.end, text: quoteForBash(after) },
  ];
}

/** Returns an unreadable command as it is. */
function editPowerShellCalls(
  command: string,
  edit: (words: readonly ShellWord[]) => Insertion[],
): string {
  if (!/powershell|pwsh/i.test(command)) return command;
  const insertions = (readShellScript(command)?.commands ?? [])
    .filter(({ words: [program] }) =>
      ['powershell', 'pwsh'].includes(programName(program?.value ?? '')),
    )
    .flatMap(({ words }) => edit(words));
  return insertions
    .toSorted((a, b) => b.at - a.at)
    .reduce(
      (text, { at, text: added, length = 0 }) =>
        text.slice(0, at) + added + text.slice(at + length),
      command,
    );
}
