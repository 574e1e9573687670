import type { Dispose } from '#shared/async/disposable.ts';
import type { TurnPolicy } from '#shared/chat-session/turn-policy.ts';
import { listReadFiles } from './read-only-calls.ts';
import { changesPrograms, type ExportedVariables } from './replaced-programs.ts';
import { quoteForBash } from './shell-commands/quote-for-bash.ts';
import { readLiteralWords, readShellScript } from './shell-commands/read-script.ts';

/** Maps the command-line tools that a sandboxed turn can use to the scripts that call them. */
type ListDispatchers = (policy: TurnPolicy) => Promise<ReadonlyMap<string, string>>;

interface Shell {
  policy?: TurnPolicy;
  exported: ExportedVariables;
  place: Parameters<typeof listReadFiles>[1];
}

let listDispatchers: ListDispatchers | undefined;

export function registerDispatchers(list: ListDispatchers): Dispose {
  listDispatchers = list;
  return () => {
    if (listDispatchers === list) listDispatchers = undefined;
  };
}

/**
 * Returns a sandboxed command that does nothing but call command-line tools and read in the task's folder, with the paths
 * of the tools' scripts, so that no other program can run in their place. Such tools run outside the sandbox and ask for
 * their own approval.
 */
export async function readRelayedCalls(
  command: string,
  { policy, exported, place }: Shell,
): Promise<string | undefined> {
  if (!listDispatchers || policy?.executionEnvironment !== 'sandbox') return undefined;
  // Other programs could run in place of those that the tools' scripts need.
  if (exported.has('PATH') || changesPrograms(exported)) return undefined;
  const script = readShellScript(command);
  if (!script?.isPlainList) return undefined;
  const dispatchers = await listDispatchers(policy);
  let relayed = script.text;
  let remaining = script.text;
  // From the end, so that the positions of the earlier ones stay right.
  for (const { words, assignments, redirections } of script.commands.toReversed()) {
    const [name] = readLiteralWords(words) ?? [];
    const dispatcher = dispatchers.get(name ?? '');
    if (!dispatcher) continue;
    if (assignments.length + redirections.length > 0) return undefined;
    const [{ start, end }] = words as [(typeof words)[0]];
    relayed = relayed.slice(0, start) + quoteForBash(dispatcher) + relayed.slice(end);
    remaining = `${remaining.slice(0, start)}pwd${remaining.slice(words.at(-1)!.end)}`;
  }
  return relayed !== script.text && (await listReadFiles(remaining, place)) ? relayed : undefined;
}
