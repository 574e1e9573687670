import * as z from 'zod';
import {
  type CloudScope,
  cloudScopeSchema,
  sameCloudScope,
} from '#shared/cloud-tasks/cloud-scope.ts';
import { parseJson } from '#shared/json.ts';
import { type CloudAttempt, toCreateResult, toDelivery } from './cloud-attempt.ts';
import { CloudProviderError } from './provider-error.ts';

const maxCursorLength = 2048;
const cursorSchema = z.object({ scope: cloudScopeSchema, owner: z.string(), before: z.int() });

/** Returns a page of the attempts whose draft the window can restore, newest first. */
export function listDrafts(
  attempts: readonly CloudAttempt[],
  {
    owner,
    scope,
    cursor,
    limit,
  }: { owner: string; scope: CloudScope; cursor?: string | null; limit: number },
) {
  const before = cursor ? readCursor(owner, scope, cursor) : Number.MAX_SAFE_INTEGER;
  const found = attempts
    .filter((attempt) => attempt.draft && attempt.sequence < before && isOwnedBy(attempt, owner))
    .toSorted((a, b) => b.sequence - a.sequence);
  const items = found.slice(0, limit).map((attempt) => ({
    attemptId: attempt.attemptId,
    draft: structuredClone(attempt.draft!),
    delivery: toDelivery(attempt),
    ...(attempt.resourceState && { result: toCreateResult(scope, attempt) }),
  }));
  const last = found[limit - 1];
  const next = { scope, owner, before: last?.sequence };
  const nextCursor =
    found.length > limit ? Buffer.from(JSON.stringify(next)).toString('base64url') : null;
  return { scope: { ...scope }, items, nextCursor };
}

function readCursor(owner: string, scope: CloudScope, cursor: string): number {
  const text = cursor.length > maxCursorLength ? '' : Buffer.from(cursor, 'base64url').toString();
  const { data } = cursorSchema.safeParse(parseJson(text));
  if (data?.owner !== owner || !sameCloudScope(data.scope, scope))
    throw new CloudProviderError('FORBIDDEN');
  return data.before;
}

export function isOwnedBy({ owner }: CloudAttempt, window: string): boolean {
  return owner === undefined || owner === window;
}
