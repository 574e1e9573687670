import type { RunningTurn } from '#main/lib/chat-sessions/turns/running-turn.ts';
import { AsyncInputQueue } from '#shared/async/async-input-queue.ts';
import { Emitter } from '#shared/async/emitter.ts';
import type {
  Acknowledgement,
  AnswerDisposition,
  CancelDisposition,
  OwnerCommand,
  PreviewRunEvent,
  ReliableRunEvent,
  RunEventType,
} from '../../owner/agent-run.ts';
import type { AgentInputItem } from '../../response-model.ts';
import type { RunOwner } from '../run-owner.ts';

/** A run as the test drives it. */
class TestRun {
  readonly outbox: ReliableRunEvent[] = [];
  readonly previews = new AsyncInputQueue<PreviewRunEvent>();
  readonly changed = new Emitter();
  readonly input: AgentInputItem[] = [];
  command?: OwnerCommand;
  isOver = false;
  #revision = 0;
  readonly #id: string;

  constructor(id: string) {
    this.#id = id;
  }

  /** Reports an event, and returns its id. */
  report<Type extends RunEventType>(
    type: Type,
    payload: ReliableRunEvent<Type>['payload'],
  ): string {
    this.#revision += 1;
    const event = {
      delivery: 'reliable',
      ownerRunId: this.#id,
      sourceEventId: `${this.#id}:${this.#revision}`,
      ownerRevision: this.#revision,
      occurredAt: new Date().toISOString(),
      type,
      payload,
    };
    this.outbox.push(event as unknown as ReliableRunEvent);
    this.changed.emit();
    return event.sourceEventId;
  }

  answer(text: string): void {
    this.isOver = true;
    this.report('run.output_text.done', { text });
    this.report('run.completed', { completedAt: new Date().toISOString() });
  }

  preview(delta: string): void {
    const type = 'output_text.delta';
    this.previews.push({ delivery: 'preview', ownerRunId: this.#id, type, payload: { delta } });
  }
}

/** An owner whose runs do what the test says. */
export class TestOwner implements RunOwner {
  readonly runs = new Map<string, TestRun>();
  readonly started: OwnerCommand[] = [];
  readonly steers: string[] = [];
  readonly #startFailure: () => Error | undefined;
  steerDisposition = 'accepted';

  constructor(startFailure: () => Error | undefined = () => undefined) {
    this.#startFailure = startFailure;
  }

  /** The run of the latest response that has started. */
  get latest(): TestRun {
    return this.runs.get(this.started.at(-1)!.ownerRunId)!;
  }

  start(command: OwnerCommand): Promise<void> {
    const failure = this.#startFailure();
    if (failure) return Promise.reject(failure);
    const run = this.#open(command.ownerRunId);
    if (!run.command) {
      run.command = command;
      this.started.push(command);
      run.report('run.started', { startedAt: new Date().toISOString() });
    }
    return Promise.resolve();
  }

  follow(
    { hostTurnId }: RunningTurn,
    { messageId, input }: { messageId: string; input: readonly AgentInputItem[] },
  ): void {
    const run = this.#open(hostTurnId);
    run.input.push(...input);
    run.report('run.input_submitted', { messageId, input: [...run.input] });
  }

  async *reliableEvents({
    ownerRunId,
    signal,
  }: {
    ownerRunId: string;
    signal: AbortSignal;
  }): AsyncGenerator<ReliableRunEvent> {
    const run = this.#open(ownerRunId);
    let last = 0;
    signal.addEventListener('abort', () => run.changed.emit(), { once: true });
    while (!signal.aborted) {
      const next = run.outbox.find(({ ownerRevision }) => ownerRevision > last);
      if (next) {
        last = next.ownerRevision;
        yield next;
        continue;
      }
      await new Promise<void>((resolve) => {
        const off = run.changed.on(() => {
          off();
          resolve();
        });
      });
    }
  }

  acknowledge(sourceEventId: string): void {
    for (const { outbox } of this.runs.values()) {
      const index = outbox.findIndex((event) => event.sourceEventId === sourceEventId);
      if (index !== -1) outbox.splice(index, 1);
    }
  }

  async *previewEvents({
    ownerRunId,
    signal,
  }: {
    ownerRunId: string;
    signal: AbortSignal;
  }): AsyncGenerator<PreviewRunEvent> {
    const { previews } = this.#open(ownerRunId);
    signal.addEventListener('abort', () => previews.close(), { once: true });
    yield* previews;
  }

  requestCancel({
    ownerRunId,
  }: {
    ownerRunId: string;
  }): Promise<Acknowledgement<CancelDisposition>> {
    const run = this.runs.get(ownerRunId);
    if (!run) return Promise.resolve({ disposition: 'not_found' });
    const barrierSourceEventId = run.report('run.cancel_requested', {});
    run.report('run.cancelled', { completedAt: new Date().toISOString() });
    return Promise.resolve({ disposition: 'accepted', barrierSourceEventId });
  }

  respondToInteraction({
    ownerRunId,
    interactionId,
  }: {
    ownerRunId: string;
    interactionId: string;
  }): Promise<Acknowledgement<AnswerDisposition>> {
    const run = this.runs.get(ownerRunId)!;
    const barrierSourceEventId = run.report('run.interaction.resolved', { interactionId });
    return Promise.resolve({ disposition: 'accepted', barrierSourceEventId });
  }

  requestSteer({ text }: { text: string }): Promise<{ disposition: string }> {
    this.steers.push(text);
    return Promise.resolve({ disposition: this.steerDisposition });
  }

  recordActivationFailure(ownerRunId: string, message: string): void {
    const error = { code: 'INTERNAL_ERROR', message } as const;
    const completedAt = new Date().toISOString();
    this.#open(ownerRunId).report('run.failed', { completedAt, error });
  }

  inspectRun(ownerRunId: string): object | undefined {
    return this.runs.get(ownerRunId)?.command && {};
  }

  #open(ownerRunId: string): TestRun {
    const run = this.runs.get(ownerRunId) ?? new TestRun(ownerRunId);
    this.runs.set(ownerRunId, run);
    return run;
  }
}
