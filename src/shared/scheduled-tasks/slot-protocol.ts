import * as z from 'zod';

/** POST registers an occurrence, GET `/:id` reads it, and POST `/:id/requeue` asks for a later time. */
export const slotOccurrencesPath = '/api/scheduled-task-slots/occurrences';

export const slotRegistrationSchema = z.object({
  client_instance_id: z.string().min(1).max(200),
  task_id: z.string().min(1).max(200),
  scheduled_at: z.iso.datetime(),
});

export type SlotRegistration = z.infer<typeof slotRegistrationSchema>;

export const slotRequeueSchema = z.object({ execute_at: z.string(), not_started: z.literal(true) });

export const SLOT_STATUSES = ['queued', 'granted', 'expired'] as const;
