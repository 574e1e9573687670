import * as z from 'zod/mini';

/** What users do in the dialog that sets up the model on this device, and how it ended. */
export const LOCAL_INFERENCE_DIALOG_EVENTS = Object.freeze({
  ACTION: 'local_inference_dialog_action',
  OUTCOME: 'local_inference_dialog_outcome',
} as const);

const fields = {
  action: z.string().check(z.maxLength(32)),
  source: z.literal('product_dialog'),
  step: z.string().check(z.maxLength(32)),
};

export const localInferenceDialogEventSchema = z.discriminatedUnion('event_type', [
  z.object({ event_type: z.literal(LOCAL_INFERENCE_DIALOG_EVENTS.ACTION), ...fields }),
  z.object({
    event_type: z.literal(LOCAL_INFERENCE_DIALOG_EVENTS.OUTCOME),
    ...fields,
    result: z.enum(['success', 'failure']),
  }),
]);

export type LocalInferenceDialogEvent = z.infer<typeof localInferenceDialogEventSchema>;
