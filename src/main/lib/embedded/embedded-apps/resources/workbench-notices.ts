import { randomUUID } from 'node:crypto';
import { askForApp } from '#main/lib/apps/views/operations/app-dialogs.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import { CodedError } from '#shared/errors.ts';
import type { ConsentQuestion, WorkbenchNotice } from '#shared/embedded-apps/workbench-notices.ts';
import type { MountLease } from '../types.ts';

interface Asker {
  route: string;
  lease: Pick<MountLease, 'onRevoke'>;
}

type OpenQuestion = ConsentQuestion & { route: string; answer: (isAgreed: boolean) => void };

/** A page that asks more at once is not waiting for its user. */
const maxQuestions = 10;

/** Connects embedded web applications with the window that shows them. */
export class WorkbenchNotices {
  readonly #questions = new Map<string, OpenQuestion>();
  readonly #noticed = new Emitter<{ route: string; notice: WorkbenchNotice }>();

  send(route: string, notice: WorkbenchNotice): void {
    this.#noticed.emit({ route, notice });
  }

  /**
   * Asks the user in the window, as soon as it shows the application. Returns false if the user declines or the
   * application's lease ends. Throws if many questions are open, or if the user has just declined several.
   */
  ask(app: Asker, question: Omit<ConsentQuestion, 'id'>): Promise<boolean> {
    return askForApp(app.route, () => this.#ask(app, question));
  }

  async #ask({ route, lease }: Asker, question: Omit<ConsentQuestion, 'id'>): Promise<boolean> {
    if (this.#list(route).length >= maxQuestions) throw new CodedError('TOO_MANY_QUESTIONS');
    const id = randomUUID();
    const answer = new Promise<boolean>((resolve) => {
      this.#questions.set(id, { ...question, id, route, answer: resolve });
    });
    const stop = lease.onRevoke(() => this.answer(id, false));
    this.#announce(route);
    try {
      return await answer;
    } finally {
      void stop();
      this.#questions.delete(id);
      this.#announce(route);
    }
  }

  answer(id: string, isAgreed: boolean): void {
    this.#questions.get(id)?.answer(isAgreed);
  }

  /** Answers the open questions of an application with "no". Nobody waits for them once its pages have closed. */
  withdrawQuestions(route: string): void {
    for (const question of this.#questions.values()) {
      if (question.route === route) question.answer(false);
    }
  }

  /** Yields the open questions first, and then each notice of the application. */
  async *follow(route: string, signal?: AbortSignal): AsyncGenerator<WorkbenchNotice> {
    const notices = eventStream(this.#noticed.on, signal);
    yield { type: 'questions', questions: this.#list(route) };
    for await (const { route: sender, notice } of notices) if (sender === route) yield notice;
  }

  #announce(route: string): void {
    this.send(route, { type: 'questions', questions: this.#list(route) });
  }

  #list(route: string): ConsentQuestion[] {
    return Array.from(this.#questions.values())
      .filter((question) => question.route === route)
      .map(({ id, kind, subject, sites }) => ({ id, kind, subject, ...(sites && { sites }) }));
  }
}

let notices: WorkbenchNotices | undefined;

export function getWorkbenchNotices(): WorkbenchNotices {
  notices ??= new WorkbenchNotices();
  return notices;
}
