import type { CapabilityNavigation } from '#main/lib/capabilities/capability.ts';
import type { ShellWindow } from '#platform/shell/api.ts';
import type { NavigationTarget } from '#shared/desktop-api.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { CapabilityDeeplinks } from './deep-links.ts';
import { MAIN_VIEW_MAP, NAVIGATION_MAP } from './places.ts';

interface Deps {
  deeplinks: CapabilityDeeplinks;
  /** Reaches the page even if it is still loading. */
  send: (window: ShellWindow, target: NavigationTarget) => void;
  log: CategoryLogger;
}

/** Opens the places of capabilities in the main window. */
export class CapabilityNavigator {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns whether a place was opened. */
  async navigateToKey(
    window: ShellWindow | undefined,
    key: string,
    params: Record<string, unknown> = {},
    navigation?: CapabilityNavigation,
  ): Promise<boolean> {
    const { send, log } = this.#deps;
    const isFeedback = key === 'nuvikwork.feedback' || navigation?.type === 'dialog';
    const target = isFeedback
      ? toFeedback(params)
      : navigation
        ? this.#toTarget(key, navigation)
        : this.#findPlace(key);
    if (!target) return false;
    if (!window || window.isClosed) {
      log.warn(`No valid window for ${isFeedback ? 'feedback ' : ''}navigation`);
      return false;
    }
    await window.focus();
    send(window, target);
    return true;
  }

  #toTarget(
    key: string,
    { type, mainView, settingsTab }: CapabilityNavigation,
  ): NavigationTarget | undefined {
    if (type === 'settings_tab') return { settingsTab: settingsTab || 'preferences' };
    return type === 'main_view' && mainView ? this.#toMainView(key, mainView) : undefined;
  }

  #findPlace(key: string): NavigationTarget | undefined {
    const mainView = MAIN_VIEW_MAP[key]?.view ?? NAVIGATION_MAP[key]?.mainView;
    if (mainView) return this.#toMainView(key, mainView);
    const [area, settingsTab = 'preferences'] = NAVIGATION_MAP[key]?.deeplink.split('/') ?? [];
    return area === 'settings' ? { settingsTab } : undefined;
  }

  #toMainView(key: string, mainView: string): NavigationTarget | undefined {
    const override = this.#deps.deeplinks.resolveOverride(key, mainView);
    if (!override) return { mainView };
    if (override.type === 'unavailable') return undefined;
    return { mainView: 'embedded-app', embeddedAppId: override.embeddedAppId };
  }
}

function toFeedback({ prefillContent }: Record<string, unknown>): NavigationTarget {
  const hasText = typeof prefillContent === 'string' && prefillContent !== '';
  return { feedback: true, ...(hasText && { prefillContent }) };
}
