import { builtinToolPrefix } from '#shared/mcp/tool-names.ts';
import { isToolPart } from '#shared/messages/message-accumulator.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import { readWidgetTemplate } from '#shared/messages/tool-result-payloads.ts';
import { widgetInputSchema, widgetToolNames } from '#shared/messages/widgets.ts';

export interface Widget {
  title: string;
  html: string;
  data: unknown;
}

/** Returns the widget that a finished tool call shows, if it is one. */
export function readWidget(part: MessagePart): Widget | undefined {
  if (!isToolPart(part) || part.toolName !== builtinToolPrefix + widgetToolNames.show) {
    return undefined;
  }
  if (part.state !== 'output-available') return undefined;
  const input = widgetInputSchema.safeParse(part.input).data;
  const html = input?.widget_code ?? readWidgetTemplate(part.output)?.template_html;
  return input && html ? { title: input.title, html, data: input.data } : undefined;
}
