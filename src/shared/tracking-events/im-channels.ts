import * as z from 'zod';

/** The events that every messaging channel reports. Their values are known to the analytics service. */
export const IM_CHANNEL_EVENTS = {
  CONFIG_SAVE_SUCCESS: 'im_channel_config_save_success',
  CONFIG_SAVE_FAILED: 'im_channel_config_save_failed',
  CARD_CREATED: 'im_channel_card_created',
  PAIRING_APPROVAL_APPROVED: 'im_channel_pairing_approved',
  PAIRING_UNBIND_SUCCESS: 'im_channel_pairing_unbind_success',
  PAIRING_UNBIND_FAILED: 'im_channel_pairing_unbind_failed',
} as const;

const { PAIRING_APPROVAL_APPROVED, PAIRING_UNBIND_SUCCESS, PAIRING_UNBIND_FAILED } =
  IM_CHANNEL_EVENTS;
const text = z.string().max(500).optional();

/** What pages may report of the channels. */
export const imChannelScreenEventSchema = z.object({
  event_type: z.enum([PAIRING_APPROVAL_APPROVED, PAIRING_UNBIND_SUCCESS, PAIRING_UNBIND_FAILED]),
  channel_id: text,
  conversation_type: text,
  approval_duration_ms: z.number().optional(),
  source: text,
  result: text,
  error: text,
});

export type ImChannelScreenEvent = z.input<typeof imChannelScreenEventSchema>;
