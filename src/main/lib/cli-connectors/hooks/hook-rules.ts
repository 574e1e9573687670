import { isRecord } from '#shared/json.ts';
import type { CommandHookRule } from '#shared/profile/schema/connectors.ts';
import { type CommandHook, type CommandLine, creationHooks, pageUrl } from './created-pages.ts';

type Configuration = false | { enabled?: boolean; rules?: readonly CommandHookRule[] } | undefined;
type Action = NonNullable<CommandHookRule['phases']['after']>[number];

/** Returns the hooks of a profile, or the built-in ones if it has no rules of its own. */
export function resolveCommandHooks(configuration: Configuration): readonly CommandHook[] {
  if (configuration === false || configuration?.enabled === false) return [];
  return configuration?.rules?.flatMap(toHooks) ?? creationHooks;
}

function toHooks({ id, match, phases }: CommandHookRule): CommandHook[] {
  const { cli, commandPath = [], mode } = match;
  return (['after', 'failed'] as const).flatMap((phase) =>
    (phases[phase] ?? []).map((action) => ({
      id: `${id}/${action.id}`,
      commands: [cli],
      path: commandPath,
      isPrefix: mode === 'prefix',
      phase,
      readPage: (output, line) => pageUrl.parse(readAddress(action, output, line)),
    })),
  );
}

function readAddress({ input, bindings }: Action, output: unknown, { args }: CommandLine): unknown {
  const source = bindings?.url;
  if (!source) return input?.url;
  const url = readPointer(source.from === 'result' ? output : { args }, source.pointer);
  if (typeof url !== 'string' || URL.parse(url)?.origin !== source.origin) {
    throw new Error('The page is not on the site that the rule names');
  }
  return url;
}

/** Returns the value to which a JSON pointer leads, or undefined. */
function readPointer(value: unknown, pointer: string): unknown {
  const names = pointer.split('/').slice(1);
  return names.reduce((parent: unknown, token) => {
    const name = token.replaceAll('~1', '/').replaceAll('~0', '~');
    if (Array.isArray(parent)) return /^\d+$/.test(name) ? parent[Number(name)] : undefined;
    return isRecord(parent) && Object.hasOwn(parent, name) ? parent[name] : undefined;
  }, value);
}

/** Returns the hooks of a command. Of those that name different numbers of its words, the most specific ones apply. */
export function matchCommandHooks(
  hooks: readonly CommandHook[],
  line: CommandLine,
  phase: CommandHook['phase'],
): CommandHook[] {
  const { command, args } = line;
  const possible = hooks.filter(
    ({ commands, path }) =>
      commands.includes(command) && path.every((word, index) => args[index] === word),
  );
  return possible.filter(
    (hook) =>
      hook.phase === phase &&
      hook.isReal?.(line) !== false &&
      (hook.isPrefix || !possible.some(({ path }) => path.length > hook.path.length)),
  );
}
