import { readdirSync, readFileSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { readStoredSetting, writeStoredSetting } from '#main/lib/data/settings/settings.ts';
import type { FeedbackDeliveryState } from '#shared/diagnostics/feedback-timeline.ts';
import { openTestDatabase } from '#test/database.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { DismissedReminders, reminderKeys } from './dismissed-reminders.ts';
import { FeedbackNotices } from './notices.ts';
import { FeedbackDiagnosticRecorder } from './recorder.ts';
import { FeedbackTimelines } from './timelines.ts';
import { ANONYMOUS_FEEDBACK_SCOPE } from './types.ts';

const settingKey = 'internal:feedback-delivery-notices';

function createNotices(directory = temporaryDirectory()) {
  const state = {
    accountScope: 'me',
    endpoint: 'https://feedback.test',
    isPending: false,
    supportsAnonymous: true,
  };
  const deliveries = new Map<string, FeedbackDeliveryState>();
  const recorder = new FeedbackDiagnosticRecorder({
    rootPath: path.join(directory, 'timelines'),
    persistTimeoutMs: 1000,
  });
  const timelines = new FeedbackTimelines({
    recorder: () => recorder,
    getAccountScope: () => state.accountScope,
    supportsAnonymous: () => state.supportsAnonymous,
  });
  const find = (requestId: string) => {
    const found = deliveries.get(requestId);
    return found && { requestId, state: found };
  };
  const notices = new FeedbackNotices({
    recorder: () => recorder,
    timelines,
    reminders: new DismissedReminders(directory),
    getSubmissionScope: () => ({ ...state, allowAnonymousDelivery: true }),
    isAccountPending: () => state.isPending,
    deliveries: {
      list: async () => [...deliveries].map(([requestId, value]) => ({ requestId, state: value })),
      // In this test, feedback has the id of its timeline.
      getRecordForDiagnostics: async (reference) =>
        find(typeof reference === 'string' ? reference : reference.diagnosticId),
    },
    listPackageFiles: async ({ workDir, originalWorkDir }) => [
      { zipPath: 'a/b', sourcePath: path.join(workDir, String(originalWorkDir), 'b.log') },
    ],
    getWorkspaceRoot: () => '/root',
  });
  return { directory, state, deliveries, recorder, timelines, notices };
}

type Notices = ReturnType<typeof createNotices>;

async function failFeedback({ recorder, deliveries }: Notices, accountScope = 'me') {
  const { diagnosticId } = await recorder.start({ accountScope });
  await recorder.updateState(diagnosticId, { requestId: diagnosticId });
  deliveries.set(diagnosticId, 'needs-attention');
  const failure = { kind: 'needs-attention', phase: 'initiate', error: new Error('refused') };
  await recorder.fail(diagnosticId, failure);
  return { diagnosticId, failure };
}

it('announces the end of a delivery once, in all windows and after a restart', async () => {
  openTestDatabase();
  const { notices, deliveries, state, directory } = createNotices();
  const context = notices.getFeedbackRendererContext();
  const claim = (requestId: string, value: FeedbackDeliveryState, withoutDatabase = false) =>
    notices.claimFeedbackNotifications(
      {
        ...context,
        items: [
          { requestId, state: value },
          { requestId, state: value },
        ],
      },
      { withoutDatabase },
    );
  deliveries.set('a', 'needs-attention');
  expect(await claim('a', 'completed')).toEqual([]);
  expect(await claim('a', 'needs-attention', true)).toEqual([
    { requestId: 'a', state: 'needs-attention' },
  ]);
  expect(readStoredSetting(settingKey)).toBeUndefined();
  expect(await claim('a', 'needs-attention')).toEqual([]);
  expect(readStoredSetting(settingKey)).toHaveLength(1);
  deliveries.set('a', 'completed');
  expect(await claim('a', 'completed')).toHaveLength(1);

  const full = Array.from({ length: 500 }, (_, index) => index.toString(16).padStart(64, '0'));
  writeStoredSetting(settingKey, ['NO KEY', ...full]);
  deliveries.set('b', 'completed');
  expect(await claim('b', 'completed')).toHaveLength(1);
  expect(readStoredSetting(settingKey)).toHaveLength(500);
  expect(readStoredSetting(settingKey)).not.toContain(full[0]);

  const restarted = createNotices(directory);
  restarted.deliveries.set('b', 'completed');
  const items = [{ requestId: 'b', state: 'completed' as const }];
  expect(await restarted.notices.claimFeedbackNotifications({ ...context, items })).toEqual([]);
  state.endpoint = 'https://other.test';
  await expect(claim('b', 'completed')).rejects.toThrow('Feedback account changed');
  state.accountScope = 'other';
  expect(() => notices.getFeedbackRendererContext('me')).toThrow('Feedback account changed');
  state.isPending = true;
  expect(() => notices.getFeedbackRendererContext('me')).toThrow('Feedback account is not ready');
});

it('shows a failure until it is dismissed, also after a restart, and again when a wanted retry fails', async () => {
  const test = createNotices();
  const { notices, recorder, deliveries, directory } = test;
  const { diagnosticId, failure } = await failFeedback(test);
  const list = async (from = notices) =>
    (await from.listFeedbackDiagnosticFailures('me')).map(({ sequence }) => sequence);
  expect(await list()).toEqual([1]);
  deliveries.set(diagnosticId, 'sending');
  expect(await list()).toEqual([]);
  deliveries.set(diagnosticId, 'needs-attention');
  expect(
    await notices.claimFeedbackDiagnosticFailure({ diagnosticId, sequence: 2 }),
  ).toBeUndefined();
  const claimed = await notices.claimFeedbackDiagnosticFailure({ diagnosticId, sequence: 1 });
  expect(claimed).toMatchObject({ message: 'refused', sequence: 1 });
  expect(
    await notices.claimFeedbackDiagnosticFailure({ diagnosticId, sequence: 1 }),
  ).toBeUndefined();

  const dismiss = (sequence: number) =>
    notices.dismissFeedbackDiagnosticFailure({ accountKey: 'me', diagnosticId, sequence });
  expect([await dismiss(5), await dismiss(1)]).toEqual([false, true]);
  expect(await list()).toEqual([]);
  const restarted = createNotices(directory);
  restarted.deliveries.set(diagnosticId, 'needs-attention');
  await restarted.recorder.fail(diagnosticId, failure);
  expect(await list(restarted.notices)).toEqual([]);
  await restarted.recorder.fail(diagnosticId, { ...failure, forceNotification: true });
  expect(await list(restarted.notices)).toEqual([2]);
  expect(await recorder.listFailures('other')).toEqual([]);
});

it('includes feedback from before the sign-in, and feedback without a timeline', async () => {
  const test = createNotices();
  const { notices, deliveries, state, timelines } = test;
  const { diagnosticId } = await failFeedback(test, ANONYMOUS_FEEDBACK_SCOPE);
  await failFeedback(test, 'somebody else');
  const failures = await notices.listFeedbackDiagnosticFailures();
  expect(failures.map((item) => item.diagnosticId)).toEqual([diagnosticId]);
  const dismissal = { diagnosticId, sequence: 1 };
  expect(await notices.dismissFeedbackDiagnosticFailure(dismissal)).toBe(true);
  state.supportsAnonymous = false;
  await expect(timelines.readAccessibleFeedbackDiagnostic(diagnosticId, 'me')).rejects.toThrow(
    'mismatch',
  );

  deliveries.set('old', 'expired');
  expect(await notices.dismissFeedbackDiagnosticFailure({ requestId: 'old' })).toBe(true);
  expect(await notices.dismissFeedbackDiagnosticFailure({ requestId: 'gone' })).toBe(false);
});

it('opens a timeline for a dialog, which works without one', async () => {
  const { timelines, recorder, state } = createNotices();
  const id = (await timelines.beginFeedbackDiagnostic())!;
  expect(await timelines.beginFeedbackDiagnostic(id)).toBe(id);
  expect((await recorder.snapshot(id, 'me')).summary.entrySource).toBe('feedback_dialog');
  await recorder.updateState(id, { requestId: 'r' });
  await expect(timelines.beginFeedbackDiagnostic(id)).rejects.toThrow('already submitted');
  await expect(timelines.beginFeedbackDiagnostic('../x')).rejects.toThrow('Invalid diagnostic ID');
  state.accountScope = 'other';
  await expect(timelines.beginFeedbackDiagnostic(id)).rejects.toMatchObject({
    code: 'FEEDBACK_SCOPE_CHANGED',
  });
  const without = new FeedbackTimelines({
    recorder: () => undefined,
    getAccountScope: () => 'me',
    supportsAnonymous: () => true,
  });
  expect(await without.beginFeedbackDiagnostic()).toBeUndefined();
  expect(await without.listAccessibleFeedbackDiagnosticFailures('me')).toEqual([]);
});

it('stores dismissed reminders privately, and refuses a damaged or linked file', () => {
  const directory = path.join(temporaryDirectory(), 'feedback');
  const file = path.join(directory, 'dismissed-reminders.json');
  const identity = {
    owner: 'me',
    diagnosticId: 'd',
    requestId: 'r',
    kind: 'expired',
    phase: 'recovery',
  };
  expect(reminderKeys(identity)).toHaveLength(3);
  const reminders = new DismissedReminders(directory);
  expect(reminders.dismissedReminders().size).toBe(0);
  reminders.dismissFeedbackDiagnosticReminder(identity);
  const { mtimeMs, mode } = statSync(file);
  expect(mode & 0o777).toBe(0o600);
  reminders.dismissFeedbackDiagnosticReminder(identity);
  expect(statSync(file).mtimeMs).toBe(mtimeMs);
  expect(readdirSync(directory)).toHaveLength(1);
  expect(new DismissedReminders(directory).isFeedbackDiagnosticReminderDismissed(identity)).toBe(
    true,
  );

  writeFileSync(file, readFileSync(file, 'utf8').toUpperCase());
  expect(() => new DismissedReminders(directory).dismissedReminders()).toThrow(
    'Invalid feedback reminder file',
  );
  const linked = path.join(temporaryDirectory(), 'linked');
  symlinkSync(directory, linked);
  writeFileSync(file, '[]');
  expect(() => new DismissedReminders(linked).dismissFeedbackDiagnosticReminder(identity)).toThrow(
    'Invalid feedback reminder directory',
  );
});

it('lists the files of a package with their folders', async () => {
  const { notices } = createNotices();
  expect(await notices.listFeedbackReportedFiles({ cwd: '/work' })).toEqual([
    { zipPath: 'a/b', sourcePath: '/work/work/b.log', directory: '/work/work' },
  ]);
  const [file] = await notices.listFeedbackReportedFiles({ sessionId: 's' });
  expect(file?.directory).toBe('/root/undefined');
});
