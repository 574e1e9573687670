import * as z from 'zod';

export const widgetToolNames = {
  guidelines: 'nuvikwork_widget_guidelines',
  show: 'nuvikwork_show_widget',
} as const;

export const widgetInputSchema = z.object({
  title: z.string().trim().min(1).max(120),
  widget_code: z.string().min(1).max(200_000).optional().describe('An HTML or SVG fragment'),
  template_path: z
    .string()
    .optional()
    .describe('In place of widget_code: the absolute path of an .html or .svg file of this task.'),
  data: z.unknown().optional().describe('JSON that scripts read as window.widgetData.'),
});
