import * as z from 'zod/mini';
import { SpaceApiError } from './errors.ts';
import type { SpaceResponse, SpaceRouteRequest } from './route-request.ts';
import type { SpaceScope } from './scope.ts';

/** Sends a request as the account of the scope. Answers with an error status are returned. */
export type SpaceRequester = (
  scope: SpaceScope,
  request: Pick<SpaceRouteRequest, 'path' | 'method' | 'body'> & { signal?: AbortSignal },
) => Promise<SpaceResponse>;

const refusalSchema = z.object({
  code: z.string(),
  message: z.optional(z.unknown()),
  provider_code: z.optional(z.string()),
});
const unappliedSchema = z.object({ applied: z.literal(false), reason: z.string() });

const referenceSchema = z.object({ kind: z.string(), id: z.string() });
/** What the service may be asked about. */
export type LearningReference = z.infer<typeof referenceSchema>;

const referencesSchema = distinct(referenceSchema, keyOf).check(z.minLength(1));
const learningBatchSchema = z.object({
  space_id: z.string(),
  items: z.array(
    z.object({
      ...referenceSchema.shape,
      observed_version: z.nullish(z.string()),
      learning_state: z.string(),
      next_check_after_seconds: z.nullish(z.number()),
    }),
  ),
  errors: z.array(z.object({ ...referenceSchema.shape, code: z.string() })),
});
export type LearningBatch = z.infer<typeof learningBatchSchema>;

const sourceTypesSchema = distinct(z.enum(['doc', 'sheet', 'velkra']), String).check(
  z.minLength(1),
);
const documentsSchema = z.object({
  items: z.array(z.looseObject({ id: z.string(), title: z.optional(z.string()) })),
  next_token: z.nullish(z.string()),
  has_more: z.optional(z.boolean()),
});

const resourceStateSchema = z.looseObject({
  binding_id: z.string(),
  source_version: z.nullish(z.string()),
  status: z.string(),
});

const sourceIdsSchema = distinct(z.string().check(z.minLength(1)), String).check(
  z.minLength(1),
  z.maxLength(100),
);
const sourceLearningSchema = z.looseObject({
  items: z.array(z.looseObject({ source_id: z.string(), learning_state: z.string() })),
});

const sessionSourcesSchema = z.object({
  items: z.array(
    z.looseObject({
      session_id: z.string(),
      title: z.string(),
      updated_at: z.optional(z.string()),
    }),
  ),
  next_offset: z.optional(z.number()),
});

export type SpaceApiClient = ReturnType<typeof createSpaceApiClient>;

/** Creates a client whose answers are checked against what was asked. Every refusal is thrown as a `SpaceApiError`. */
export function createSpaceApiClient(request: SpaceRequester) {
  const send = (...args: Parameters<SpaceRequester>) => checkedSpaceRequest(request, ...args);

  return {
    /** Lists documents that can be added to a space: the recent ones, or those that match the keyword. */
    async documentCandidates(
      scope: SpaceScope,
      search: { sourceTypes: readonly string[]; keyword?: string; nextToken?: string },
      signal?: AbortSignal,
    ) {
      const keyword = search.keyword?.trim();
      const query = toQuery({
        limit: 20,
        source_types: sourceTypesSchema.parse(search.sourceTypes).join(','),
        next_token: search.nextToken,
        ...(keyword && { keyword, dentry_type: 'file' }),
      });
      const path = `/space/v1/spaces/tamb_doc/${keyword ? 'search' : 'recent'}?${query}`;
      const page = documentsSchema.parse(await send(scope, { method: 'GET', path, signal }));
      const hasMore = !keyword || page.has_more === true;
      return { items: page.items, nextToken: (hasMore && page.next_token) || undefined };
    },

    /** Returns how far the space has learned its files. The answer covers each reference once. */
    async fileLearning(
      scope: SpaceScope,
      spaceId: string,
      references: readonly LearningReference[],
      signal?: AbortSignal,
    ): Promise<LearningBatch> {
      const items = referencesSchema.parse(references);
      const path = `${spacePath(spaceId)}/files/learning-status:batch`;
      const answer = await send(scope, { method: 'POST', path, body: { items }, signal });
      const batch = learningBatchSchema.safeParse(unwrap(answer)).data;
      const answered = [...(batch?.items ?? []), ...(batch?.errors ?? [])].map(keyOf);
      const isComplete = isSameSet(answered, items.map(keyOf));
      if (!batch || !isComplete || plainId(batch.space_id) !== plainId(spaceId))
        throw new SpaceApiError(502, 'invalid_file_learning_response');
      return batch;
    },

    async feishuResourceState(
      scope: SpaceScope,
      spaceId: string,
      bindingId: string,
      signal?: AbortSignal,
    ) {
      // This name belongs to the list of what can be imported.
      if (bindingId === 'candidates') throw new SpaceApiError(400, 'invalid_feishu_resource_state');
      const path = `${spacePath(spaceId)}/feishu-resources/${encodeURIComponent(bindingId)}`;
      const answer = await send(scope, { method: 'GET', path, signal });
      const state = resourceStateSchema.safeParse(unwrap(answer)).data;
      if (state?.binding_id !== bindingId)
        throw new SpaceApiError(502, 'invalid_feishu_resource_state');
      return state;
    },

    async sourceLearning(
      scope: SpaceScope,
      spaceId: string,
      sourceIds: readonly string[],
      signal?: AbortSignal,
    ) {
      const ids = sourceIdsSchema.parse(sourceIds);
      const query = new URLSearchParams(ids.map((id) => ['source_id', id]));
      const path = `${spacePath(spaceId)}/content-sources/learning-status?${query}`;
      return sourceLearningSchema.parse(unwrap(await send(scope, { method: 'GET', path, signal })));
    },

    /** Lists the user's tasks that a space can learn from. */
    async sessionSourceCandidates(
      scope: SpaceScope,
      search: { keyword?: string; offset?: number } = {},
      signal?: AbortSignal,
    ) {
      const query = toQuery({ keyword: search.keyword || undefined, offset: search.offset });
      const path = `/space/v1/session-source-candidates${query && `?${query}`}`;
      return sessionSourcesSchema.parse(await send(scope, { method: 'GET', path, signal }));
    },

    /** Returns the body of an answer. Throws a `SpaceApiError` if the service refuses, or has not applied a binding. */
    checkedSpaceRequest: send,
  };
}

async function checkedSpaceRequest(
  request: SpaceRequester,
  scope: SpaceScope,
  message: Parameters<SpaceRequester>[1],
): Promise<unknown> {
  const { path } = message;
  const { ok, status, data } = await request(scope, message);
  if (!ok) {
    const refusal = refusalSchema.safeParse(data).data;
    const isDisconnected =
      status === 404 &&
      path.startsWith('/space/v1/tamblo/') &&
      refusal?.code === 'not_found' &&
      refusal.message === 'no connected Tamblo account';
    if (isDisconnected) throw new SpaceApiError(404, 'tamblo_not_connected');
    throw new SpaceApiError(status, refusal?.code ?? 'request_failed', refusal?.provider_code);
  }
  const isBinding = /resource-bindings|group-binding-applications/.test(path);
  const unapplied = isBinding ? unappliedSchema.safeParse(data).data : undefined;
  if (unapplied) throw new SpaceApiError(200, unapplied.reason);
  return data;
}

/** Returns the content of an answer that may come in a record with the code "ok". */
function unwrap(answer: unknown): unknown {
  const wrapped = z
    .object({ code: z.literal('ok'), data: z.optional(z.unknown()) })
    .safeParse(answer);
  return wrapped.success ? wrapped.data.data : answer;
}

function distinct<Item extends z.core.$ZodType>(
  item: Item,
  key: (value: z.output<Item>) => string,
) {
  return z
    .array(item)
    .check(z.refine((items) => new Set(items.map(key)).size === items.length, 'Duplicate items'));
}

function keyOf({ kind, id }: LearningReference): string {
  return JSON.stringify([kind, id]);
}

/** Returns whether the lists have the same items, each of them once. */
function isSameSet(actual: readonly string[], expected: readonly string[]): boolean {
  const items = new Set(actual);
  return actual.length === expected.length && expected.every((item) => items.has(item));
}

/** The service writes the ids of spaces with and without hyphens. */
function plainId(id: string): string {
  return id.replaceAll('-', '').toLowerCase();
}

function spacePath(spaceId: string): string {
  return `/space/v1/spaces/${encodeURIComponent(spaceId)}`;
}

function toQuery(members: Record<string, string | number | undefined>): string {
  const given = Object.entries(members).filter(([, value]) => value !== undefined);
  return new URLSearchParams(given.map(([name, value]) => [name, String(value)])).toString();
}
