import * as z from 'zod';
import type { AppToastMessage } from './toasts.ts';

/** A question or a notice of a view, which waits for the user. */
export const appAlertInputSchema = z.strictObject({
  message: z.string().trim().min(1).max(300),
  description: z.string().max(2000).optional(),
  /** Names a button with which the user agrees. Without it, they can only close the alert. */
  action: z.string().trim().min(1).max(40).optional(),
});

export type AppAlertInput = z.infer<typeof appAlertInputSchema>;

/** What the main process asks of the window that shows a view. */
export interface AppAlertMessage {
  readonly requestId: string;
  readonly routeId: string;
  readonly bindingId: string;
  readonly appId: string;
  readonly operation: 'ui.alert.show';
  readonly input: AppAlertInput;
  readonly deadlineAt: number;
}

/** A conversation that an application has opened. */
export interface OpenedTask {
  readonly chatId: string;
  /** "desk" for a task among those of the user, "agentDock" for a conversation with the application's own agent. */
  readonly kind: 'desk' | 'agentDock';
}

/** Takes the user to a conversation of the view's application. */
interface OpenSessionMessage extends OpenedTask {
  readonly operation: 'ui.session.open';
}

/** Changes the conversation beside the view: another one begins, or it gets another width in pixels. */
type ArrangeConversationMessage =
  | { readonly operation: 'chat.clearActiveSession' }
  | { readonly operation: 'chat.setAgentDockWidth'; readonly width: number };

export type ViewMessage =
  | AppAlertMessage
  | AppToastMessage
  | OpenSessionMessage
  | ArrangeConversationMessage;

/** Whether the user has agreed, or why they were not asked. */
export const appAlertAnswerSchema = z.union([
  z.object({ ok: z.literal(true), confirmed: z.boolean() }),
  z.object({
    ok: z.literal(false),
    code: z.enum(['DEADLINE_EXCEEDED', 'INVOCATION_CANCELLED']),
    message: z.string().max(200),
  }),
]);

export type AppAlertAnswer = Readonly<z.infer<typeof appAlertAnswerSchema>>;
