import * as z from 'zod';
import { isRecord } from '#shared/json.ts';
import type {
  EngineAnnotations,
  EngineContentBlock,
  EngineMetadata,
  EnginePlanEntry,
  EngineToolCallContent,
  EngineToolLocation,
} from './engine-content.ts';
import {
  fieldsOf,
  filledText,
  lenient,
  metadataOf,
  readEach,
  withoutUndefined,
} from './wire-values.ts';

const optionalText = lenient(z.string());

/** Parses a wire record and keeps its `_meta` as `metadata`. */
function readWithMetadata<Fields extends object>(
  schema: z.ZodType<Fields>,
  value: unknown,
): (Fields & { metadata?: EngineMetadata }) | undefined {
  const fields = schema.safeParse(value).data;
  return fields && withoutUndefined({ ...fields, metadata: metadataOf(value) });
}

const audienceSchema = z.enum(['assistant', 'user']);
const annotationsSchema = z.object({ lastModified: optionalText, priority: lenient(z.number()) });

export function annotationsOf(block: unknown): EngineAnnotations | undefined {
  const { annotations } = fieldsOf(block);
  const fields = readWithMetadata(annotationsSchema, annotations);
  const audience = readEach(
    fieldsOf(annotations).audience,
    (role) => audienceSchema.safeParse(role).data,
  );
  return fields && { ...(audience.length > 0 && { audience }), ...fields };
}

const contentBlockSchema: z.ZodType<EngineContentBlock> = z.union([
  z.object({ type: z.literal('text'), text: z.string() }),
  z.object({
    type: z.literal('image'),
    mimeType: z.string(),
    data: optionalText,
    uri: optionalText,
  }),
  z.object({ type: z.literal('audio'), mimeType: z.string(), data: z.string() }),
  z.object({
    type: z.literal('resource_link').transform(() => 'resource-link' as const),
    uri: z.string(),
    name: z.string(),
    title: optionalText,
    description: optionalText,
    mimeType: optionalText,
    size: lenient(z.number()),
  }),
  z
    .object({
      type: z.literal('resource'),
      resource: z.object({ uri: z.string(), mimeType: optionalText, text: optionalText }),
    })
    .transform(({ type, resource }) => ({ type, ...resource })),
]);

export function normalizeAcpContentBlock(value: unknown): EngineContentBlock | undefined {
  const block = readWithMetadata(contentBlockSchema, value);
  const annotations = annotationsOf(value);
  return block && annotations ? { ...block, annotations } : block;
}

const toolContentSchema = z.discriminatedUnion('type', [
  z.object({ type: z.literal('content'), content: z.unknown() }),
  z.object({
    type: z.literal('diff'),
    path: z.string(),
    newText: z.string(),
    oldText: lenient(z.string().nullable()),
  }),
  z.object({ type: z.literal('terminal'), terminalId: z.string() }),
]);

export function normalizeAcpToolCallContent(items: unknown): EngineToolCallContent[] {
  return readEach(items, (value): EngineToolCallContent | undefined => {
    const item = readWithMetadata(toolContentSchema, value);
    if (item?.type !== 'content') return item;
    const content = normalizeAcpContentBlock(item.content);
    return content && { ...item, content };
  });
}

const locationSchema = z.object({ path: filledText, line: lenient(z.int().min(0)) });

export function normalizeLocations(locations: unknown): EngineToolLocation[] {
  return readEach(locations, (location) => locationSchema.safeParse(location).data);
}

/** Returns the files that a tool call touches, each once and in the order of first mention. */
export function resolveAffectedResources(toolCall: unknown): EngineToolLocation[] {
  const { locations, content } = fieldsOf(toolCall);
  const resources = new Map(normalizeLocations(locations).map((each) => [each.path, each]));
  for (const path of readEach(content, (item) => fieldsOf(fieldsOf(item).content).path)) {
    if (typeof path === 'string' && path.trim() && !resources.has(path)) {
      resources.set(path, { path });
    }
  }
  return [...resources.values()];
}

const planEntrySchema = z.object({
  content: z.string(),
  priority: z.enum(['high', 'medium', 'low']),
  status: z
    .enum(['pending', 'in_progress', 'completed'])
    .transform((status) => (status === 'in_progress' ? 'in-progress' : status)),
});

export function normalizePlanEntries(entries: unknown): EnginePlanEntry[] {
  return readEach(entries, (entry) => readWithMetadata(planEntrySchema, entry));
}

const selectOptionSchema = z.object({
  value: z.string(),
  name: z.string(),
  description: optionalText,
});
const readSelectOption = (value: unknown) => readWithMetadata(selectOptionSchema, value);
const selectGroupSchema = z.object({
  group: z.string(),
  name: z.string(),
  options: z.array(z.unknown()).transform((options) => readEach(options, readSelectOption)),
});
const readSelectEntry = (value: unknown) =>
  isRecord(value) && 'group' in value
    ? readWithMetadata(selectGroupSchema, value)
    : readSelectOption(value);

const optionLabels = {
  id: filledText,
  name: z.string(),
  description: optionalText,
  category: optionalText,
};
const configOptionSchema = z.discriminatedUnion('type', [
  z.object({ ...optionLabels, type: z.literal('boolean'), currentValue: z.boolean() }),
  z.object({
    ...optionLabels,
    type: z.literal('select'),
    currentValue: z.string(),
    options: z.array(z.unknown()).transform((options) => readEach(options, readSelectEntry)),
  }),
]);

/** A setting of a session that the engine offers, such as its model. */
export type EngineConfigOption = z.infer<typeof configOptionSchema> & { metadata?: EngineMetadata };

export function normalizeConfigOption(value: unknown): EngineConfigOption | undefined {
  return readWithMetadata(configOptionSchema, value);
}
