import { useAtomValue } from 'jotai';
import { type RefCallback, useCallback, useSyncExternalStore } from 'react';
import type { Dispose } from '#shared/async/disposable.ts';
import { resolvedThemeAtom } from '../theme/theme.ts';
import { getDesktopApi } from '../desktop/desktop-api.ts';

/** HarmonyOS draws a window's buttons at the right end of the page's own header. */
const hasCaptionButtons = /OpenHarmony/i.test(navigator.userAgent);

/** Keeps the buttons' width, which the main process reports once, for headers that are shown later. */
class CaptionWidth {
  #width = 0;
  #isFollowing = false;
  readonly #listeners = new Set<() => void>();

  readonly read = (): number => this.#width;

  readonly onChanged = (listener: () => void): Dispose => {
    this.#listeners.add(listener);
    if (hasCaptionButtons && !this.#isFollowing) {
      this.#isFollowing = true;
      getDesktopApi().onCaptionWidthChanged?.((width) => {
        this.#width = width;
        for (const changed of this.#listeners) changed();
      });
    }
    return () => void this.#listeners.delete(listener);
  };
}

const captionWidth = new CaptionWidth();

/** Returns the room to leave at the right end of the window's header, and a ref for the header. */
export function useCaptionButtons(): { width: number; ref: RefCallback<HTMLElement> } {
  const width = useSyncExternalStore(captionWidth.onChanged, captionWidth.read);
  const isDark = useAtomValue(resolvedThemeAtom) === 'dark';
  // A new callback makes React call it again, so that the main process also hears of a new width or theme.
  const ref = useCallback(
    (header: HTMLElement | null) => {
      if (!header || !hasCaptionButtons) return;
      const observer = new ResizeObserver(() =>
        getDesktopApi().reportHeader?.({ height: header.offsetHeight, isDark, width }),
      );
      observer.observe(header);
      return () => observer.disconnect();
    },
    [isDark, width],
  );
  return { width, ref };
}
