import { beforeAll, expect, onTestFinished, test } from 'vitest';
import { ApiHttpError } from '#main/auth/api/api-http-error.ts';
import type { NuvikWorkApiSession } from '#main/auth/api/api-session.ts';
import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { createTestChat } from '#main/lib/chat-sessions/test/test-chat.ts';
import type { ApiRequest } from '#main/lib/config/product-api/send-request.ts';
import { marketingTask } from '#main/lib/data/chats/core/chat-fields.ts';
import { chats, subChats } from '#main/lib/data/chats/schema.ts';
import { renameSubChat } from '#main/lib/data/chats/update-chats.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { reportReflectionTask } from '#main/lib/memory/reflection/session-report.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { profileDefinition } from '#shared/profile/profile-definition.ts';
import { eventually } from '#test/eventually.ts';
import { reportReflections } from './report-reflections.ts';
import { reportTurns } from './report-turns.ts';
import {
  DesktopSessionReporter,
  type FinalTurnReport,
  finalTurnReports,
  readDesktopSession,
} from './session-reporter.ts';

beforeAll(() => AppProfile.bootstrap(profileDefinition));

/** Plays the session management service, which the local back end does not have. */
function createService(logger = log) {
  const received: [method: string, path: string, body: unknown][] = [];
  const failures: Error[] = [];
  const request: NuvikWorkApiSession['request'] = async ({ method, path, json }: ApiRequest) => {
    const failure = failures.shift();
    if (failure) throw failure;
    received.push([method, path.replace('/api/v1/desktop-sessions/', ''), json]);
    return { status: 200, headers: new Headers(), data: {}, requestId: undefined };
  };
  const state = { isEnabled: true };
  const reporter = new DesktopSessionReporter({
    isEnabled: () => state.isEnabled,
    createSession: () => ({ request }),
    retryDelayMs: 1,
    log: logger,
  });
  return { received, failures, state, reporter };
}

test('each turn is reported when it ends, and the session before its first one', async () => {
  const chat = await createTestChat();
  const { received, failures, reporter } = createService();
  onTestFinished(reportTurns({ reporter, turnEvents: chat.turnEvents, log }));
  chat.account.backend.models.arrange([{ text: 'One' }, { text: 'Two' }]);
  failures.push(new TypeError('fetch failed'));
  // What the window adds for the agent is not part of the prompt.
  await chat.submit('Hello\n<writing-comment>Private draft</writing-comment>');
  await chat.idle();
  await eventually(() => received.length).toBe(2);
  chat.asUser(() => renameSubChat({ id: 'sub-chat', name: 'Greetings' }));
  await eventually(() => received.length).toBe(3);
  await chat.submit('Bye');
  await chat.idle();
  await eventually(() => received.length).toBe(4);
  const { sessionId } = getDatabase().select().from(subChats).get()!;
  const turn = (prompt_preview: string) => [
    'PUT',
    expect.stringContaining(`${sessionId}/turns/`),
    expect.objectContaining({ session_id: sessionId, prompt_preview, status: 'completed' }),
  ];
  expect(received).toEqual([
    ['PUT', sessionId, expect.objectContaining({ created_at: expect.any(Date) })],
    turn('Hello'),
    ['PATCH', sessionId, { session_name: 'Greetings' }],
    turn('Bye'),
  ]);
  chat.asUser(() => {
    const ids = { chatId: 'chat', subChatId: 'sub-chat' };
    expect(readDesktopSession(ids)).toMatchObject({ sessionId, sessionName: 'Greetings' });
    expect(() => readDesktopSession({ ...ids, chatId: 'other' })).toThrow(
      expect.objectContaining({ code: 'IDENTITY_OWNER_MISMATCH' }),
    );
    getDatabase().update(subChats).set({ sessionId: null }).run();
    expect(() => readDesktopSession(ids)).toThrow(
      expect.objectContaining({ code: 'IDENTITY_UNVERIFIED' }),
    );
  });
});

test('the end of a turn for a campaign is announced once the service knows of it', async () => {
  const chat = await createTestChat();
  const { received, failures, reporter } = createService();
  const reports: FinalTurnReport[] = [];
  onTestFinished(finalTurnReports.on((report) => reports.push(report)));
  const isReported = (): boolean =>
    marketingTask.read(getDatabase().select().from(chats).get()) === 'slides';
  const captureOwner = () => 'ann';
  onTestFinished(
    reportTurns({ reporter, isReported, turnEvents: chat.turnEvents, captureOwner, log }),
  );
  chat.account.backend.models.arrange([{ text: 'One' }, { text: 'Two' }, { text: 'Three' }]);
  await chat.submit('Hello');
  await chat.idle();
  marketingTask.write('chat', 'slides');
  await chat.submit('Make slides');
  await chat.idle();
  await eventually(() => reports.length).toBe(1);
  const { correlation, ...report } = reports[0]!;
  expect(report).toMatchObject({ status: 'completed', owner: 'ann', marketingTaskId: 'slides' });
  expect(correlation.subChatId).toBe('sub-chat');
  chat.asUser(() => assertLocalIdentityScope(correlation.identityScope));
  expect(received.map(([method]) => method)).toEqual(['PUT', 'PUT']);
  expect(received[1]?.[2]).toMatchObject({ custom_context: { marketing_task_id: 'slides' } });

  failures.push(new Error('1'), new Error('2'));
  await chat.submit('Again');
  await chat.idle();
  await eventually(() => failures.length).toBe(0);
  expect(reports).toHaveLength(1);
});

test('a tidying of the memory is reported as a session of its own', async () => {
  const { received, reporter } = createService();
  onTestFinished(reportReflections(reporter));
  const run = { reviewId: 'r', target: 'user', startedAt: new Date() } as const;
  await reportReflectionTask({ ...run, status: 'completed' });
  await reportReflectionTask({ ...run, status: 'failed' });
  const session = expect.objectContaining({ session_type: 'memory_organization' });
  expect(received.map(([, , body]) => body)).toEqual([
    session,
    expect.objectContaining({ status: 'completed', stop_reason: 'end_turn' }),
    session,
    expect.objectContaining({ status: 'failed', error_message: 'memory_reflection_failed' }),
  ]);
});

test('the log tells how the service has refused a report', async () => {
  const warnings: unknown[] = [];
  const refusal = new ApiHttpError({
    status: 503,
    headers: new Headers({ 'X-Request-Id': 'r1' }),
    data: {},
    text: 'Down, token=sk-proj-4f9a8b7c6d5e4f3a2b1c0d9e',
  });
  const { failures, reporter } = createService({
    ...log,
    warn: (...entry) => warnings.push(entry),
  });
  failures.push(refusal, refusal);
  const now = new Date();
  const session = { sessionId: 's', sessionName: 'Tidy', createdAt: now, updatedAt: now };
  expect(await reporter.reportSession(session)).toBe(false);
  expect(warnings).toEqual([
    [
      'Failed to report desktop session data',
      expect.objectContaining({ status: 503, requestId: 'r1' }),
    ],
  ]);
  expect(JSON.stringify(warnings)).toContain('Down');
  expect(JSON.stringify(warnings)).not.toContain('4f9a');
});

test('nothing is sent while reports are off, and a failure is only a result', async () => {
  const { received, failures, state, reporter } = createService();
  const turn = {
    sessionId: 's',
    turnId: 't',
    prompt: 'a'.repeat(500),
    status: 'completed' as const,
    startedAt: new Date(),
    endedAt: new Date(),
  };
  failures.push(new Error('1'), new Error('2'));
  expect(await reporter.reportTurn(turn)).toBe(false);
  expect(await reporter.reportTurn({ ...turn, turnId: '' })).toBe(false);
  expect(received).toEqual([]);
  expect(await reporter.reportTurn(turn)).toBe(true);
  expect(received[0]?.[2]).toEqual({
    session_id: 's',
    turn_id: 't',
    prompt_preview: 'a'.repeat(200),
    status: 'completed',
    started_at: turn.startedAt,
    ended_at: turn.endedAt,
  });
  state.isEnabled = false;
  expect(await reporter.reportTurn(turn)).toBe(false);
  expect(received).toHaveLength(1);
});
