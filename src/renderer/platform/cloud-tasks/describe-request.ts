import * as z from 'zod/mini';
import { describeSchedule } from '#renderer/platform/locale/describe-schedule.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { ApprovalDescription } from '#shared/chat-session/interactions.ts';
import { parseJson } from '#shared/json.ts';
import { NETWORK_ACCESS_TOOL } from '#shared/mcp/tool-names.ts';
import { PUBLISH_PAGE_TOOL, publishRequestSchema } from '#shared/pages/publish-request.ts';
import { plannedWorkSchema, SCHEDULE_TOOL } from '#shared/spaces/question-card.ts';

/**
 * Describes what a task in the background or an assistant asks the user about. Returns undefined for requests that other
 * computers have described themselves.
 */
export function describeRequest(toolName: string, input: string): ApprovalDescription | undefined {
  if (toolName === NETWORK_ACCESS_TOOL)
    return { icon: 'globe', title: t('spaceChat.question.website'), subject: input };
  if (toolName === SCHEDULE_TOOL) {
    const { data: planned } = z.safeParse(plannedWorkSchema, parseJson(input));
    return (
      planned && {
        icon: 'clock',
        title: t('cron.confirm.add', { name: planned.name }),
        subject: planned.instructions,
        details: [{ name: t('cron.form.when'), value: describeSchedule(planned.schedule) }],
        summary: t('spaceChat.question.planned'),
      }
    );
  }
  if (toolName !== PUBLISH_PAGE_TOOL) return undefined;
  const { data: page } = z.safeParse(publishRequestSchema, parseJson(input));
  return (
    page && {
      icon: 'globe',
      title: t('chat.step.publishPage.request'),
      subject: page.name,
      details: [
        { name: t('pages.confirm.who'), value: t(`pages.access.${page.access}`) },
        { name: '', value: page.files.join(', ') },
      ],
    }
  );
}
