import * as z from 'zod';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { isExternalArtifact } from '#shared/artifact-space/records.ts';
import { isRecord } from '#shared/json.ts';
import { validItems } from '#shared/valid-items.ts';

const log = createCategoryLogger('ArtifactSpace');

const sessionPageSchema = z.object({
  items: validItems(
    z.object({
      resource_type: z.string(),
      resource_id: z.string(),
      name: z.string(),
      target_url: z.string().default(''),
    }),
  ),
  has_more: z.boolean(),
  next_cursor: z.string().nullish(),
});

/** Returns the links on a page of a session's artifacts. Throws if the cursor does not advance. */
export function parseSessionArtifactPage(raw: unknown, previousCursor?: string) {
  const page = sessionPageSchema.parse(raw);
  const nextCursor = page.has_more ? page.next_cursor : undefined;
  if (page.has_more && (!nextCursor || nextCursor === previousCursor))
    throw new Error('INVALID_ARTIFACT_CURSOR');
  const links = page.items
    .map((item) => ({
      resourceType: item.resource_type,
      resourceId: item.resource_id,
      name: item.name,
      targetUrl: item.target_url,
    }))
    .filter((item) => isExternalArtifact(item) || item.resourceType === 'page_app');
  const unique = new Map(links.map((link) => [`${link.resourceType}:${link.resourceId}`, link]));
  return { items: [...unique.values()], ...(nextCursor && { nextCursor }) };
}

const knownCodes = [
  'INVALID_REQUEST',
  'UNAUTHORIZED',
  'FORBIDDEN',
  'RESOURCE_NOT_FOUND',
  'RATE_LIMITED',
];
const reasonsByMessage = new Map<unknown, string>([
  ['invalid target url', 'invalid_target_url'],
  ['unsupported resource type', 'unsupported_resource_type'],
  ['session not found', 'session_not_found'],
]);

/** Logs that the back end refused an artifact link. Only known values of the response are quoted. */
export function logRegistrationFailure(
  { payload, status, requestId }: { payload: unknown; status: number; requestId?: string },
  logger: Pick<typeof log, 'warn'> = log,
): void {
  const body = isRecord(payload) ? payload : {};
  logger.warn('Artifact link registration request failed', {
    status,
    ...(/^[\da-f-]{16,64}$/i.test(requestId ?? '') && { requestId }),
    serviceCode: knownCodes.find((code) => code === (body.code ?? body.error)) ?? 'UNRECOGNIZED',
    reason: reasonsByMessage.get(body.message) ?? 'unrecognized',
  });
}
