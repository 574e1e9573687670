import * as z from 'zod';
import { isRecord, parseJson } from '#shared/json.ts';

const maxDepth = 5;
const maxTextLength = 1024 * 1024;

const widgetTemplateSchema = z.looseObject({ template_html: z.string().min(1) });

export type WidgetTemplate = z.infer<typeof widgetTemplateSchema>;

/** Returns the widget template that a tool's result asks to be shown with. */
export function readWidgetTemplate(toolResult: unknown): WidgetTemplate | undefined {
  return parseStructuredToolResult(toolResult, widgetTemplateSchema);
}

/**
 * Returns a tool's result if it matches the schema. It may be structured content or JSON text, which some
 * servers nest in further text.
 */
export function parseStructuredToolResult<Schema extends z.ZodType>(
  value: unknown,
  schema: Schema,
  depth = 0,
): z.infer<Schema> | undefined {
  if (depth > maxDepth) return undefined;
  const parsed = schema.safeParse(value);
  if (parsed.success) return parsed.data;
  if (typeof value === 'string') {
    if (value.length > maxTextLength) return undefined;
    return parseStructuredToolResult(parseJson(value), schema, depth + 1);
  }
  if (!isRecord(value) || value.isError === true) return undefined;
  if ('structuredContent' in value) return schema.safeParse(value.structuredContent).data;
  for (const text of textsOf(value.content)) {
    const found = parseStructuredToolResult(text, schema, depth + 1);
    if (found !== undefined) return found;
  }
  return undefined;
}

function textsOf(content: unknown): unknown[] {
  if (!Array.isArray(content)) return [];
  return content.flatMap((item) => (isRecord(item) && item.type === 'text' ? [item.text] : []));
}
