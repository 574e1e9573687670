import type { CapabilityNavigation } from '#main/lib/capabilities/capability.ts';
import { CONNECTORS_MAIN_VIEW_PATH, MAIN_VIEW_MAP, NAVIGATION_MAP } from './places.ts';

/** What an organisation shows in place of one of the application's views. */
export type SystemViewOverride =
  | { type: 'embedded-app'; embeddedAppId: string }
  | { type: 'unavailable' };

interface Deps {
  /** The scheme of the running build's links. */
  scheme: string;
  resolveSystemViewOverride?: (key: string, mainView: string) => SystemViewOverride | undefined;
}

const feedbackKey = 'nuvikwork.feedback';
const settingsKey = 'nuvikwork.settings';

/** Builds the links that open the places of capabilities. */
export class CapabilityDeeplinks {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  resolveOverride(key: string, mainView: string): SystemViewOverride | undefined {
    return this.#deps.resolveSystemViewOverride?.(key, mainView);
  }

  /** Returns undefined if nothing shows what the key stands for. */
  resolveDeeplinkForKey(key: string, navigation?: CapabilityNavigation): string | undefined {
    if (navigation) {
      const { type, mainView = '' } = navigation;
      const isReplaced = type === 'main_view' && this.resolveOverride(key, mainView);
      return isReplaced
        ? this.#toReplacement(isReplaced)
        : this.buildCanonicalDeeplink(key, navigation);
    }
    const place = MAIN_VIEW_MAP[key] ?? NAVIGATION_MAP[key];
    if (place) {
      const mainView = 'view' in place ? place.view : place.mainView;
      const override = mainView === undefined ? undefined : this.resolveOverride(key, mainView);
      return override ? this.#toReplacement(override) : this.#buildDeeplinkUrl(place.deeplink);
    }
    for (let end = key.lastIndexOf('.'); end > 0; end = key.lastIndexOf('.', end - 1)) {
      const parent = NAVIGATION_MAP[key.slice(0, end)];
      if (parent) return this.#buildDeeplinkUrl(parent.deeplink);
    }
    return undefined;
  }

  buildCanonicalDeeplink(key: string, navigation: CapabilityNavigation): string | undefined {
    const { type, deeplink, mainView, settingsTab } = navigation;
    if (type === 'none') return undefined;
    if (type === 'main_view' && mainView === 'connectors') {
      return this.#buildDeeplinkUrl(CONNECTORS_MAIN_VIEW_PATH);
    }
    if (deeplink) return this.#buildDeeplinkUrl(deeplink.replace(/^[a-z][\w+.-]*:\/\//i, ''));
    if (type === 'main_view') return mainView && this.#buildDeeplinkUrl(mainView);
    if (type === 'settings_tab') return this.buildSettingsDeeplinkFromKey(key, settingsTab);
    return key === feedbackKey ? this.#buildDeeplinkUrl('feedback') : undefined;
  }

  buildSettingsDeeplinkFromKey(key: string, settingsTab = ''): string {
    if (key === settingsKey) return this.#buildDeeplinkUrl('settings');
    const prefix = `${settingsKey}.`;
    const parts = key.startsWith(prefix)
      ? key.slice(prefix.length).split('.').filter(Boolean)
      : [settingsTab || 'preferences'];
    return this.#buildDeeplinkUrl(['settings', ...parts.map(encodeURIComponent)].join('/'));
  }

  #toReplacement(override: SystemViewOverride): string | undefined {
    if (override.type === 'unavailable') return undefined;
    return this.#buildDeeplinkUrl(`embedded-app/${override.embeddedAppId}`);
  }

  #buildDeeplinkUrl(path: string): string {
    return `${this.#deps.scheme}://${path}`;
  }
}
