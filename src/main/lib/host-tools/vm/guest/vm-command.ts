import { quoteForBash } from '#main/lib/permissions/shell-commands/quote-for-bash.ts';
import {
  attributionVariables,
  buildCaseInsensitiveShellUnset,
} from '../../shell/command-environment.ts';

interface VmCommandOptions {
  /** The variables that tell command-line tools for which model and conversation they run. */
  attribution?: Readonly<Record<string, string>>;
  sourceSubChatId?: string;
  /** The package registry for the Chinese edition, where neither the project nor the user has chosen one. */
  fallbackRegistry?: string;
}

/** Prefixes the command with the variables that tie it to its task. */
export function buildVmCommand(
  command: string,
  chatId: string,
  isCn: boolean,
  { attribution, sourceSubChatId, fallbackRegistry }: VmCommandOptions = {},
): string {
  const parts = [
    ...(attribution ? buildManagedCliEnvironmentShellPrelude(attribution) : []),
    `export DEVIZOVEV_SOURCE_CHAT_ID=${quoteForBash(chatId)}`,
    sourceSubChatId && `export DEVIZOVEV_SOURCE_SUB_CHAT_ID=${quoteForBash(sourceSubChatId)}`,
    'export DOVRI_WORK_VM=true',
    isCn && 'export DEVIZOVEV_IS_CN=true',
    isCn && fallbackRegistry && buildRegistryFallback(fallbackRegistry),
  ];
  return [...parts.filter(Boolean), command].join('; ');
}

/** A variable would win over the project's own configuration, which the global file does not. */
function buildRegistryFallback(registry: string): string {
  const file = '/tmp/.global-npmrc';
  return `echo ${quoteForBash(`registry=${registry}`)} > ${file}; export npm_config_globalconfig=${file}`;
}

function buildManagedCliEnvironmentShellPrelude(
  attribution: Readonly<Record<string, string>>,
): string[] {
  const exports = Object.entries(attribution).map(
    ([name, value]) => `export ${name}=${quoteForBash(value)}`,
  );
  return [buildCaseInsensitiveShellUnset(attributionVariables), ...exports];
}
