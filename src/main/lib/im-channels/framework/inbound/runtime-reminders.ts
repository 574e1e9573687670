import type { InboundMention, InboundMessage } from '../plugins/inbound-message.ts';

type RemindedMessage = Pick<InboundMessage, 'conversationType' | 'sender' | 'mentions'>;

const maxNameLength = 80;

/**
 * Tells the agent where a message comes from and, in a group, who has written it and whom it mentions. The platform's
 * users choose their names themselves, so a name must not pass for the application's own words.
 */
export function buildImRuntimeReminders(
  { conversationType, sender, mentions = [] }: RemindedMessage,
  extraReminders: readonly string[] = [],
): string[] {
  const author =
    conversationType === 'group' ? ` This message is from user ${nameUser(sender)}.` : '';
  const mentioned = mentions.filter(({ id, isBot }) => !isBot && id !== '' && id !== sender.id);
  const others =
    mentioned.length > 0
      ? ` Mentioned users/agents in this message: ${mentioned.map(nameUser).join(', ')}.`
      : '';
  return [imRuntimeReminderText(author + others), ...extraReminders.filter((text) => text !== '')];
}

export function imRuntimeReminderText(suffix: string): string {
  return (
    'The user writes from a chat app and reads your answer there, often on a phone. Be brief. Nobody there can open ' +
    `paths or windows of this computer, so send the files that the user should have.${suffix}`
  );
}

function nameUser({ name, id }: Pick<InboundMention, 'name' | 'id'>): string {
  return `"${toPlainLine(name)}" (ID: ${toPlainLine(id)})`;
}

function toPlainLine(text: string): string {
  const line = text.replaceAll(/[\p{C}\p{Z}"<>“”]+/gu, ' ').trim();
  return Array.from(line).slice(0, maxNameLength).join('');
}
