import * as z from 'zod';

export const PERSONAL_ASSISTANT_EVENTS = {
  PERSONAL_ASSISTANT_ACTION_CLK: 'personal_assistant_action_clk',
  PERSONAL_ASSISTANT_RESULT: 'personal_assistant_result',
} as const;

export const personalAssistantEventSchema = z.object({
  event_type: z.enum(PERSONAL_ASSISTANT_EVENTS),
  properties: z.object({
    action: z.string().max(64),
    surface: z.enum(['onboarding', 'conversation', 'resources', 'connector_catalog']).optional(),
    result: z.string().max(64).optional(),
    status: z.string().max(64).optional(),
    has_attachments: z.boolean().optional(),
  }),
});

export type PersonalAssistantEventFields = z.infer<
  typeof personalAssistantEventSchema
>['properties'];
