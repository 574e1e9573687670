import { expect, it } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { profileDefinition } from '#shared/profile/profile-definition.ts';
import { buildChatTaskFailureEvent, buildRecruitmentTaskResultEvent } from './task-events.ts';
import { AiTurnReporters, TrackingTurnReporter } from './turn-reporter.ts';

const context = { turnId: 't', subChatId: 's', harness: 'other' };

it('names no unknown engine, and the fields that are missing', () => {
  const failure = { errorType: 'setup', failurePath: 'initialization' };
  const event = buildChatTaskFailureEvent({ context, failure, missingFields: ['key', 'region'] });
  expect(event).toMatchObject({
    event_type: 'chat_task_failed',
    session_id: '',
    'x-mm-client-request-id': 't',
    error_stage: 'initialization',
    error_missing_fields: 'key,region',
  });
  expect(event).not.toHaveProperty('harness');
});

it('counts a result for the recruitment workbench only if the task was sent from there', () => {
  AppProfile.bootstrap(profileDefinition);
  const event = { event_type: 'chat_task_complete', turn_id: 't' };
  expect(buildRecruitmentTaskResultEvent(event)).toBeUndefined();
  const elsewhere = { submissionId: 'x', context: { workbenchId: 'other' } } as object;
  expect(buildRecruitmentTaskResultEvent(event, elsewhere)).toBeUndefined();
  const submission = {
    submissionId: 'x',
    context: { workbenchId: AppProfile.policy.recruitmentWorkbenchId() },
  };
  expect(buildRecruitmentTaskResultEvent(event, submission as object)).toMatchObject({
    event_type: 'recruitment_workbench_task_complete',
    turn_id: 't',
    submission_id: 'x',
  });
});

it('replaces only the default reporter, unless it is reset', () => {
  const named = (id: string) =>
    Object.defineProperty(new TrackingTurnReporter(), 'id', { value: id });
  const [standard, special] = [named('tracking'), named('special')];
  let chosen = standard;
  const choice = { resolve: () => chosen, defaultId: 'tracking' };
  const reporters = new AiTurnReporters({ choice, log: silentLogger });
  const options = { track: () => {} };
  reporters.initAiTurnReporter(options);
  chosen = special;
  reporters.initAiTurnReporter(options);
  expect(reporters.active).toBe(special);
  expect([standard.isInitialized, special.isInitialized]).toEqual([false, true]);
  chosen = standard;
  reporters.initAiTurnReporter(options);
  expect(reporters.active).toBe(special);
  reporters.initAiTurnReporter(options, true);
  expect(reporters.active).toBe(standard);
});
