import * as z from 'zod/mini';

/** The tool with which a task in the background publishes a page. */
export const PUBLISH_PAGE_TOOL = 'publish_page';

/** What the user is asked about before that. The request for approval holds it as its input. */
export const publishRequestSchema = z.object({
  name: z.string(),
  access: z.enum(['only_me', 'anyone']),
  /** The paths of all files that the page consists of. */
  files: z.array(z.string()),
});
export type PublishRequest = z.infer<typeof publishRequestSchema>;
