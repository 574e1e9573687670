import type { PushEvent } from '#shared/device-sync/push-pack.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { parseJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { type SpacePush, spacePushSchema } from '#shared/spaces/conversation.ts';
import { SpaceEventDedup } from './space-event-dedup.ts';

export type AlignmentReason = 'connected' | 'resume' | 'account-switched';

/** Tells the application what other members and the assistants have changed. */
export class SpacePushService {
  readonly #log: Pick<CategoryLogger, 'info' | 'warn'>;
  readonly #known = new SpaceEventDedup();
  readonly pushed = new Emitter<SpacePush>();
  /** Emits when pushes may have been missed, so that everything has to be read again. */
  readonly aligned = new Emitter<AlignmentReason>();

  constructor(log: Pick<CategoryLogger, 'info' | 'warn'>) {
    this.#log = log;
  }

  receive({ eventKey, data }: PushEvent): void {
    const { data: push } = spacePushSchema.safeParse(parseJson(Buffer.from(data).toString()));
    if (!push) this.#log.warn('Ignored an unknown push of a space');
    else if (this.#known.check(eventKey)) this.pushed.emit(push);
  }

  requestAlignment(reason: AlignmentReason): void {
    this.#log.info('Reading the spaces again', { reason });
    this.aligned.emit(reason);
  }
}
