import * as z from 'zod';
import { FRAME_TYPES } from '#shared/account/server-notifications.ts';
import { parseJson } from '#shared/json.ts';

/** A longer window would keep a change from users for longer than anybody intends. */
const maxSpreadWindowMs = 10 * 60_000;

const optionalText = z.string().min(1).optional().catch(undefined);

const eventSchema = z.object({
  type: z.literal(FRAME_TYPES.event),
  event_type: z.string().min(1),
  changed_at: z.string(),
  /** Clients act at a random moment within this time, so that they do not all call the server at once. */
  spread_window_ms: z.int().min(0).max(maxSpreadWindowMs).optional().catch(undefined),
  version: optionalText,
  param: optionalText,
  scope: optionalText,
  target_ids: z
    .array(z.unknown())
    .transform((ids) => ids.filter((id) => typeof id === 'string'))
    .refine((ids) => ids.length > 0)
    .optional()
    .catch(undefined),
  sync_mode: optionalText,
});

const pollErrorSchema = z.object({
  type: z.literal(FRAME_TYPES.error),
  code: z.string().catch('unknown'),
  message: z.string().catch(''),
  retryable: z.boolean().catch(false),
  request_id: z.string().min(1).nullable().catch(null),
});

export type NotificationEvent = z.infer<typeof eventSchema>;

interface PollError {
  code: string;
  message: string;
  retryable: boolean;
  requestId: string | null;
}

/** Returns null if the text is no event frame. Optional fields that are invalid are left out. */
export function parseNotificationEvent(text: string): NotificationEvent | null {
  const event = eventSchema.safeParse(parseJson(text)).data;
  if (!event) return null;
  const fields = Object.entries(event).filter(([, value]) => value !== undefined);
  return Object.fromEntries(fields) as NotificationEvent;
}

export function parsePollError(text: string): PollError | null {
  const frame = pollErrorSchema.safeParse(parseJson(text)).data;
  if (!frame) return null;
  const { code, message, retryable, request_id: requestId } = frame;
  return { code, message, retryable, requestId };
}

const changedAtPattern =
  /^(\d{4})-(\d\d)-(\d\d)[Tt ](\d\d):(\d\d):(\d\d)(\.\d+)?(?:[Zz]|([+-])(\d\d):?(\d\d))$/;

/** Returns the time in milliseconds since the epoch. A day that its month does not have rolls over. */
export function parseChangedAtMs(text: string): number | null {
  const match = changedAtPattern.exec(text);
  if (!match) return null;
  const field = (index: number): number => Number(match[index] ?? 0);
  const [month, day, hour, minute, second] = [field(2), field(3), field(4), field(5), field(6)];
  const isDate = month >= 1 && month <= 12 && day >= 1 && day <= 31;
  if (!isDate || hour > 23 || minute > 59 || second > 59) return null;
  const offsetMinutes = (match[8] === '-' ? -1 : 1) * (field(9) * 60 + field(10));
  const time = Date.UTC(field(1), month - 1, day, hour, minute, second);
  return time + field(7) * 1000 - offsetMinutes * 60_000;
}
