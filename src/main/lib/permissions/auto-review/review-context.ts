import * as z from 'zod';

export const contextEntrySchema = z.object({
  id: z.string().min(1),
  role: z.enum(['user', 'developer', 'assistant', 'tool']),
  text: z.string(),
  untrusted: z.literal(true).optional(),
});

/** One message of the conversation as the review model sees it. */
export type ContextEntry = z.infer<typeof contextEntrySchema>;

const tokenBudget = 10_000;
/** The user's own words are shown whole, unless a message is as long as a document. */
const maxCharacters = { user: 12_000, developer: 12_000, assistant: 2000, tool: 1000 };
const maxOtherEntries = 40;

/** Renders the entries that fit, one per line. The user's messages are chosen first, because they authorise. */
export function renderContext(entries: readonly ContextEntry[], offset = 0): string {
  const lines = entries.map((entry, index) => ({
    role: entry.role,
    text: renderEntry(entry, offset + index + 1),
  }));
  const budgets = { tool: tokenBudget, other: tokenBudget };
  const chosen = new Set<(typeof lines)[number]>();
  const take = (line: (typeof lines)[number]): void => {
    const budget = line.role === 'tool' ? 'tool' : 'other';
    const cost = Math.ceil(Buffer.byteLength(line.text) / 4);
    if (chosen.has(line) || cost > budgets[budget]) return;
    budgets[budget] -= cost;
    chosen.add(line);
  };

  const fromUser = lines.filter(({ role }) => role === 'user');
  for (const line of [...fromUser.slice(0, 1), ...fromUser.toReversed()]) take(line);
  const limit = chosen.size + maxOtherEntries;
  for (const line of lines.toReversed()) {
    if (line.role !== 'user' && chosen.size < limit) take(line);
  }
  const texts = lines.filter((line) => chosen.has(line)).map(({ text }) => text);
  if (chosen.size < lines.length) texts.push('Some conversation entries were omitted.');
  return texts.join('\n');
}

function renderEntry({ role, text }: ContextEntry, number: number): string {
  // A line break would let a tool's output pose as an entry of the user.
  const line = cutMiddle(text, maxCharacters[role]).replaceAll(/[\r\n\u0085\u2028\u2029]+/g, ' ');
  return `[${number}] ${role}: ${line}`;
}

/** Returns the beginning and the end of a long text, and says how much is missing between them. */
export function cutMiddle(text: string, length: number): string {
  if (text.length <= length) return text;
  const half = Math.floor(length / 2);
  return `${text.slice(0, half)} [${text.length - 2 * half} characters left out] ${text.slice(-half)}`;
}
