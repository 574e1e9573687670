import { findScheduleProblem } from '#shared/scheduled-tasks/occurrences.ts';
import { showTime } from '#shared/scheduled-tasks/show-time.ts';
import { toSchedulerTrigger, toWireSpec } from '#shared/cloud-schedules/trigger.ts';
import { createTranslator } from '#shared/locale/translate.ts';
import { SCHEDULE_TOOL, type PlannedWork } from '#shared/spaces/question-card.ts';
import type { CloudScheduler } from '../cloud-scheduler/cloud-scheduler.ts';
import type { StoredSchedule } from '../cloud-scheduler/schedule-store.ts';

/** Asks the user. Throws an error whose message is for the agent if they refuse. */
type Confirm = (action: { title: string; rawInput: PlannedWork }) => Promise<void>;

/** Marks the schedules that the assistant has made, and may remove. */
const mark = { is_from_assistant: true };

/** Lets a personal assistant have something done later. The user finds it among the scheduled tasks. */
export class AssistantSchedules {
  readonly #scheduler: CloudScheduler;
  readonly #identityId: string;
  readonly #confirm: Confirm;

  constructor(scheduler: CloudScheduler, identityId: string, confirm: Confirm) {
    this.#scheduler = scheduler;
    this.#identityId = identityId;
    this.#confirm = confirm;
  }

  list(): object[] {
    return this.#scheduler.store
      .list(this.#identityId)
      .filter((schedule) => this.#scheduler.nextRunOf(schedule) !== null)
      .map((schedule) => this.#describe(schedule));
  }

  /** Throws, with a reason for the agent, unless the work is possible and the user agrees. */
  async create(work: PlannedWork): Promise<object> {
    const { name, instructions: prompt, schedule } = work;
    this.#scheduler.assertResources(prompt);
    assertComes(schedule);
    await this.#confirm({ title: SCHEDULE_TOOL, rawInput: work });
    // The answer may have taken days.
    assertComes(schedule);
    const now = new Date();
    const ownZone = Intl.DateTimeFormat().resolvedOptions().timeZone;
    const trigger = toSchedulerTrigger(schedule, { now, ownZone });
    const payload = { delivery_mode: 'isolated' as const, prompt, ...mark };
    const definition = {
      name,
      description: '',
      trigger: { kind: trigger.kind, spec: toWireSpec(trigger) },
      target: { kind: 'cloud_session' as const, payload },
    };
    return this.#describe(this.#scheduler.create(this.#identityId, definition, false));
  }

  remove(id: string): void {
    const schedule = this.#scheduler.store.get(id);
    if (schedule?.identityId !== this.#identityId) throw new Error('There is no such schedule.');
    if (schedule.target.payload.is_from_assistant !== true)
      throw new Error('The user has made it, and can remove it under "Scheduled tasks".');
    this.#scheduler.delete(schedule);
  }

  #describe(schedule: StoredSchedule): object {
    const lastRun = schedule.executions.at(-1);
    return {
      schedule_id: schedule.id,
      name: schedule.name,
      next_run: showTime(this.#scheduler.nextRunOf(schedule)),
      ...(lastRun && { last_task_id: lastRun.sessionId, last_status: lastRun.status }),
    };
  }
}

function assertComes(schedule: PlannedWork['schedule']): void {
  const problem = findScheduleProblem(schedule, Date.now());
  if (problem) throw new Error(createTranslator('en')(`cron.problem.${problem}`));
}
