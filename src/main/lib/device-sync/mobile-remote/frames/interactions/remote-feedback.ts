import * as z from 'zod';
import type { JsonRpcMessage } from '#shared/embedded-apps/json-rpc.ts';
import { isRecord } from '#shared/json.ts';
import { invalidRequest } from '../../../session-sdk/errors.ts';

export const REMOTE_FEEDBACK_METHOD = 'session/feedback';

const feedbackRequestSchema = z.strictObject({
  requestId: z.string().min(1).max(128),
  description: z.string().trim().min(1).max(4000),
  /** The turn that the feedback is about. */
  turnId: z.string().min(1).max(256).optional(),
  /** Whether the log of the session may be sent with it. */
  includesLog: z.boolean().default(false),
});
export type RemoteFeedbackRequest = z.infer<typeof feedbackRequestSchema>;

const feedbackStatusSchema = z.strictObject({
  requestId: z.string().min(1).max(128),
  state: z.enum(['preparing', 'uploading', 'completed', 'failed']),
  /** Names the feedback for support. */
  feedbackId: z.string().min(1).max(128).optional(),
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

interface Deps {
  /** Throws if the session is not the caller's. */
  assertAccess: (sessionId: string) => void;
  start: (
    sessionId: string,
    request: RemoteFeedbackRequest,
    publish: PublishStatus,
  ) => Promise<void>;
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
      void (async () => start(sessionId, data, publishStatus))().catch(onError);
      return true;
    },
  };
}
