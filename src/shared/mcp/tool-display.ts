import * as z from 'zod/mini';

/** The icons that a tool can choose from. Pages draw them. */
export const toolIcons = [
  'book',
  'brain',
  'chart',
  'chat',
  'clock',
  'database',
  'file',
  'film',
  'globe',
  'history',
  'image',
  'link',
  'music',
  'open',
  'package',
  'plug',
  'scan',
  'search',
  'settings',
  'shield',
  'sparkles',
  'task',
  'terminal',
  'trash',
] as const;

export type ToolIcon = (typeof toolIcons)[number];

/** What a finished step leads to, such as the task that it has started. */
export type ToolLink = 'dashboard' | 'memory' | 'page' | 'sources' | 'task';

/** Says how to show a tool call, as a step of an answer and on a request for approval. */
export const toolDisplaySchema = z.object({
  /** Names the texts of the step: "searchWeb" stands for `chat.step.searchWeb`, with its `.now` and `.request`. */
  action: z.optional(z.string()),
  /** A connector's own words for the tool, in place of `action`. */
  title: z.optional(z.string()),
  icon: z.optional(z.string()),
  /** The file, query, address or other thing that the call is about. */
  subject: z.optional(z.string()),
  link: z.optional(z.string()),
});

export type ToolDisplay = z.infer<typeof toolDisplaySchema>;
