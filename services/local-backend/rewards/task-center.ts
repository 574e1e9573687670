import path from 'node:path';
import * as z from 'zod';
import { marketingPaths } from '#shared/rewards/service-api.ts';
import { parseJson } from '#shared/json.ts';
import { json, type Reply, type Route } from '../core/call.ts';
import { StateFile } from '../core/state-file.ts';
import type { MarketingOptions } from './marketing.ts';
import type { Marketing } from './marketing-file.ts';

const turnSchema = z.object({
  session_id: z.string().min(1),
  status: z.string(),
  custom_context: z.object({ marketing_task_id: z.string() }).optional(),
});

/** The session in which each user has carried out a task, by user and task. */
const completionsSchema = z.record(z.string(), z.record(z.string(), z.string()));

/** Serves tasks for which users get points. A task is done when a conversation for it reports a completed turn. */
export function createTaskCenterRoutes(
  tasks: NonNullable<Marketing['tasks']>,
  { accounts, folder }: MarketingOptions,
): Route[] {
  const completions = new StateFile<z.infer<typeof completionsSchema>>({
    file: path.join(folder, 'completed-marketing-tasks.json'),
    schema: completionsSchema,
    initial: () => ({}),
  });
  const sessionOf = (userId: string, id: string): string | undefined =>
    completions.read()[userId]?.[id];
  const answer = (data: object): Reply => json({ code: 'ok', data });
  const describe = (
    routePath: string,
    respond: (task: (typeof tasks)[number], userId: string) => object,
  ): Route =>
    accounts.route('GET', routePath, ({ identity: { userId } }, { params }) => {
      const task = tasks.find(({ id }) => id === params.id);
      return task ? answer(respond(task, userId)) : json({ code: 'not_found' }, 404);
    });
  const sessionPath = '/api/v1/desktop-sessions/:session';
  const acceptSession = () => json({});
  return [
    accounts.route('GET', marketingPaths.tasks, ({ identity: { userId } }) =>
      answer({
        tasks: tasks.map(({ id, name, description, points }) => ({
          task_id: id,
          name,
          description,
          reward_points: points,
          is_completed: sessionOf(userId, id) !== undefined,
        })),
      }),
    ),
    describe(`${marketingPaths.tasks}/:id/prompt`, ({ prompt, attachments }) => ({
      prompt,
      attachments,
    })),
    describe(`${marketingPaths.tasks}/:id`, ({ id, points }, userId) => {
      const session = sessionOf(userId, id);
      return {
        task_id: id,
        session_id: session ?? '',
        latest_execution_status: session === undefined ? 'PENDING' : 'COMPLETED',
        benefits: points ? [{ benefit_type: 'POINTS' }] : [],
      };
    }),
    accounts.route('PUT', sessionPath, acceptSession),
    accounts.route('PATCH', sessionPath, acceptSession),
    accounts.route('PUT', `${sessionPath}/turns/:turn`, ({ identity: { userId } }, { body }) => {
      const { data } = turnSchema.safeParse(parseJson(body.toString()));
      if (!data) return json({ code: 'invalid_request' }, 400);
      const id = data.custom_context?.marketing_task_id;
      const isOpen = tasks.some((task) => task.id === id) && !sessionOf(userId, id ?? '');
      if (id !== undefined && isOpen && data.status === 'completed') {
        completions.update((all) => ({
          ...all,
          [userId]: { ...all[userId], [id]: data.session_id },
        }));
      }
      return json({});
    }),
  ];
}
