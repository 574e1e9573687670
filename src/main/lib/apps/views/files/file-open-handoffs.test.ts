import { expect, test } from 'vitest';
import {
  type CloseInput,
  FileOpenHandoffService,
  type FileViewSource,
  validateNkappViewClosePreparation,
} from './file-open-handoffs.ts';
import {
  assertNkappFileSize,
  prepareTrackingFailure,
  viewerDiagnosticFields,
} from './file-view-policy.ts';

const source: FileViewSource = {
  mountId: 'mount',
  contentInstanceId: 'tab',
  windowId: 1,
  assertOwnerCurrent() {},
  assertAuthorizationCurrent() {},
  isOwnerRemoved: () => false,
};
const owner = { mountId: 'mount', contentInstanceId: 'tab' };
const report = {
  operationId: 'one',
  reason: 'external-open',
  phase: 'commit',
  outcome: 'committed',
};

test('a close whose answer was lost is asked for once, by all who want to know', async () => {
  const handoffs = new FileOpenHandoffService();
  let observations = 0;
  const input: CloseInput = {
    request: { operationId: 'one' },
    source,
    async observe() {
      observations += 1;
      return observations === 1 ? { ...report, outcome: 'blocked' } : report;
    },
  };
  const query = (windowId = 1, operationId = 'one') =>
    handoffs.queryClose(windowId, { ...owner, operationId });
  expect(await query()).toEqual({ operation: null, code: 'CLOSE_OPERATION_NOT_FOUND' });
  const lost = await handoffs.close(input, () => Promise.reject(new Error('Connection lost')));
  expect(lost).toEqual({ operation: null, code: 'CLOSE_OPERATION_STATE_UNKNOWN' });
  const [first, second] = await Promise.all([query(), query()]);
  expect(first).toEqual({ operation: { ...report, outcome: 'blocked' } });
  expect(second).toEqual(first);
  expect(await query()).toEqual({ operation: report });
  expect(await query()).toEqual({ operation: report });
  expect(observations).toBe(2);
  await expect(query(2)).rejects.toMatchObject({ code: 'CAPABILITY_REVOKED' });
});

test('an unused hand-off expires, a launch does not', async () => {
  let now = 0;
  const handoffs = new FileOpenHandoffService(() => now);
  const removed = { isRemoved: false };
  const leaving = { ...source, isOwnerRemoved: () => removed.isRemoved };
  const late = handoffs.create(source, '/late');
  const unowned = handoffs.create(leaving, '/unowned');
  const launched = handoffs.create(leaving, '/launched');
  expect(() => handoffs.assertFileCanOpen('/launched')).toThrow('another application');
  let finish = (): void => {};
  const launch = handoffs.launch(
    launched,
    async () => {},
    () => new Promise((resolve) => (finish = () => resolve({ success: true }))),
  );
  removed.isRemoved = true;
  expect(handoffs.snapshot(unowned)).toMatchObject({ code: 'HANDOFF_OWNER_REMOVED' });
  now = 3_600_000;
  expect(handoffs.snapshot(late)).toMatchObject({ state: 'expired', code: 'HANDOFF_EXPIRED' });
  await Promise.resolve();
  expect(handoffs.snapshot(launched)).toMatchObject({ state: 'launching' });
  finish();
  expect(await launch).toMatchObject({ state: 'opened' });
  handoffs.assertFileCanOpen('/launched');
});

const prepared = { reason: 'close', phase: 'prepared', outcome: 'prepared' };
const warning = { code: 'STILL_SAVING', message: 'Saving goes on' };

test.each([
  [{ ...prepared, outcome: 'blocked', background: true }, 'background preparation'],
  [{ ...prepared, background: false }, 'background preparation'],
  [{ ...prepared, warning: { ...warning, more: 1 } }, 'preparation warning'],
  [{ ...prepared, warning: { ...warning, code: 'still' } }, 'preparation warning'],
  [{ ...prepared, warning: { ...warning, message: 'x'.repeat(321) } }, 'preparation warning'],
  [{ ...prepared, warning: { ...warning, message: 'a\nb' } }, 'preparation warning'],
])('the report %j is refused with "%s"', (preparation, message) => {
  expect(() => validateNkappViewClosePreparation(preparation)).toThrow(message);
});

test.each([
  { ...prepared, background: true, warning },
  { ...prepared, warning },
  { ...prepared, outcome: 'blocked' },
])('the report %j is accepted', (preparation) => {
  expect(() => validateNkappViewClosePreparation(preparation)).not.toThrow();
});

const gz = { type: 'file', extensions: ['.gz'], maxFileBytes: 10 };
const tarGz = { type: 'file', extensions: ['.tar.gz'], maxFileBytes: 100 };

test.each([
  [[gz], 50, 'FILE_TOO_LARGE'],
  [[gz], -1, 'INVALID_REQUEST'],
  [[gz], 1.5, 'INVALID_REQUEST'],
  [[], 1, 'INVALID_REQUEST'],
])('with %j, a file of %d bytes is refused with %s', (entrypoints, size, code) => {
  const open = (types: readonly unknown[]) =>
    assertNkappFileSize({ viewId: 'view', entrypoints: types }, 'Report.TAR.GZ', size);
  expect(() => open(entrypoints)).toThrow(expect.objectContaining({ code }));
});

test('the limit of the longest extension counts', () => {
  const view = { viewId: 'view', entrypoints: [gz, tarGz] };
  expect(() => assertNkappFileSize(view, 'Report.TAR.GZ', 50)).not.toThrow();
});

test('logs and statistics tell nothing about the file but its format', () => {
  const fields = viewerDiagnosticFields(
    { appId: 'app', viewId: 'a view', title: 'Secret' },
    1,
    '/home/ann/Secret.DOCX',
    { operationId: 'one', name: 'Secret' },
  );
  expect(fields).toEqual({ appId: 'app', operationId: 'one', windowId: 1, format: 'docx' });
  expect(prepareTrackingFailure({ result: { cancelled: true } })).toBe('cancelled');
  expect(prepareTrackingFailure({ error: { code: 'ETIMEDOUT' } })).toBe('timeout');
  expect(prepareTrackingFailure({ error: new Error('no') })).toBe('failed');
});
