import type { Dispose } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import type { PageIdentityScope } from '../identity/page-identity-scope.ts';
import type { PageSession } from '../identity/page-session.ts';
import { createPageLogger } from '../logging/page-logger.ts';
import { StandardAppReleaseRegistry } from './release-registry.ts';

/** A document in a frame that can outlive the component that shows it. */
export interface FramedView {
  readonly frame: HTMLIFrameElement;
  /** Loads the document. The frame is in the page by then. */
  load: () => void;
  /** Called with false when the view loses its place. */
  setVisible: (isVisible: boolean) => void;
  /** Returns whether the view can be unloaded without a loss. */
  canSuspend: () => Promise<boolean>;
  /** Ends the view and removes its frame. `isClosed` tells that the user has closed it. */
  release: (isClosed: boolean) => Promise<void>;
}

/** Views that nobody looks at stay loaded up to this number, and longer if they have unsaved work. */
const maxParkedViews = 4;

interface Entry<View> {
  readonly view: View;
  readonly release: () => Promise<void>;
  isShown: boolean;
  isClosed: boolean;
}

const log = createPageLogger('AppView');
const report = (error: unknown): void =>
  log.warn('Failed to release a view', { error: errorMessage(error) });

/** Keeps views by their places, so that they stay as they are while the user looks at another task. */
export class ViewFrames<View extends FramedView> {
  /** The view that was shown last is the last one. */
  readonly #entries = new Map<string, Entry<View>>();
  #releases = new StandardAppReleaseRegistry();
  #session: PageSession | undefined;
  #stopFollowing: Dispose | undefined;
  #parking: HTMLElement | undefined;

  get(key: string): View | undefined {
    return this.#entries.get(key)?.view;
  }

  /** Shows a view in an element of the page. It is created and loaded if it is not there yet. */
  show(key: string, slot: HTMLElement, create: () => View): View {
    const known = this.#entries.get(key);
    const entry = known ?? this.#add(create());
    entry.isShown = true;
    this.#entries.delete(key);
    this.#entries.set(key, entry);
    const { frame } = entry.view;
    frame.style.width = frame.style.height = '';
    move(frame, slot);
    if (!known) entry.view.load();
    return entry.view;
  }

  #add(view: View): Entry<View> {
    const entry: Entry<View> = {
      view,
      isShown: true,
      isClosed: false,
      release: this.#releases.register(() => view.release(entry.isClosed)),
    };
    return entry;
  }

  /** Takes a view out of its place before that disappears. */
  park(key: string): void {
    const entry = this.#entries.get(key);
    if (!entry) return;
    entry.isShown = false;
    entry.view.setVisible(false);
    const { frame } = entry.view;
    // It keeps its size, since a view that is laid out anew may lose the place to which it was scrolled.
    frame.style.width = `${frame.clientWidth}px`;
    frame.style.height = `${frame.clientHeight}px`;
    // A moved frame keeps the focus, and would go on hearing the keyboard.
    frame.blur();
    move(frame, this.#getParking());
    void this.#unloadSome();
  }

  async #unloadSome(): Promise<void> {
    const parked = [...this.#entries].filter(([, { isShown }]) => !isShown);
    for (const [key, entry] of parked.slice(0, Math.max(0, parked.length - maxParkedViews))) {
      const canSuspend = await entry.view.canSuspend();
      if (canSuspend && !entry.isShown && this.#entries.get(key) === entry) this.#end(key, entry);
    }
  }

  /** Ends the view of a place that is no longer there. */
  close(key: string): void {
    const entry = this.#entries.get(key);
    if (!entry) return;
    entry.isClosed = true;
    move(entry.view.frame, this.#getParking());
    this.#end(key, entry);
  }

  #end(key: string, entry: Entry<View>): void {
    this.#entries.delete(key);
    entry.release().catch(report);
  }

  /** Ends all views as soon as the session does. */
  follow(identity: Pick<PageIdentityScope, 'onChanged'>, session: PageSession): void {
    if (this.#session === session) return;
    this.#session = session;
    this.#stopFollowing?.();
    this.#stopFollowing = identity.onChanged(() => {
      if (!session.isCurrent()) this.dispose().catch(report);
    });
  }

  async dispose(): Promise<void> {
    this.#stopFollowing?.();
    this.#stopFollowing = this.#session = undefined;
    this.#entries.clear();
    const [releases, parking] = [this.#releases, this.#parking];
    // The next session may open views while these still end.
    this.#releases = new StandardAppReleaseRegistry();
    this.#parking = undefined;
    try {
      await releases.release();
    } finally {
      parking?.remove();
    }
  }

  #getParking(): HTMLElement {
    if (this.#parking?.isConnected) return this.#parking;
    const parking = document.createElement('div');
    parking.inert = true;
    parking.ariaHidden = 'true';
    parking.style.cssText =
      'position: fixed; inset: 0; visibility: hidden; overflow: hidden; z-index: -1';
    document.body.append(parking);
    this.#parking = parking;
    return parking;
  }
}

/** Returns whether this browser can move a frame without loading its document again. */
export const canKeepDocuments = (): boolean => 'moveBefore' in document.body;

/** Moves a frame without loading its document again, where the browser can. */
function move(frame: HTMLIFrameElement, target: HTMLElement): void {
  if (frame.parentNode === target) return;
  const canKeep = frame.isConnected && target.isConnected && canKeepDocuments();
  if (canKeep) (target as ParentWithMove).moveBefore(frame, null);
  else target.append(frame);
}

/** `lib.dom.d.ts` does not have the method yet. */
type ParentWithMove = HTMLElement & { moveBefore: (node: Node, child: Node | null) => void };
