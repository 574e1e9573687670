import { DisposableStore } from '#shared/async/disposable.ts';
import type { GuestViewAction, GuestViewEvent, GuestViewState } from '#shared/guest-view.ts';
import { ignoreGone } from '../browser/pipe.ts';
import type { GuestKey } from './api.ts';
import type { DisplaySize } from './display.ts';
import type { GuestPage } from './guest-page.ts';

type Event<Events = GuestViewEvent> = Events extends GuestViewEvent ? Omit<Events, 'view'> : never;

/** One place in a page that shows the guest of a slot. */
export class GuestView {
  readonly slot: string;
  readonly #post: (event: Event) => void;
  #size: DisplaySize;
  #guest: GuestPage | undefined;
  #listeners = new DisposableStore();

  constructor(slot: string, size: DisplaySize, post: (event: Event) => void) {
    this.slot = slot;
    this.#size = size;
    this.#post = post;
  }

  /** Shows the guest. The view keeps the size for a later one. */
  show(guest: GuestPage | undefined, size = this.#size): void {
    this.#size = size;
    if (guest !== this.#guest) {
      // The former guest may live on behind this one.
      this.hide();
      this.#attach(guest);
    }
    this.#draw();
  }

  hide(): void {
    const guest = this.#guest;
    this.#detach();
    if (!guest) return;
    guest.questions.mustLeave = true;
    guest.display?.hide().catch(ignoreGone);
  }

  receive(action: GuestViewAction): void {
    const guest = this.#guest;
    const display = guest?.display;
    if (!guest || !display) {
      if (action.type === 'command' && action.command === 'reload') this.#run(guest?.reload());
      return;
    }
    switch (action.type) {
      case 'drawn':
        display.drawn(action.picture);
        break;
      case 'pointer':
        display.pointer(action);
        break;
      case 'wheel':
        display.wheel(action);
        break;
      case 'key':
        if (!guest.takesKey(toGuestKey(action))) display.key(action);
        break;
      case 'compose':
        display.compose(action.text);
        break;
      case 'insert':
        display.insert(action.text);
        break;
      case 'paste':
        this.#run(guest.paste(action));
        break;
      case 'focus':
        this.#run(display.setFocused(action.isFocused));
        break;
      case 'answer':
        guest.questions.answer(action.question, action);
        break;
      case 'command':
        this.#command(guest, action.command);
        break;
      case 'show':
      case 'hide':
      // The connection handles these.
    }
  }

  #command(guest: GuestPage, command: Extract<GuestViewAction, { type: 'command' }>['command']) {
    if (command === 'back' || command === 'forward' || command === 'reload') {
      this.#run(guest[command]());
    } else if (command === 'close') {
      if (guest.isPopup) this.#run(guest.close());
    } else {
      guest.display?.edit(command);
    }
  }

  #attach(guest: GuestPage | undefined): void {
    this.#guest = guest;
    const tellState = (): void =>
      this.#post({ type: 'state', state: guest ? describe(guest) : null });
    if (guest) {
      guest.questions.mustLeave = false;
      this.#listeners.add(guest.onStateChanged(tellState));
      this.#listeners.add(guest.questions.onChanged(tellState));
      this.#listeners.add(guest.onEquipped(() => this.#draw()));
      this.#listeners.add(guest.reports.on((report) => this.#post(report)));
      this.#listeners.add(
        guest.copied.on((content) => this.#post({ type: 'copied', ...(content as object) })),
      );
    }
    tellState();
  }

  #detach(): void {
    void this.#listeners.dispose();
    this.#listeners = new DisposableStore();
    this.#guest = undefined;
  }

  #draw(): void {
    const shown = this.#guest?.display?.show(this.#size, (picture, image) =>
      this.#post({ type: 'picture', picture, image }),
    );
    this.#run(shown);
  }

  /** A guest that cannot do it has crashed or closed, which the view learns by the guest's state. */
  #run(work: Promise<unknown> | undefined): void {
    work?.catch(() => {});
  }
}

function describe(guest: GuestPage): GuestViewState {
  const { address, title, isLoading, isCrashed, canGoBack, canGoForward, isPopup } = guest;
  const { failure } = guest.state;
  const question = guest.questions.current;
  const history = { canGoBack, canGoForward };
  return { address, title, isLoading, isCrashed, ...history, failure, question, isPopup };
}

function toGuestKey(action: Extract<GuestViewAction, { type: 'key' }>): GuestKey {
  const { kind, key, code, isRepeat, modifiers } = action;
  return {
    kind,
    key,
    code,
    isRepeat,
    altKey: (modifiers & 1) !== 0,
    ctrlKey: (modifiers & 2) !== 0,
    metaKey: (modifiers & 4) !== 0,
    shiftKey: (modifiers & 8) !== 0,
  };
}
