import type { Translator } from '#shared/locale/translate.ts';
import type { askInDialog } from '#main/lib/desktop/ask-in-dialog.ts';
import type { ShellWindow } from '#platform/shell/api.ts';

interface Deps {
  /** Resolves the link for the signed-in identity and opens it outside the application. */
  openExternalWithAuth: (url: string) => Promise<void>;
  /** Opens an address of another application's scheme. */
  openApplicationLink: (url: string) => Promise<void>;
  ask: typeof askInDialog;
  findWindow: (id: number) => ShellWindow | undefined;
  t: Translator;
}

export interface FollowedLink {
  url: string;
  hasUserGesture: boolean;
  windowId: number;
  /** The site that the link is on. */
  site: string;
}

const opensAtOnce = ['http:', 'https:', 'mailto:'];
/** These run code in a page or reach local files, and never belong outside. */
const neverOpens = [
  'about:',
  'blob:',
  'chrome:',
  'data:',
  'devtools:',
  'file:',
  'filesystem:',
  'javascript:',
  'view-source:',
];

/** Opens links of guests outside, after a click. Applications other than browser and mail also need the user's consent. */
export class ExternalLinks {
  readonly #deps: Deps;
  #isOpening = false;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async follow(link: FollowedLink): Promise<void> {
    if (!URL.canParse(link.url)) return;
    const { protocol, href } = new URL(link.url);
    if (neverOpens.includes(protocol)) return;
    // One at a time, so that a page cannot bury the user in windows and questions.
    if (!link.hasUserGesture || this.#isOpening) return;
    this.#isOpening = true;
    try {
      if (opensAtOnce.includes(protocol)) await this.#deps.openExternalWithAuth(href);
      else if (await this.#confirm(href, link)) await this.#deps.openApplicationLink(href);
    } finally {
      this.#isOpening = false;
    }
  }

  #confirm(url: string, { windowId, site }: FollowedLink): Promise<boolean> {
    const { ask, findWindow, t } = this.#deps;
    return ask({
      title: t('inAppBrowser.openApplication', { site }),
      request: { subject: url },
      action: t('inAppBrowser.openApplication.open'),
      window: findWindow(windowId),
    });
  }
}
