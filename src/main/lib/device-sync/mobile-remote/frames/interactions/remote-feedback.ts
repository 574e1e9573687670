import * as z from 'zod';
import { Contributions } from '#main/lib/chat-sessions/contributions.ts';
import { feedbackIdSchema } from '#shared/diagnostics/feedback.ts';
import type { JsonRpcMessage } from '#shared/embedded-apps/json-rpc.ts';
import { isRecord } from '#shared/json.ts';
import { invalidRequest } from '../../../session-sdk/errors.ts';

export const REMOTE_FEEDBACK_METHOD = 'session/feedback';

const feedbackRequestSchema = z.strictObject({
  requestId: feedbackIdSchema,
  description: z.string().trim().min(1).max(4000),
  /** Whether the diagnostic data of this computer and of the session may be sent with it. */
  includesLog: z.boolean().default(false),
});
export type RemoteFeedbackRequest = z.infer<typeof feedbackRequestSchema>;

const feedbackStatusSchema = z.strictObject({
  requestId: feedbackIdSchema,
  /** While it is "uploading", the feedback is saved on this computer, and will arrive without the phone. */
  state: z.enum(['preparing', 'uploading', 'completed', 'failed']),
  /** Whether nobody else has received it, because nobody has named an address for feedback. */
  isLocalOnly: z.boolean().optional(),
});
export type RemoteFeedbackStatus = z.infer<typeof feedbackStatusSchema>;

/** Reads how far a feedback is from an update of the session. */
export function readRemoteFeedbackStatus(update: unknown): RemoteFeedbackStatus | undefined {
  if (!isRecord(update) || update.sessionUpdate !== 'session_info_update') return undefined;
  const dovri = isRecord(update._meta) ? update._meta.dovri : undefined;
  const status = isRecord(dovri) ? dovri.remoteFeedback : undefined;
  return feedbackStatusSchema.safeParse(status).data;
}

type PublishStatus = (status: RemoteFeedbackStatus) => void;

/** Submits feedback. Throws if it could not even be saved. */
export type SubmitRemoteFeedback = (
  sessionId: string,
  request: RemoteFeedbackRequest,
  publish: PublishStatus,
) => Promise<void>;

/** The area that delivers feedback adds itself here. The first registration counts. */
export const remoteFeedbackReceivers = new Contributions<SubmitRemoteFeedback>();

interface Deps {
  /** Throws if the session is not the caller's. */
  assertAccess: (sessionId: string) => void;
  start: SubmitRemoteFeedback;
  publish: (sessionId: string, status: RemoteFeedbackStatus) => void;
  onError: (error: unknown) => void;
}

/** Takes the feedback that a user gives on another device. */
export function createRemoteFeedbackBridge({ assertAccess, start, publish, onError }: Deps): {
  /** Returns false for any other message. Throws if the feedback is invalid. */
  accept: (sessionId: string, message: JsonRpcMessage) => boolean;
} {
  return {
    accept(sessionId, message) {
      if (!('method' in message) || message.method !== REMOTE_FEEDBACK_METHOD) return false;
      assertAccess(sessionId);
      const { sessionId: namedSession, ...fields } = message.params ?? {};
      if (namedSession !== sessionId)
        throw invalidRequest('Feedback session does not match request', 'sessionId');
      const { data } = feedbackRequestSchema.safeParse(fields);
      if (!data) throw invalidRequest('Invalid feedback request');
      const publishStatus: PublishStatus = (status) => {
        assertAccess(sessionId);
        publish(sessionId, status);
      };
      const submit = async (): Promise<void> => {
        try {
          await start(sessionId, data, publishStatus);
        } catch (error) {
          publishStatus({ requestId: data.requestId, state: 'failed' });
          throw error;
        }
      };
      submit().catch(onError);
      return true;
    },
  };
}
