import * as z from 'zod';
import { parseJson } from '#shared/json.ts';
import { fail } from './failure.ts';

const cursorSchema = z.object({
  scopeId: z.string(),
  rootId: z.string(),
  path: z.string(),
  /** The revision of the index that the previous page was cut from. */
  revision: z.string(),
  offset: z.int().nonnegative(),
  includeHidden: z.boolean(),
});

type Cursor = z.infer<typeof cursorSchema>;

export function encodeCursor(cursor: Cursor): string {
  return Buffer.from(JSON.stringify(cursor)).toString('base64url');
}

export function decodeCursor(cursor: string): Cursor {
  const value = parseJson(Buffer.from(cursor, 'base64url').toString());
  return cursorSchema.safeParse(value).data ?? fail('Invalid workspace browser cursor');
}
