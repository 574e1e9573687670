import { expect, test } from 'vitest';
import type { ReportItem } from '#shared/device-sync/metadata-api.ts';
import { describeErrorBody, readBatchFailure, readReceipt } from './metadata-reports.ts';

const sentAt = '2026-01-02T03:04:05.006Z';

function task(id: string, projectId: string | null = null): ReportItem {
  return {
    type: 'session',
    action: 'upsert',
    user_id: 'user',
    device_id: 'desk',
    created_at: sentAt,
    updated_at: sentAt,
    pinned: false,
    metadata: { session_namespace: 'standard' },
    session_id: id,
    session_title: id,
    session_project_id: projectId,
    archived_at: null,
    session_type: 'super',
  };
}

test('only a receipt for exactly this version confirms a report', () => {
  const receipt = { type: 'session', id: 'a', result: 'applied', accepted_updated_at: sentAt };
  const later = '2026-01-02T03:04:05.006001Z';
  const cases = [
    [receipt, { kind: 'confirmed' }],
    [{ ...receipt, accepted_updated_at: '2026-01-02T04:04:05.006+01:00' }, { kind: 'confirmed' }],
    [{ ...receipt, accepted_updated_at: later }, { kind: 'unknown' }],
    [{ ...receipt, id: 'b' }, { kind: 'unknown' }],
    [{ ...receipt, type: 'session_project' }, { kind: 'unknown' }],
    [{ ...receipt, accepted_updated_at: 'yesterday' }, { kind: 'unknown' }],
    [undefined, { kind: 'unknown' }],
    [
      { ...receipt, result: 'ignored', accepted_updated_at: later },
      { kind: 'ignored', heldMs: Date.parse(sentAt) + 1 },
    ],
    [
      { ...receipt, result: 'ignored', accepted_updated_at: '2025-01-02T03:04:05Z' },
      { kind: 'unknown' },
    ],
  ] as const;
  for (const [answer, outcome] of cases) expect(readReceipt(task('a'), answer)).toEqual(outcome);
});

test('a refused request stops only the report at fault', () => {
  const items = [task('a'), task('b', 'project'), task('c')];
  const failWith = (status?: number, index?: number): string[] =>
    readBatchFailure(items, { wasSent: true, status, payload: { detail: { index } } }).map(
      (outcome) => ('code' in outcome ? outcome.code.replace('METADATA_', '') : outcome.kind),
    );
  const repeat = (code: string): string[] => [code, code, code];
  expect(failWith(404, 1)).toEqual([
    'BATCH_NOT_APPLIED',
    'PROJECT_REFERENCE_MISSING',
    'BATCH_NOT_APPLIED',
  ]);
  expect(failWith(400, 2)).toEqual(['BATCH_NOT_APPLIED', 'BATCH_NOT_APPLIED', 'REPORT_REJECTED']);
  expect(failWith(400, 3)).toEqual(repeat('REPORT_REJECTED'));
  expect(failWith(401, 0)).toEqual(repeat('AUTHORIZATION_REQUIRED'));
  for (const status of [undefined, 429, 503])
    expect(failWith(status, 0)).toEqual(repeat('SYNC_UNAVAILABLE'));
  const notSent = readBatchFailure(items, { wasSent: false });
  expect(notSent[0]).toEqual({ kind: 'retry', code: 'METADATA_BATCH_NOT_SENT' });
});

test('the log takes only a bounded part of an error', () => {
  const loc = ['items', 0, ...Array.from({ length: 13 }, () => 'x'.repeat(100))];
  const issue = { loc, msg: 'Too\nlong', type: 'length' };
  const body = {
    code: 7,
    message: 'm'.repeat(400),
    detail: Array.from({ length: 20 }, () => issue),
  };
  const described = describeErrorBody(body);
  expect(described.serverMessage).toHaveLength(300);
  expect(described).not.toHaveProperty('serverCode');
  expect(described.validationIssues).toHaveLength(8);
  const path = ['items', '0', ...Array.from({ length: 10 }, () => 'x'.repeat(80))].join('.');
  expect(described.validationIssues?.[0]).toEqual({ path, code: 'length', message: 'Too long' });
  const detail = { index: 1.5, reason: 'r', secret: 's' };
  expect(describeErrorBody({ detail })).toEqual({ serverDetail: { reason: 'r' } });
  expect(describeErrorBody('no JSON')).toEqual({ serverDetail: {} });
});
