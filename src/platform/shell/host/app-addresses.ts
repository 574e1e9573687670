import type { Admission } from './admission.ts';
import type { HostWindow } from './host-window.ts';

const ticketLifetime = 60_000;
/** The user needs time to find the printed address and open it. */
const printedTicketLifetime = 60 * 60_000;

interface Deps {
  admission: Admission<HostWindow>;
  /** Returns "http://app.localhost", with a port for browsers other than ours. */
  origin: () => string;
}

/** Builds and parses the URLs of the application's own pages. */
export class AppAddresses {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns a URL that admits its first visitor to the window. The ticket precedes the page's own fragment. */
  ticketUrl(window: HostWindow, options: { isPrinted?: boolean } = {}): string {
    const lifetime = options.isPrinted ? printedTicketLifetime : ticketLifetime;
    const ticket = this.#deps.admission.issueTicket(window, lifetime);
    const [path, fragment = ''] = window.page.address.split(/#(.*)/s);
    return `${this.#deps.origin()}${path}#~${ticket}~${fragment}`;
  }

  /** Revokes all access to the window. */
  forget(window: HostWindow): void {
    this.#deps.admission.forget(window);
  }

  /** Returns the part after the origin, or undefined for other origins, blank pages and URLs with a ticket. */
  read(url: string): string | undefined {
    const origin = this.#deps.origin();
    if (!url.startsWith(`${origin}/`) || url.startsWith(`${origin}/~`)) return undefined;
    if (/#~[\w-]+~/.test(url)) return undefined;
    return url.slice(origin.length);
  }
}
