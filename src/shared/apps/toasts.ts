import * as z from 'zod';

const text = z.string().trim().min(1).max(300);

/** A short notice that a view shows. */
export const appToastInputSchema = z.strictObject({
  /** "loading" stays until it is updated or dismissed. */
  type: z.enum(['info', 'success', 'warning', 'error', 'loading']).default('info'),
  message: text,
  description: z.string().max(1000).optional(),
  durationMs: z.int().min(1000).max(60_000).optional(),
});

/** What changes in a toast. A description of null removes it. */
export const appToastChangeSchema = z.strictObject({
  type: appToastInputSchema.shape.type.unwrap().optional(),
  message: text.optional(),
  description: appToastInputSchema.shape.description.unwrap().nullable().optional(),
  durationMs: appToastInputSchema.shape.durationMs,
});

export type AppToastInput = z.infer<typeof appToastInputSchema>;
export type AppToastChange = z.infer<typeof appToastChangeSchema>;
export type AppToastOperation = 'ui.toast.show' | 'ui.toast.update' | 'ui.toast.dismiss';

/** What the main process asks of the window that shows a view. The window answers with the request's id. */
export interface AppToastMessage {
  readonly requestId: string;
  readonly ownerToken: string;
  readonly routeId: string;
  readonly bindingId: string;
  readonly appId: string;
  readonly operation: AppToastOperation;
  readonly toastId: string;
  readonly input: AppToastChange;
  readonly deadlineAt: number;
}
