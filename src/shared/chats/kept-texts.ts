import * as z from 'zod';
import { isRecord, parseJson } from '../json.ts';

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

/** Joins two drafts, which the user has written without seeing the first one. Of other texts, the later one counts. */
export function joinKeptTexts(earlier: string, later: string): string {
  const [first, second] = [parseJson(earlier), parseJson(later)];
  if (!isRecord(first) || !isRecord(second)) return later;
  const fields = Object.entries(second).map(([name, value]) => {
    const before = first[name];
    if (Array.isArray(before) && Array.isArray(value)) return [name, [...before, ...value]];
    const isText = name === 'text' && typeof before === 'string' && typeof value === 'string';
    return [name, isText ? [before, value].filter(Boolean).join('\n\n') : value];
  });
  // The joined message is neither of the two that may have been sent.
  return JSON.stringify({ ...first, ...Object.fromEntries(fields), userMessageId: undefined });
}

const queuedEditPrefix = 'queued-message:';

/** Returns the name of the correction of a queued message. While it is kept, the message is held back. */
export function nameOfQueuedEdit(inputId: string): string {
  return queuedEditPrefix + inputId;
}

/** Returns the name of the correction of what an application has asked of its agent. It is held back in the same way. */
export function nameOfAgentInputEdit(inputId: string): string {
  return `agent-input:${inputId}`;
}

/** Returns the conversations in which these changes end the hold of a queued message. */
export function findReleasedQueues(changes: readonly KeptText[]): string[] {
  const ended = changes.filter(
    ({ name, value }) => value === null && name.startsWith(queuedEditPrefix),
  );
  return [...new Set(ended.flatMap(({ subChatId }) => subChatId ?? []))];
}
