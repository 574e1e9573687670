import * as z from 'zod';

const keptTextSchema = z.object({
  name: z.string().min(1),
  /** The text as JSON, together with what belongs to it, such as attachments. Null removes it. */
  value: z.string().nullable(),
  /** The conversation with which the text is deleted. */
  subChatId: z.string().optional(),
});

export const keptTextsSchema = z.array(keptTextSchema);

/** Something that the user has typed and neither sent nor saved yet. */
export type KeptText = z.infer<typeof keptTextSchema>;

const queuedEditPrefix = 'queued-message:';

/** Returns the name of the correction of a queued message. While it is kept, the message is held back. */
export function nameOfQueuedEdit(inputId: string): string {
  return queuedEditPrefix + inputId;
}

/** Returns the conversations in which these changes end the hold of a queued message. */
export function findReleasedQueues(changes: readonly KeptText[]): string[] {
  const ended = changes.filter(
    ({ name, value }) => value === null && name.startsWith(queuedEditPrefix),
  );
  return [...new Set(ended.flatMap(({ subChatId }) => subChatId ?? []))];
}
