import { disposeAll } from '#shared/async/disposable.ts';
import path from 'node:path';
import * as z from 'zod';
import { getFileService } from '#main/lib/files/access/file-service.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';
import { errorMessage } from '#shared/errors.ts';
import { widgetInputSchema, widgetToolNames } from '#shared/messages/widgets.ts';
import {
  type BuiltinTool,
  BuiltinToolRegistry,
  defineBuiltinTool,
} from '../registry/builtin-tool-registry.ts';
import { everybody } from '../registry/tool-declaration.ts';
import type { HostToolCall } from '../registry/host-tool-call.ts';
import { errorResult, textResult } from '../registry/tool-results.ts';
import { loadWidgetGuidelineSections, readWidgetTemplateSafely } from './widget-resources.ts';

/** A template travels in the tool's result, which is shortened if it is much longer than this. */
const maxTemplateLength = 16_000;

const guidelinesSchema = z.object({
  sections: z.array(z.string()).default([]).describe('Any of "chart", "diagram" and "form".'),
});

let disposals: (() => void)[] = [];

export function registerWidgetTools(): void {
  const registry = BuiltinToolRegistry.getInstance();
  disposals = [
    defineWidgetTool(
      widgetToolNames.guidelines,
      'Read the rules for writing widgets. Call it once, before your first widget.',
      guidelinesSchema,
      readGuidelines,
    ),
    defineWidgetTool(
      widgetToolNames.show,
      'Show a chart, a diagram or a small interactive view inside your answer. It runs offline in a sandbox.',
      widgetInputSchema,
      showWidget,
    ),
  ].map((tool) => registry.registerTool(tool));
}

export function unregisterWidgetTools(): void {
  disposeAll(disposals.splice(0));
}

function defineWidgetTool<Input extends Record<string, unknown>>(
  name: string,
  description: string,
  schema: z.ZodType<Input>,
  handle: (input: Input, call: HostToolCall) => Promise<string>,
): BuiltinTool {
  return defineBuiltinTool({
    name,
    description,
    input: schema,
    title: 'drawWidget',
    icon: 'chart',
    subject: ({ title }) => title,
    audience: everybody,
    isForMainAgent: true,
    needsApproval: false,
    // A chat platform cannot show a widget.
    isVisible: ({ boundToIm }) => !boundToIm,
    async run(input, call) {
      try {
        call.signal.throwIfAborted();
        return textResult(await handle(input, call));
      } catch (error) {
        return errorResult(errorMessage(error));
      }
    },
  });
}

function readGuidelines({ sections }: z.infer<typeof guidelinesSchema>): Promise<string> {
  return loadWidgetGuidelineSections(sections, {
    resourceDirectory: path.join(applicationDirectory(), 'resources'),
    log: createCategoryLogger('WidgetTools'),
  });
}

/** The window draws the widget from the call's input, or from the template in its result. */
async function showWidget(
  { widget_code: code, template_path: template }: z.infer<typeof widgetInputSchema>,
  { subChatId }: HostToolCall,
): Promise<string> {
  if (code) return 'The widget is shown to the user.';
  if (!template) throw new Error('Give either widget_code or template_path.');
  const file = await getFileService().authorize({ subChatId, path: template });
  if (!/\.(?:html|svg)$/i.test(file)) throw new Error('A template is an .html or .svg file.');
  const html = await readWidgetTemplateSafely(file);
  if (!html || html.length > maxTemplateLength) {
    throw new Error(`A template has between 1 and ${maxTemplateLength} characters.`);
  }
  return JSON.stringify({ template_html: html });
}
