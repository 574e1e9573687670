import * as z from 'zod/mini';
import { canonicalJson } from '../json.ts';

// These records carry titled text and images that an application adds to the user's message. Applications are
// untrusted, so only the listed fields pass.

export const AGENT_CONTENT_MAX_PARTS = 64;
export const AGENT_CONTENT_MAX_BYTES = 8 * 1024 * 1024;
const maxTitle = 8192;

const dataImage = /^data:image\/[a-z0-9.+-]+;base64,[a-z0-9+/]+={0,2}$/i;

const textPartSchema = z.strictObject({
  type: z.literal('text'),
  text: z.string('Invalid text content part'),
});

export const contentImageSchema = z.strictObject({
  type: z.literal('image_url'),
  image_url: z.strictObject({
    url: z.string('Invalid image URL').check(z.refine(isImageAddress, 'Invalid image URL')),
    detail: z.optional(z.enum(['auto', 'low', 'high'], 'Invalid image detail')),
  }),
});

const partSchema = z.discriminatedUnion(
  'type',
  [textPartSchema, contentImageSchema],
  'Invalid Agent content part type',
);

const partsSchema = z
  .array(partSchema, 'Invalid Agent content part count')
  .check(
    z.minLength(1, 'Invalid Agent content part count'),
    z.maxLength(AGENT_CONTENT_MAX_PARTS, 'Invalid Agent content part count'),
  );

const titleSchema = z
  .string()
  .check(z.minLength(1), z.maxLength(maxTitle, 'Agent content title is too large'));

export type AgentContentPart = Readonly<z.infer<typeof partSchema>>;
export type AgentContentBody = string | readonly AgentContentPart[];

export interface AgentContentInput {
  readonly title: string;
  readonly content: AgentContentBody;
}

export interface AgentContent extends AgentContentInput {
  readonly id: string;
  readonly version: string;
  readonly createdAt: string;
  readonly updatedAt: string;
}

export function normalizeAgentContentBody(body: unknown): AgentContentBody {
  const parts = typeof body === 'string' ? [{ type: 'text', text: body }] : body;
  const normalized = read(partsSchema, parts);
  if (normalized.every((part) => part.type === 'text' && part.text.trim() === '')) {
    throw new TypeError('Agent content is empty');
  }
  return typeof body === 'string' ? body : freeze(normalized);
}

export function normalizeAgentContentInput(input: unknown): AgentContentInput {
  const { title, content } = read(
    z.strictObject({ title: titleSchema, content: z.unknown() }),
    input,
  );
  const normalized = { title, content: normalizeAgentContentBody(content) };
  if (new TextEncoder().encode(canonicalJson(normalized)).length > AGENT_CONTENT_MAX_BYTES) {
    throw new TypeError('Agent content is too large');
  }
  return freeze(normalized);
}

function isImageAddress(url: string): boolean {
  if (!URL.canParse(url)) return false;
  const { protocol } = new URL(url);
  return protocol === 'data:' ? dataImage.test(url) : ['https:', 'http:'].includes(protocol);
}

function read<Schema extends z.ZodMiniType>(schema: Schema, value: unknown): z.output<Schema> {
  const { data, error } = schema.safeParse(value);
  if (error) throw new TypeError(error.issues[0]?.message);
  return data as z.output<Schema>;
}

function freeze<Value>(value: Value): Value {
  if (typeof value !== 'object' || value === null) return value;
  for (const member of Object.values(value)) freeze(member);
  return Object.freeze(value);
}
