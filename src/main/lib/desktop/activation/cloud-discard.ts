import type { Dialogs, ShellWindow } from '#platform/shell/api.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { t } from '../language.ts';

/** Says whether a window has cloud drafts that are not saved, and keeps them from changing until released. */
export interface CloudDiscardPreflight {
  status: 'clean' | 'dirty' | 'unknown';
  sideLayoutsSaved: boolean;
  release(): void;
}

export interface PreflightOptions {
  /** Also saves the layouts beside the conversations. */
  flushSideLayouts?: boolean;
}

interface Deps {
  /** Returns undefined for a window without cloud drafts. */
  preflight: (
    window: ShellWindow,
    options: PreflightOptions,
  ) => Promise<CloudDiscardPreflight | undefined>;
  dialogs: Pick<Dialogs, 'message'>;
}

/** Reloads windows without losing the cloud drafts in them. */
export class CloudAwareReload {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /**
   * Asks before unsaved drafts are discarded. Returns the preflight, which the caller releases, or undefined if the
   * user cancelled.
   */
  async confirmCloudWindowDiscard(
    window: ShellWindow,
    options: PreflightOptions = {},
  ): Promise<CloudDiscardPreflight | undefined> {
    const { dialogs } = this.#deps;
    const preflight = await this.#deps.preflight(window, options);
    if (!preflight) return { status: 'clean', sideLayoutsSaved: true, release() {} };
    let isKept = false;
    try {
      const cancel = t('quit.confirm.button.cancel');
      if (options.flushSideLayouts && !preflight.sideLayoutsSaved) {
        const text = t('quit.cloud.sidebarSaveFailed');
        await dialogs.message(window, { kind: 'warning', text, buttons: [cancel] });
        return undefined;
      }
      isKept = preflight.status === 'clean';
      if (!isKept) {
        const text = t(preflight.status === 'dirty' ? 'quit.cloud.dirty' : 'quit.cloud.unknown');
        const buttons = [t('quit.cloud.discard'), cancel];
        isKept = (await dialogs.message(window, { kind: 'question', text, buttons })) === 0;
      }
      return isKept ? preflight : undefined;
    } finally {
      if (!isKept) preflight.release();
    }
  }

  /** Reloads the window once the user and `beforeReload` agree. */
  async reloadCloudAwareWindow(
    window: ShellWindow,
    beforeReload: () => boolean | Promise<boolean> = () => true,
  ): Promise<void> {
    const preflight = await this.confirmCloudWindowDiscard(window, { flushSideLayouts: true });
    if (!preflight) return;
    try {
      if (!window.isClosed && (await beforeReload()) && !window.isClosed)
        await reloadWindowContents(window);
    } finally {
      preflight.release();
    }
  }
}

/** Loads the page anew from its source. Resolves when it has loaded or the window has closed. */
async function reloadWindowContents(window: ShellWindow): Promise<void> {
  const disposals: Dispose[] = [];
  const settled = new Promise<void>((resolve) => {
    disposals.push(window.page.onLoaded(resolve), window.onClosed(resolve));
  });
  try {
    await window.page.reload({ ignoreCache: true });
    await settled;
  } finally {
    disposeAll(disposals);
  }
}
