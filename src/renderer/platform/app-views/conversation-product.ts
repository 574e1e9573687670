import type { McpAppModelContext } from '#shared/chat-session/submit-message.ts';
import { CodedError } from '#shared/errors.ts';
import type { PageSession } from '../identity/page-session.ts';
import type { ViewContext } from './view-binding.ts';

export type ViewModelContext = Omit<McpAppModelContext, 'serverName'>;

/** What a view may do in its conversation without the user's help. The token stands for the conversation. */
export interface ConversationProcedures {
  replaceModelContext: (input: { token: string; value: ViewModelContext }) => Promise<unknown>;
  clearModelContext: (input: { token: string }) => Promise<unknown>;
  /** Absent where only the user sends messages. */
  sendMessage?: (input: { token: string; text: string }) => Promise<unknown>;
}

export interface ConversationProduct {
  replaceModelContext?: (value: ViewModelContext, context: ViewContext) => Promise<void>;
  clearModelContext?: () => void;
  sendMessage?: (text: string, context: ViewContext) => Promise<void>;
}

interface Options {
  readonly productToken?: string;
  /** Returns the token at each use, where it can change. */
  readonly getProductToken?: () => string | undefined;
  readonly session: Pick<PageSession, 'isCurrent'>;
  /** They belong to the session's identity. */
  readonly procedures: ConversationProcedures;
  readonly report: (error: unknown) => void;
}

/** Adds to a view's owners what needs a conversation token. Without a token it adds nothing. */
export function createStandardAppConversationProduct<Owners extends object>(
  owners: Owners,
  { productToken, getProductToken = () => productToken, session, procedures, report }: Options,
): Owners & ConversationProduct {
  if (!getProductToken()) return owners;
  const readToken = (context: ViewContext): string => {
    context.assertCurrent();
    const token = getProductToken();
    if (token) return token;
    throw new Error('Standard App conversation token is unavailable');
  };
  const assertIdentity = (): void => {
    if (!session.isCurrent()) throw new CodedError('IDENTITY_REQUIRED');
  };
  return {
    ...owners,
    async replaceModelContext(value, context) {
      await procedures.replaceModelContext({ token: readToken(context), value });
      assertIdentity();
      context.assertCurrent();
    },
    clearModelContext() {
      const token = getProductToken();
      if (token) procedures.clearModelContext({ token }).catch(report);
    },
    ...(procedures.sendMessage && {
      async sendMessage(text: string, context: ViewContext) {
        // A message that has been sent counts as sent, whatever has changed since. The view would send it twice.
        await procedures.sendMessage!({ token: readToken(context), text });
      },
    }),
  };
}
