import { toBlocks } from './model/request.ts';
import type { PluginCommand, PromptMessage } from './options.ts';
import { escapeReminderTags, splitReminders } from './reminder.ts';

const commandPattern = /^\/([^\s:]+:\S+)(?:\s+([^]*))?$/u;

/**
 * Replaces a text such as "/kit:review the login page" by the prompt of that command. A text that names no known
 * command stays as it is.
 */
export function expandPluginCommand(
  message: PromptMessage,
  commands: readonly PluginCommand[],
): PromptMessage {
  return rewriteUserText(message, (said) => {
    const [, name, argumentText = ''] = commandPattern.exec(said) ?? [];
    return commands.find((known) => known.name === name)?.expand(argumentText.trim());
  });
}

/** Replaces what the user wrote, unless `rewrite` returns undefined. The host's reminders and the images stay. */
export function rewriteUserText<Message extends Pick<PromptMessage, 'message'>>(
  message: Message,
  rewrite: (said: string) => string | undefined,
): Message {
  const { said, reminders } = splitReminders(textOf(message));
  const rewritten = rewrite(said);
  if (rewritten === undefined) return message;
  const text = [...reminders, escapeReminderTags(rewritten)].join('\n');
  const others = toBlocks(message.message.content).filter(({ type }) => type !== 'text');
  return { ...message, message: { role: 'user', content: [{ type: 'text', text }, ...others] } };
}

export function textOf({
  message,
}: {
  message: Pick<PromptMessage['message'], 'content'>;
}): string {
  return toBlocks(message.content)
    .map((block) => (block.type === 'text' ? block.text : ''))
    .join('\n');
}
