import * as z from 'zod';
import { isRecord, parseJson } from '#shared/json.ts';

const maxDepth = 5;
const maxTextLength = 1024 * 1024;

const widgetTemplateSchema = z.looseObject({ template_html: z.string().min(1) });

export type WidgetTemplate = z.infer<typeof widgetTemplateSchema>;

/** The page with which a tool wants its result to be shown. */
export function readWidgetTemplate(toolResult: unknown): WidgetTemplate | undefined {
  return parseStructuredToolResult(toolResult, widgetTemplateSchema);
}

/**
 * What a tool answered, if it is of that form. It may stand in the structured content or, as JSON, in the text of the
 * result, which some servers pack into texts again.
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

const maxDisplayItems = 8;
const maxDisplayText = 32_768;

/**
 * The records of a tool's result in which it may ask for something to be shown. Undefined for a result of a form that
 * must not be trusted; the limits hold before anything is parsed.
 */
export function displayRequestViews(toolResult: unknown): Record<string, unknown>[] | undefined {
  const result = Array.isArray(toolResult) ? { content: toolResult } : toolResult;
  if (!isRecord(result)) return [];
  const views: Record<string, unknown>[] = [];
  /** Answers whether the record is well formed. */
  const visit = (record: unknown): boolean => {
    if (!isRecord(record)) return false;
    const { structuredContent, _meta } = record;
    const inner = isRecord(structuredContent) ? structuredContent._meta : undefined;
    const nested = [structuredContent, _meta, inner].filter((view) => view !== undefined);
    if (!nested.every(isRecord)) return false;
    views.push(record, ...nested);
    return true;
  };
  if (!visit(result)) return undefined;
  if (!('content' in result)) return views;
  const { content } = result;
  if (!Array.isArray(content) || content.length > maxDisplayItems) return undefined;
  for (const item of content) {
    if (!isRecord(item) || item.type !== 'text') continue;
    if (typeof item.text !== 'string' || item.text.length > maxDisplayText) return undefined;
    const text = item.text.trim();
    if (text.startsWith('[')) return undefined;
    if (text.startsWith('{') && !visit(parseJson(text))) return undefined;
  }
  return views;
}

function textsOf(content: unknown): unknown[] {
  if (!Array.isArray(content)) return [];
  return content.flatMap((item) => (isRecord(item) && item.type === 'text' ? [item.text] : []));
}
