import * as z from 'zod';
import { type Tool, defineTool } from './tool.ts';

export const todoToolName = 'TodoWrite';

/**
 * Creates the to-do tool. It stores nothing, because both the user and the model read the list from the call
 * itself.
 */
export function todoWriteTool(): Tool {
  return defineTool({
    name: todoToolName,
    description:
      'Shows the user the steps of a longer task and how far you are. Always send the whole list.',
    input: z.object({
      todos: z.array(
        z.object({
          content: z.string().min(1),
          status: z.enum(['pending', 'in_progress', 'completed']),
          priority: z.enum(['high', 'medium', 'low']).optional(),
        }),
      ),
    }),
    run: () => ({ content: 'The list is up to date.' }),
  });
}
