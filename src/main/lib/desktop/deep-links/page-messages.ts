import type { Sender, ShellWindow } from '#platform/shell/api.ts';
import type { DesktopEvents } from '#shared/desktop-api.ts';

export type PageMessage = {
  [Channel in keyof DesktopEvents]: { channel: Channel; event: DesktopEvents[Channel] };
}[keyof DesktopEvents];

interface Recipient {
  /** The document that said it is ready; a reload brings another one. */
  document?: Sender;
  held: PageMessage[];
}

/** Keeps what a page must not miss until it has said that it listens. */
export class PageMessages {
  readonly #recipients = new WeakMap<ShellWindow, Recipient>();

  sendDeeplinkMessage(window: ShellWindow, message: PageMessage): void {
    const { document, held } = this.#recipientOf(window);
    if (document?.isCurrent) window.page.send(message.channel, message.event);
    else held.push(message);
  }

  markReady(document: Sender): void {
    const recipient = this.#recipientOf(document.window);
    recipient.document = document;
    for (const message of recipient.held.splice(0))
      this.sendDeeplinkMessage(document.window, message);
  }

  markNotReady(document: Sender): void {
    const recipient = this.#recipientOf(document.window);
    if (recipient.document === document) delete recipient.document;
  }

  #recipientOf(window: ShellWindow): Recipient {
    let recipient = this.#recipients.get(window);
    if (!recipient) this.#recipients.set(window, (recipient = { held: [] }));
    return recipient;
  }
}

export const pageMessages = new PageMessages();
