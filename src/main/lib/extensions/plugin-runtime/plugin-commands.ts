import type { PluginCommandBinding } from '#shared/messages/plugin-references.ts';
import { expandCommandTemplate } from '../commands/command-document.ts';
import type { RuntimeCommand, RuntimePlugin } from './snapshot.ts';

export interface CompiledCommand {
  command: RuntimeCommand;
  argumentsText: string;
  prompt: string;
}

const commandPattern = /^\/([\p{L}\p{Nd}_.-]+:[\p{L}\p{Nd}_.:-]+)(?:\s+([^]*))?$/u;

/**
 * Returns the prompt that a text such as "/kit:review the login page" stands for, or undefined if it names none of
 * the plugin's commands. A binding that does not match the typed name is stale, and gives undefined too.
 */
export function compilePluginCommand(
  text: string,
  { commands }: Pick<RuntimePlugin, 'commands'>,
  binding?: PluginCommandBinding,
): CompiledCommand | undefined {
  const [, routeName, typedArguments = ''] = commandPattern.exec(text) ?? [];
  if (routeName === undefined) return undefined;
  const command = commands.find((candidate) =>
    binding ? candidate.commandId === binding.commandId : candidate.routeName === routeName,
  );
  const isStale = binding !== undefined && binding.routeName !== routeName;
  if (!command || isStale || command.routeName !== routeName) return undefined;
  const argumentsText = typedArguments.trim();
  return {
    command,
    argumentsText,
    prompt: expandCommandTemplate(command.template, argumentsText),
  };
}
