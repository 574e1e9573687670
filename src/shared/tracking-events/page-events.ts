import * as z from 'zod';
import { CHAT_EVENTS } from './chat.ts';
import { CRON_EVENTS } from './cron.ts';
import { CAMPAIGN_BAR_EVENTS, WORKBENCH_EVENTS } from './workbench.ts';

const label = z.string().max(200).optional();

/** What the user has done on a page. The fields name things, and never hold what the user has written. */
export const pageEventSchema = z.object({
  event_type: z.enum([
    ...Object.values(WORKBENCH_EVENTS),
    ...Object.values(CAMPAIGN_BAR_EVENTS),
    CHAT_EVENTS.USER_MESSAGE_COPIED,
    CHAT_EVENTS.USER_MESSAGE_EXPANSION_TOGGLED,
    CRON_EVENTS.PAGE_VIEW,
    CRON_EVENTS.CREATE_CLICK,
    CRON_EVENTS.EDIT_CLICK,
    CRON_EVENTS.RUN_LOGS_OPEN,
    CRON_EVENTS.RUN_LOGS_TAB_VIEW,
    CRON_EVENTS.RUN_LOGS_FILTER,
    CRON_EVENTS.RUN_LOG_DETAIL_VIEW,
    CRON_EVENTS.PROMPT_TEMPLATES_SHOWN,
    CRON_EVENTS.PROMPT_TEMPLATE_PREVIEW_OPEN,
    CRON_EVENTS.PROMPT_TEMPLATE_USE,
    CRON_EVENTS.SIDEBAR_CLICK,
    CRON_EVENTS.GROUP_TOGGLE,
    CRON_EVENTS.GROUP_ITEM_CLICK,
    CRON_EVENTS.GROUP_ARCHIVE_ALL,
  ]),
  tab_name: z.string().max(40).optional(),
  permission_count: z.int().optional(),
  enabled: z.boolean().optional(),
  result: z.enum(['success', 'failed']).optional(),
  task_id: label,
  template_id: label,
  campaign_id: label,
  tracking_tag: label,
});

export type PageEvent = z.infer<typeof pageEventSchema>;
