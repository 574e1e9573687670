import type { PageSession } from '#renderer/platform/identity/page-session.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type {
  CanvasGuestEvent,
  CanvasPlacement,
  CanvasPresentation,
  CanvasSnapshot,
} from '#shared/partners/canvas.ts';

/** Reaches the guests of one identity. Every call but `release` throws "Flicko identity changed" once it has left. */
export class PartnerWorkspaceSession {
  readonly #session: PageSession;
  readonly #release: (guest: { id: string }) => Promise<void>;

  constructor(session: PageSession, release: (guest: { id: string }) => Promise<void>) {
    this.#session = session;
    this.#release = release;
  }

  get isCurrent(): boolean {
    return this.#session.isCurrent();
  }

  prepare = (presentation: CanvasPresentation): Promise<{ id: string; slot: string }> =>
    this.#procedures.prepareGuest.mutate({ presentation });

  configure = (id: string, presentation: CanvasPresentation): Promise<unknown> =>
    this.#procedures.configureGuest.mutate({ id, presentation });

  present = (id: string, placement: CanvasPlacement): Promise<unknown> =>
    this.#procedures.presentGuest.mutate({ id, placement });

  capture = (id: string, epoch: number): Promise<CanvasSnapshot | null> =>
    this.#procedures.captureGuest.mutate({ id, epoch });

  freeze = (id: string, { epoch, id: snapshotId }: CanvasSnapshot): Promise<boolean> =>
    this.#procedures.freezeGuest.mutate({ id, epoch, snapshotId });

  restore = (id: string, epoch: number): Promise<unknown> =>
    this.#procedures.restoreGuest.mutate({ id, epoch });

  subscribe(id: string, listener: (event: CanvasGuestEvent) => void): Dispose {
    const subscription = this.#procedures.onGuestEvent.subscribe(
      { id },
      {
        onData: (event) => {
          if (this.isCurrent) listener(event);
        },
        onError: () => listener({ type: 'released' }),
      },
    );
    return () => subscription.unsubscribe();
  }

  /** Works even after the identity has left. */
  release = (id: string): Promise<void> => this.#release({ id });

  get #procedures() {
    if (!this.isCurrent) throw new Error('Flicko identity changed');
    return this.#session.rpc.flicko;
  }
}
