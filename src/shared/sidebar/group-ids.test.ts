import { expect, it } from 'vitest';
import {
  fromSidebarAutomationGroupTaskId,
  fromSidebarCronGroupTaskId,
  toSidebarAutomationGroupTaskId,
  toSidebarCronGroupTaskId,
} from './group-ids.ts';

it('round-trips group ids whose parts contain separators', () => {
  const ids = ['t:1', '3:t:1', '-1:', '"],["', 'a'];
  const rows = ids.flatMap((id) => [null, '', ...ids].map((project) => [id, project] as const));
  for (const [id, localProjectId] of rows) {
    const cron = toSidebarCronGroupTaskId(id, localProjectId);
    expect(fromSidebarCronGroupTaskId(cron)).toEqual({ cronTaskId: id, localProjectId });
    const automation = toSidebarAutomationGroupTaskId(id, localProjectId);
    expect(fromSidebarAutomationGroupTaskId(automation)).toEqual({ ruleId: id, localProjectId });
  }
  expect(new Set(rows.map((row) => toSidebarCronGroupTaskId(...row))).size).toBe(rows.length);
});

it.each([
  'task',
  'cron-group:',
  'cron-group:3:t:1',
  'cron-group:03:t:1:-1:',
  'cron-group:9:t:1:-1:',
  'cron-group:3:t:1:-1:p',
  'cron-group:3:t:1:2:p',
  'cron-group:0::-1:',
  'cron-group:+3:t:1:-1:',
  'automation-group:["rule", null]',
  'automation-group:["rule"]',
  'automation-group:["",null]',
  'automation-group:{}',
  'automation-group:[',
])('rejects the malformed group id %s', (id) => {
  expect([fromSidebarCronGroupTaskId(id), fromSidebarAutomationGroupTaskId(id)]).toEqual([
    null,
    null,
  ]);
});
