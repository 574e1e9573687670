import type { Sender } from '#platform/shell/api.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { CodedError } from '#shared/errors.ts';

type RecordingPage = Pick<Sender, 'page' | 'isCurrent'> & {
  window: Pick<Sender['window'], 'isClosed' | 'isFocused' | 'onClosed' | 'onFocusChanged'>;
};

interface Lease {
  tokens: Set<string>;
  end: Dispose;
}

/** Knows which pages are recording a new shortcut. Meanwhile, the application's own shortcuts do nothing. */
export class ShortcutRecording {
  readonly #leases = new Map<Sender['page'], Lease>();
  readonly #changed = new Emitter<boolean>();

  /** Fires when the first page starts recording, and when the last one has ended. */
  readonly onChanged = this.#changed.on;

  get isRecording(): boolean {
    return this.#leases.size > 0;
  }

  isPageRecording(page: Sender['page']): boolean {
    return this.#leases.has(page);
  }

  /** Recording also ends when the page unloads or its window loses the focus. */
  setShortcutRecording(sender: RecordingPage, token: string, isOn: boolean): void {
    const lease = this.#leases.get(sender.page);
    if (!isOn) {
      lease?.tokens.delete(token);
      if (lease?.tokens.size === 0) lease.end();
      return;
    }
    assertCanRecord(sender);
    if (lease) lease.tokens.add(token);
    else this.#startLease(sender, token);
  }

  #startLease({ page, window }: RecordingPage, token: string): void {
    const end = (): void => {
      if (!this.#leases.delete(page)) return;
      disposeAll(disposals);
      if (!this.isRecording) this.#changed.emit(false);
    };
    const disposals = [
      page.onUnloaded(end),
      page.onCrashed(end),
      window.onClosed(end),
      window.onFocusChanged((isFocused) => {
        if (!isFocused) end();
      }),
    ];
    this.#leases.set(page, { tokens: new Set([token]), end });
    if (this.#leases.size === 1) this.#changed.emit(true);
  }
}

function assertCanRecord({ isCurrent, window }: RecordingPage): void {
  const refuse = (message: string): never => {
    throw new CodedError('SHORTCUT_RECORDING_REFUSED', { message });
  };
  if (!isCurrent) refuse('Shortcut recording sender is destroyed');
  if (window.isClosed) refuse('Shortcut recording requires a live owner window');
  if (!window.isFocused) refuse('Shortcut recording window is not focused');
}

export const shortcutRecording = new ShortcutRecording();
