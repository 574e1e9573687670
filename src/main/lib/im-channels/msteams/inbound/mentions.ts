/** Removes the tags of mentions, and the bot's name with its tag if it is given. */
export function stripMentionTags(text: string, botName?: string): string {
  return text
    .replaceAll(/<at[^<>]*>([^<]*)<\/at>/gi, (_tag, name: string) =>
      botName !== undefined && name.trim() === botName ? '' : name,
    )
    .replaceAll('&nbsp;', ' ')
    .trim();
}
