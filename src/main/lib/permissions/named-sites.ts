import { readShellScript } from './shell-commands/read-script.ts';

const downloaders = ['curl', 'wget'];

/** Returns the hosts of the addresses that a command openly passes to curl or wget. */
export function listNamedSites(command: string): string[] {
  const { commands = [] } = readShellScript(command) ?? {};
  const sites = commands.flatMap(({ words: [program, ...args] }) =>
    program && downloaders.includes(program.value)
      ? args.flatMap(({ value, dynamic }) =>
          dynamic !== 'expansion' && /^https?:/.test(value) && URL.canParse(value)
            ? new URL(value).hostname
            : [],
        )
      : [],
  );
  return [...new Set(sites)];
}
