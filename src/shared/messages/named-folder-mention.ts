import * as z from 'zod';
import { parseJson } from '../json.ts';
import { decodePercent } from './mention-tokens.ts';

const NAMED_FOLDER_MENTION_PREFIX = 'named-folder:';

const textSchema = z
  .string()
  .regex(/\S/)
  .regex(/^\P{Cc}*$/u);

const namedFolderSchema = z.object({
  repository: z.enum(['local', 'external']),
  path: textSchema,
  label: textSchema,
});

/** A folder that is mentioned by a name of its own instead of its path. */
export type NamedFolder = z.infer<typeof namedFolderSchema>;

/** Returns the folder that the token mentions, or null if it is anything else. */
export function parseNamedFolderMention(token: string): NamedFolder | null {
  if (!token.startsWith(NAMED_FOLDER_MENTION_PREFIX)) return null;
  const text = decodePercent(token.slice(NAMED_FOLDER_MENTION_PREFIX.length));
  const folder = text === undefined ? undefined : parseJson(text);
  return namedFolderSchema.safeParse(folder).data ?? null;
}
