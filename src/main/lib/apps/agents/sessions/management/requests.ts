import * as z from 'zod';
import { parseJson } from '#shared/json.ts';
import { invalidRequest, readRequest } from '../../capability-requests.ts';

const maxCursorLength = 8192;
const maxDraftSessions = 10_000;

export const managementViews = ['recent', 'attention', 'pinned', 'archived', 'all'] as const;
export type ManagementView = (typeof managementViews)[number];

const reference = z
  .string()
  .max(256)
  .refine((text) => text.trim() !== '');

const listQuerySchema = z.strictObject({
  view: z.enum(managementViews, 'Session management view is invalid').default('recent'),
  agentId: reference.optional(),
  cursor: z.string().max(maxCursorLength).optional(),
  limit: wholeNumber(1, 100, 'Session management limit must be between 1 and 100').default(30),
});

/** Which sessions to list. Without an agent, those of all agents of the application are. */
export type ManagementListQuery = z.infer<typeof listQuerySchema>;

export function readListQuery(value: unknown): ManagementListQuery {
  return readRequest(listQuerySchema, value);
}

const sessionUpdateSchema = z
  .strictObject({
    sessionId: reference,
    expectedRevision: wholeNumber(0),
    title: z
      .string()
      .max(200)
      .refine((text) => text.trim() !== '')
      .optional(),
    pinned: z.boolean().optional(),
    archived: z.boolean().optional(),
  })
  .refine(({ title, pinned, archived }) => (title ?? pinned ?? archived) !== undefined);

/** What to change about how a session is listed. `expectedRevision` is the management revision that the caller saw. */
export type SessionManagementUpdate = z.infer<typeof sessionUpdateSchema>;

/** A checked update. A null title removes the title. */
export type ManagementChange = Omit<SessionManagementUpdate, 'title'> & {
  readonly title?: string | null;
};

export function readSessionUpdate(value: unknown): SessionManagementUpdate {
  return readRequest(sessionUpdateSchema, value, 'Invalid Session management update');
}

/** Throws if a batch changes a session twice. The second change would not know what the first has done. */
export function assertDistinctSessions(updates: readonly ManagementChange[]): void {
  const sessionIds = new Set(updates.map(({ sessionId }) => sessionId));
  if (sessionIds.size < updates.length) throw invalidRequest('Invalid management batch', 'updates');
}

const draftsSchema = z.strictObject({
  draftSessionIds: z
    .array(reference)
    .max(
      maxDraftSessions,
      `Session draft references must contain at most ${maxDraftSessions} entries`,
    ),
});

/** Returns the ids of the sessions in which the user has begun to write something, sorted and without repeats. */
export function readDraftReferences(value: unknown): readonly string[] {
  if (value === undefined) return [];
  return [...new Set(readRequest(draftsSchema, value).draftSessionIds)].toSorted();
}

export function wholeNumber(min: number, max = Number.MAX_SAFE_INTEGER, message?: string) {
  return z.int(message).min(min, message).max(max, message);
}

/** Returns an opaque text that stands for a place in a list. */
export function encodeCursor(fields: object): string {
  return Buffer.from(JSON.stringify(fields)).toString('base64url');
}

/** Returns the fields of a cursor, or undefined unless `encodeCursor` has written exactly this text. */
export function decodeCursor<Schema extends z.ZodType<object>>(
  schema: Schema,
  cursor: unknown,
): z.infer<Schema> | undefined {
  if (typeof cursor !== 'string' || cursor.length > maxCursorLength) return undefined;
  const { data } = schema.safeParse(parseJson(Buffer.from(cursor, 'base64url').toString()));
  return data && encodeCursor(data) === cursor ? data : undefined;
}
