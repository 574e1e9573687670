import * as z from 'zod';
import { parseJson } from '#shared/json.ts';

const contentSchema = z.object({
  cardPrivateData: z.object({
    params: z.object({ action: z.enum(['allow', 'deny', 'stop']) }),
  }),
});

const callbackSchema = z.object({
  type: z.literal('actionCallback'),
  outTrackId: z.string().min(1),
  userId: z.string(),
  /** A record, or its JSON text. */
  content: z.preprocess(
    (content) => (typeof content === 'string' ? parseJson(content) : content),
    contentSchema,
  ),
});

export interface CardCallback {
  outTrackId: string;
  /** The id of the presser in the organisation. */
  userId: string;
  action: 'allow' | 'deny' | 'stop';
}

/** Returns undefined unless the event is a press on a button of a permission card. */
export function readCardCallback(data: string): CardCallback | undefined {
  const callback = callbackSchema.safeParse(parseJson(data)).data;
  if (!callback) return undefined;
  const { outTrackId, userId, content } = callback;
  return { outTrackId, userId, action: content.cardPrivateData.params.action };
}
