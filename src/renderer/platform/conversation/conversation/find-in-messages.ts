import type { StoredMessage } from '#main/lib/data/messages/stored-message.ts';
import { createPhraseTest } from '#shared/messages/search-snippet.ts';
import { extractSearchableTextFromParts } from '#shared/messages/searchable-text.ts';

/** Returns the ids of the messages that contain the text, in their order. */
export function findInMessages(
  messages: readonly Pick<StoredMessage, 'id' | 'parts'>[],
  text: string,
): string[] {
  const isFound = createPhraseTest(text);
  return messages.flatMap(({ id, parts }) =>
    isFound(extractSearchableTextFromParts(parts)) ? [id] : [],
  );
}
