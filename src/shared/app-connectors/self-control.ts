import * as z from 'zod';

interface PendingQuestion {
  requestId: string;
  /** When the question is withdrawn, in epoch milliseconds. */
  expiresAt: number;
  /** The task and the conversation whose agent asks. */
  sourceChatId: string;
  subChatId: string;
}

/** Asks whether the agent may open another place in the window. */
export interface NavigationQuestion extends PendingQuestion {
  breadcrumb: string[];
}

/** Asks whether the agent may make a change. */
export interface ActionQuestion extends PendingQuestion {
  action: 'enable' | 'disable' | 'disconnect' | 'uninstall' | 'approve';
  subject: 'mcp-server' | 'connector' | 'channel-sender';
  name: string;
  details: { label: string; value: string }[];
}

/** Tells a page that a question has been answered elsewhere or has expired. */
export interface SettledQuestion {
  requestId: string;
  isSettled: true;
}

export const questionAnswerSchema = z.object({ requestId: z.string(), approved: z.boolean() });

export type QuestionAnswer = z.infer<typeof questionAnswerSchema>;

/** A preference that only the page can change. */
export interface PagePreferenceUpdate {
  key: string;
  value: unknown;
}
