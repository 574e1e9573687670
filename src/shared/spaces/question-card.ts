import * as z from 'zod/mini';
import { scheduleSchema } from '../scheduled-tasks/schedule.ts';

/** Where an answer goes. The path is "/" and the id of the question. */
const bindingSchema = z.object({ '@path': z.string() });

/** A component of an assistant's question. The page shows the usual cards in place of them. */
export const questionComponentSchema = z.discriminatedUnion('component', [
  /** A question with options. Its answers are their values, or a text of the member's own if `allowsOther`. */
  z.object({
    component: z.literal('ChoicePicker'),
    id: z.string(),
    header: z.string(),
    label: z.string(),
    variant: z.enum(['mutuallyExclusive', 'multipleSelection']),
    allowsOther: z.boolean(),
    options: z.array(z.object({ label: z.string(), value: z.string(), description: z.string() })),
    value: bindingSchema,
  }),
  /** A question that is answered in words. */
  z.object({
    component: z.literal('TextField'),
    id: z.string(),
    header: z.string(),
    label: z.string(),
    value: bindingSchema,
  }),
  /** "title" names what the assistant wants to do, as a tool is named, and "description" what it does it with. */
  z.object({
    component: z.literal('Text'),
    id: z.enum(['title', 'description']),
    text: z.string(),
  }),
  /** Allows or refuses it. `message` is the JSON-RPC reply that the button stands for. */
  z.object({
    component: z.literal('Button'),
    id: z.enum(['allow', 'deny']),
    action: z.object({
      event: z.object({ name: z.literal('reply'), context: z.object({ message: z.string() }) }),
    }),
  }),
]);
export type QuestionComponent = z.infer<typeof questionComponentSchema>;

/** The tool with which a personal assistant has something done later. */
export const SCHEDULE_TOOL = 'schedule_task';

/** What the user is asked about before that. The "description" of the question holds it as JSON. */
export const plannedWorkSchema = z.object({
  name: z.string(),
  instructions: z.string(),
  schedule: scheduleSchema,
});
export type PlannedWork = z.infer<typeof plannedWorkSchema>;

/** A line of the `a2ui` text of a question, which is a message of A2UI 0.9. */
export const questionSurfaceSchema = z.object({
  version: z.literal('v0.9'),
  updateComponents: z.object({
    surfaceId: z.string(),
    components: z.array(questionComponentSchema),
  }),
});
