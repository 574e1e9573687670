import type { CronPayload } from '#main/lib/scheduled-tasks/payload.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import type { Schedule } from '#shared/scheduled-tasks/schedule.ts';

export interface PlannedAppTask {
  readonly name: string;
  readonly schedule: Schedule;
  /** What its agent is told. */
  readonly input: string;
}

/** Asks the user whether an application may do this at this time. */
export type ConfirmSchedules = (
  application: NonNullable<CronPayload['application']>,
  task: PlannedAppTask,
) => Promise<boolean>;

/** Asks the user before an application works on a schedule, one question at a time for each installation. */
export class ScheduleConsent {
  readonly #confirm: ConfirmSchedules;
  /** What the user was last asked, by installation. An agreement is used up by the task that it was given for. */
  readonly #questions = new Map<string, { work: string; answer: Promise<boolean> }>();

  constructor(confirm: ConfirmSchedules) {
    this.#confirm = confirm;
  }

  /** Throws `PERMISSION_DENIED` if the user refuses. An answer that comes too late for one request counts for the same one. */
  async require(
    application: NonNullable<CronPayload['application']>,
    task: PlannedAppTask,
  ): Promise<void> {
    const { installationId } = application;
    const work = JSON.stringify([task.schedule, task.input]);
    let question = this.#questions.get(installationId);
    // One question at a time, and none after a refusal.
    while (question && question.work !== work && (await question.answer)) {
      if (this.#questions.get(installationId) === question) this.#questions.delete(installationId);
      question = this.#questions.get(installationId);
    }
    if (!question) {
      question = { work, answer: this.#confirm(application, task) };
      this.#questions.set(installationId, question);
      question.answer.catch(() => this.#questions.delete(installationId));
    }
    if (await question.answer) return;
    const message = 'The user does not want the application to work on a schedule';
    throw new AgentCapabilityError('PERMISSION_DENIED', message);
  }

  /** Ends an agreement, because its task has been stored. */
  useUp(installationId: string): void {
    this.#questions.delete(installationId);
  }
}
