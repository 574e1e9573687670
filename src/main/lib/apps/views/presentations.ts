import type { AppScope } from '#shared/apps/installed-apps.ts';
import type { AppViewContainer, AppViewPresentation, ViewOrigin } from '#shared/apps/views.ts';
import { untilAborted } from '#shared/async/abort.ts';
import {
  capabilityError,
  isSameContainer,
  isSameScope,
  type Presenter,
  type ViewMountRecord,
} from './view-mount-records.ts';

interface PresentationRelease {
  readonly scope: AppScope;
  readonly container: AppViewContainer;
  readonly done: Promise<void>;
  readonly finish: () => void;
}

/** Finds the mounts of documents. */
interface MountSource {
  requireCurrent: (scope: AppScope, origin: ViewOrigin) => { readonly assertCurrent: () => void };
  get: (scope: AppScope, mountId: string) => ViewMountRecord;
}

/** Tells documents how they are presented, and lets a presentation wait for the end of the one before it. */
export class ViewPresentations {
  readonly #mounts: MountSource;
  readonly #releases = new Set<PresentationRelease>();

  constructor(mounts: MountSource) {
    this.#mounts = mounts;
  }

  /**
   * Tells a document how it is presented. The returned function ends that. It takes the promise that the end settles
   * with, which a later presentation in the same place waits for.
   */
  observe(
    scope: AppScope,
    origin: ViewOrigin,
    present: Presenter,
  ): (settled?: Promise<unknown>) => void {
    this.#mounts.requireCurrent(scope, origin);
    const record = this.#mounts.get(scope, origin.mountId);
    const clear = (): void => {
      record.presentation = undefined;
      record.presentationSourceRevision = undefined;
    };
    record.present = present;
    clear();
    let release: PresentationRelease | undefined;
    let isSettling = false;
    return (settled) => {
      if (!release) {
        if (record.present === present) {
          record.present = undefined;
          clear();
        }
        release = createRelease(record);
        this.#releases.add(release);
      }
      if (!settled) return;
      const ended = release;
      const finish = (): void => {
        this.#releases.delete(ended);
        ended.finish();
      };
      // Only the first promise counts. The others must not surface as unhandled failures.
      const end = isSettling ? () => undefined : finish;
      settled.then(end, end);
      isSettling = true;
    };
  }

  /** Returns the ends of presentations that a new one in this place has to wait for. */
  listPending(scope: AppScope, container: AppViewContainer): readonly Promise<void>[] {
    return [...this.#releases]
      .filter(
        (release) =>
          isSameScope(release.scope, scope) && isSameContainer(release.container, container),
      )
      .map(({ done }) => done);
  }

  /** Reads how a document is presented and tells it if that has changed. */
  async update(
    scope: AppScope,
    origin: ViewOrigin,
    read: (record: ViewMountRecord) => Promise<AppViewPresentation>,
  ): Promise<AppViewPresentation> {
    const { assertCurrent } = this.#mounts.requireCurrent(scope, origin);
    const record = this.#mounts.get(scope, origin.mountId);
    const presentation = await read(record);
    assertCurrent();
    // A later request may have been answered first.
    if (record.presentation && presentation.revision <= record.presentationSourceRevision!) {
      return record.presentation;
    }
    record.presentation = Object.freeze({ ...presentation });
    record.presentationSourceRevision = presentation.revision;
    record.present?.(record.presentation);
    return record.presentation;
  }
}

function createRelease({ scope, container }: ViewMountRecord): PresentationRelease {
  let finish = (): void => {};
  const done = new Promise<void>((resolve) => (finish = resolve));
  return { scope, container, done, finish: () => finish() };
}

export interface ViewRequest {
  readonly signal?: AbortSignal;
  readonly deadlineAt?: number;
}

/** Waits until an earlier presentation has ended. */
export async function waitForPresentationRelease(
  release: Promise<unknown>,
  { signal, deadlineAt }: ViewRequest,
): Promise<void> {
  const cancelled = capabilityError('INVOCATION_CANCELLED', 'View lifecycle wait was cancelled');
  if (signal?.aborted) throw cancelled;
  const stop = new AbortController();
  const onAbort = (): void => stop.abort(cancelled);
  signal?.addEventListener('abort', onAbort, { once: true });
  const timer =
    deadlineAt === undefined
      ? undefined
      : setTimeout(
          () => stop.abort(capabilityError('DEADLINE_EXCEEDED', 'View lifecycle wait expired')),
          Math.max(1, deadlineAt - Date.now()),
        );
  try {
    await untilAborted(release, stop.signal);
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener('abort', onAbort);
  }
}
