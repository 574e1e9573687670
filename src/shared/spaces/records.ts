import * as z from 'zod/mini';
import { validItems } from '#shared/valid-items.ts';

/** What the space service offers. The pages show nothing of what is missing. */
export const spaceCapabilitiesSchema = z.object({
  /** Spaces with several members, which only an organisation has. */
  teams: z.boolean(),
  /** The personal assistant. */
  assistant: z.boolean(),
  /** The sources from which documents can be imported. */
  sources: z.array(z.enum(['feishu', 'tamblo'])),
  /** Skills and connectors of a space's assistant. */
  skillHub: z.boolean(),
  statistics: z.boolean(),
  scheduledTasks: z.boolean(),
});
export type SpaceCapabilities = z.infer<typeof spaceCapabilitiesSchema>;

export const spaceSchema = z.looseObject({
  id: z.string(),
  name: z.string(),
  description: z.string(),
  /** The personal assistant lives in a space of its own, which the lists leave out. */
  kind: z.enum(['team', 'assistant']),
  owner_id: z.string(),
  /** The space's only conversation. */
  conversation_id: z.string(),
  has_icon: z.boolean(),
  member_count: z.int(),
  /** What the caller may do: an owner also changes members and settings, and deletes the space. */
  role: z.enum(['owner', 'member']),
  created_at: z.string(),
  updated_at: z.string(),
});
export type Space = z.infer<typeof spaceSchema>;

export const spaceMemberSchema = z.looseObject({
  id: z.string(),
  /** Assistants are members, too. */
  kind: z.enum(['person', 'assistant']),
  name: z.string(),
  role: z.enum(['owner', 'member']),
  /** Only for a member that cannot take part, for example "disabled". */
  raw_status: z.optional(z.string()),
});
export type SpaceMember = z.infer<typeof spaceMemberSchema>;

/** GET "/space/v1/workspace/members?keyword&cursor&limit" lists the people who can become members. */
export const spaceCandidateSchema = z.looseObject({ id: z.string(), name: z.string() });

/** Lists answer with `items` and the cursor of the next page, which is null after the last one. */
export function pageOf<Item extends z.core.$ZodType>(item: Item) {
  return z.looseObject({ items: validItems(item), next_cursor: z.nullable(z.string()) });
}

/** Reads a list to its end, or to where the service repeats itself. */
export async function readPages<Item>(
  readPage: (query: string) => Promise<{ items: readonly Item[]; next_cursor: string | null }>,
): Promise<Item[]> {
  const items: Item[] = [];
  const seen = new Set<string>();
  for (let cursor: string | null = ''; cursor !== null && !seen.has(cursor);) {
    seen.add(cursor);
    const page = await readPage(cursor && `cursor=${encodeURIComponent(cursor)}`);
    items.push(...page.items);
    cursor = page.next_cursor;
  }
  return items;
}

export const MAX_SPACE_NAME_LENGTH = 80;
export const MAX_SPACE_DESCRIPTION_LENGTH = 1000;
const nameSchema = z.string().check(z.trim(), z.minLength(1), z.maxLength(MAX_SPACE_NAME_LENGTH));
const descriptionSchema = z.string().check(z.trim(), z.maxLength(MAX_SPACE_DESCRIPTION_LENGTH));

/** POST "/space/v2/spaces" creates a team space. A repeat with the same `Idempotency-Key` returns the same space. */
export const createSpaceSchema = z.object({
  name: nameSchema,
  description: z.optional(descriptionSchema),
  icon_id: z.optional(z.string()),
  /** Further members, besides the caller. */
  member_ids: z.optional(z.array(z.string()).check(z.maxLength(200))),
});

/** PATCH "/space/v1/spaces/<id>". An `icon_id` of null removes the icon. */
export const changeSpaceSchema = z.object({
  name: z.optional(nameSchema),
  description: z.optional(descriptionSchema),
  icon_id: z.optional(z.nullable(z.string())),
});

/** POST "/space/v1/spaces/<id>/members/batch-add", "batch-remove" and "batch-get". Each answers with `items` of members. */
export const memberIdsSchema = z.object({
  member_ids: z.array(z.string()).check(z.minLength(1), z.maxLength(200)),
});

/** The answer of POST "/space/v1/icons". The icon belongs to no space until a request names its id. */
export const spaceIconSchema = z.looseObject({ icon_id: z.string() });
/** The answer of GET "/space/v1/spaces/<id>/icon-download-url", which is 404 for a space without an icon. */
export const spaceIconUrlSchema = z.looseObject({ url: z.string() });
export const MAX_SPACE_ICON_BYTES = 2 * 1024 * 1024;

/** The assistant of a space. GET "/digital-employee" returns it, "/digital-employees" lists it, and PATCH changes it. */
export const digitalEmployeeSchema = z.looseObject({
  /** The id that it has as a member. */
  id: z.string(),
  name: z.string(),
  /** What it does in the space. It also tells the assistant itself. */
  description: z.string(),
  avatar: z.optional(z.string()),
  /** Whether the caller may change it. */
  can_configure: z.boolean(),
});
export type DigitalEmployee = z.infer<typeof digitalEmployeeSchema>;

export const changeDigitalEmployeeSchema = z.object({
  name: z.optional(nameSchema),
  description: z.optional(descriptionSchema),
});

/** The answer of POST "/project/v1/spaces/<id>/tasks/query". */
export const spaceTaskPageSchema = z.looseObject({
  items: validItems(z.looseObject({ id: z.string(), title: z.string(), status: z.string() })),
  total: z.int(),
});
export type SpaceTaskPage = z.infer<typeof spaceTaskPageSchema>;
