import { readdirSync } from 'node:fs';
import path from 'node:path';
import Database from '#platform/system/sqlite.ts';
import { expect, onTestFinished, test } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import { openSecurityDatabase } from './security-database.ts';
import { createApprovalSecurityEvent, finalizeSecurityEvent } from './security-events.ts';
import { saveSecurityEvent } from './security-records.ts';

test.for([
  ['Bash', 'command', 'PWD ', 'low bounded_read'],
  ['Bash', 'command', 'make', 'high insufficient_context'],
  ['Write', 'file_write', '/home/me/a', 'medium bounded_mutation'],
  ['Write', 'file_write', '/etc/hosts', 'high system_mutation'],
  ['Read', 'outside_workspace_read', 'C:\\me\\.ssh\\key', 'high sensitive_operation'],
  ['host_safe_delete', 'file_deletion', '/home/me/a', 'medium recoverable_delete'],
  ['Bash', 'file_deletion', '/home/me/a', 'high irreversible_delete'],
] as const)('the risk of %s (%s) on %s is %s', ([tool, category, summary, expected]) => {
  const { assessment } = createApprovalSecurityEvent({ category, summary }, 'chat', tool);
  expect(`${assessment.riskLevel} ${assessment.reasonCodes.join()}`).toBe(expected);
});

test('an earlier database is moved aside, and a review completes a stored event once', () => {
  const folder = temporaryDirectory();
  const file = path.join(folder, 's-center.db');
  new Database(file).exec('CREATE TABLE security_approval_records (id, risk_level)').close();
  const database = openSecurityDatabase(file);
  onTestFinished(() => void database.close());
  expect(readdirSync(folder).filter((name) => name.includes('legacy'))).toHaveLength(1);

  const event = createApprovalSecurityEvent(
    { category: 'command', summary: 'pwd' },
    'chat',
    'Bash',
    true,
  );
  const unreviewed = structuredClone(event);
  saveSecurityEvent(database, event);
  finalizeSecurityEvent(event, { level: 'critical', reviewId: 'first' }, 'unused');
  finalizeSecurityEvent(event, { level: 'low', reviewId: 'second' }, 'unused');
  saveSecurityEvent(database, event);
  saveSecurityEvent(database, unreviewed);
  expect(database.prepare('SELECT * FROM security_events').all()).toMatchObject([
    { risk_level: 'high', model_risk_level: 'critical', model_review_id: 'first' },
  ]);
  expect(() => saveSecurityEvent(database, { ...event, operationFingerprint: 'other' })).toThrow(
    'operation mismatch',
  );
});
