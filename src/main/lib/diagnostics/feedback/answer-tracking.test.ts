import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { messages } from '#main/lib/data/messages/schema.ts';
import { agentTraceService } from '#main/lib/observability/traces/agent-trace-service.ts';
import { trackingService } from '#main/lib/observability/tracking-service.ts';
import { serviceOrigins } from '#shared/profile/origins.ts';
import { signInTestAccount } from '#test/account.ts';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { eventually } from '#test/eventually.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { startOtlpCollector } from '#test/otlp-collector.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { buildFeedbackTrackingPayload, reportAnswerFeedback } from './answer-tracking.ts';

beforeEach(() => void openTestDatabase());

/** Has turns traced until the test ends, and returns the collector. */
async function traceToCollector() {
  const { manager: accounts } = await signInTestAccount();
  const collector = await startOtlpCollector();
  const directory = temporaryDirectory();
  const address = `${collector.url}/v1/traces`;
  const close = agentTraceService.connect({
    accounts,
    readEnvironment: () => ({
      state: 'ready',
      values: { OTEL_EXPORTER_OTLP_TRACES_ENDPOINT: address },
    }),
    getGatewayOrigin: () => serviceOrigins.models,
    getPolicy: () => ({ schemaVersion: 2, exportIntervalMs: 100, export: { batchDelayMs: 100 } }),
    fetch,
    getJournalDirectory: () => directory,
    findConversation: () => undefined,
  });
  onTestFinished(() => close());
  return collector;
}

it('reports an opinion, and adds it to the trace of the answer’s turn', async () => {
  const collector = await traceToCollector();
  const track = vi.spyOn(trackingService, 'trackImmediate');
  const conversation = createTestConversation();
  const [traceId, spanId] = ['a1'.repeat(16), 'b1'.repeat(8)];
  const traceparent = `00-${traceId}-${spanId}-01`;
  const metadata = JSON.stringify({ sessionId: 's1', requestSetId: 'root', traceparent });
  const now = new Date();
  const answer = { ...conversation, messageId: 'm1' };
  getDatabase()
    .insert(messages)
    .values({
      ...answer,
      metadata,
      sequence: 1,
      role: 'assistant',
      parts: '[]',
      createdAt: now,
      updatedAt: now,
    })
    .run();
  const opinion = { reasonOptionIds: ['slow'], comment: 'Too long' };
  const report = (target: typeof answer): Promise<void> =>
    runWithTestIdentity(() => reportAnswerFeedback(target, opinion, 'attitude_dislike'));
  await report(answer);
  expect(track).toHaveBeenCalledExactlyOnceWith({
    event_type: 'agent_answer_attitude_dislike',
    session_id: 's1',
    message_id: 'm1',
    request_set_id: 'm1',
    workspace_mode_id: 'general',
    reason_codes: ['slow'],
    detail: 'Too long',
  });
  await eventually(() => collector.spans).toMatchObject([
    {
      name: 'agent.feedback',
      traceId,
      parentSpanId: spanId,
      attributes: {
        'gen_ai.conversation.id': answer.chatId,
        'nk.turn.id': 'root',
        'nk.feedback.action': 'attitude_dislike',
        'nk.feedback.reasons': 'slow',
        'nk.feedback.comment': 'Too long',
      },
    },
  ]);
  const theirs = createTestConversation({ owner: 'other' });
  await expect(report({ ...theirs, messageId: 'm1' })).rejects.toThrow('IDENTITY_OWNER_MISMATCH');
});

it('leaves out what is not known', () => {
  expect(buildFeedbackTrackingPayload('e', { messageId: 'm' }, true)).toEqual({
    event_type: 'e',
    message_id: 'm',
    request_set_id: 'm',
    workspace_mode_id: 'general',
    feature_module: 'scheduled_task',
  });
});
