import type { Admission } from './admission.ts';
import type { HostWindow } from './host-window.ts';

const ticketLifetime = 60_000;
/** A person needs time to find the address and to open it. */
const printedTicketLifetime = 60 * 60_000;

interface Deps {
  admission: Admission<HostWindow>;
  /** "http://app.localhost", with a port for browsers that are not ours. */
  origin: () => string;
}

/** The URLs of the application's own pages. */
export class AppAddresses {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** A URL that lets its first visitor into the window. The ticket goes before the page's own fragment. */
  ticketUrl(window: HostWindow, options: { isPrinted?: boolean } = {}): string {
    const lifetime = options.isPrinted ? printedTicketLifetime : ticketLifetime;
    const ticket = this.#deps.admission.issueTicket(window, lifetime);
    const [path, fragment = ''] = window.page.address.split(/#(.*)/s);
    return `${this.#deps.origin()}${path}#~${ticket}~${fragment}`;
  }

  /** Nobody gets into the window any more. */
  forget(window: HostWindow): void {
    this.#deps.admission.forget(window);
  }

  /** What comes after the origin, or undefined for strangers, blank pages and URLs with a ticket. */
  read(url: string): string | undefined {
    const origin = this.#deps.origin();
    if (!url.startsWith(`${origin}/`) || url.startsWith(`${origin}/~`)) return undefined;
    if (/#~[\w-]+~/.test(url)) return undefined;
    return url.slice(origin.length);
  }
}
