import { isIdentityHostScopeCurrent } from '#main/auth/identity/host-scope.ts';
import type { Sender, ShellWindow } from '#platform/shell/api.ts';
import type { DesktopEvents } from '#shared/desktop-api.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';

export type PageMessage = {
  [Channel in keyof DesktopEvents]: { channel: Channel; event: DesktopEvents[Channel] };
}[keyof DesktopEvents];

interface Recipient {
  /** The document that reported ready. A reload replaces it with one that has not. */
  document?: Sender;
  pendingMessages: { message: PageMessage; scope?: LocalIdentityScope }[];
}

/** Holds messages for a window until its page reports that it is listening. */
export class PageMessages {
  readonly #recipients = new WeakMap<ShellWindow, Recipient>();

  /** Sends or holds the message. One with a scope is dropped if another identity has signed in by then. */
  sendDeeplinkMessage(window: ShellWindow, message: PageMessage, scope?: LocalIdentityScope): void {
    if (scope && !isIdentityHostScopeCurrent(scope)) return;
    const { document, pendingMessages } = this.#recipientOf(window);
    if (document?.isCurrent) window.page.send(message.channel, message.event);
    else pendingMessages.push({ message, scope });
  }

  markReady(document: Sender): void {
    const recipient = this.#recipientOf(document.window);
    recipient.document = document;
    for (const { message, scope } of recipient.pendingMessages.splice(0)) {
      this.sendDeeplinkMessage(document.window, message, scope);
    }
  }

  markNotReady(document: Sender): void {
    const recipient = this.#recipientOf(document.window);
    if (recipient.document === document) delete recipient.document;
  }

  forget(window: ShellWindow): void {
    this.#recipients.delete(window);
  }

  #recipientOf(window: ShellWindow): Recipient {
    let recipient = this.#recipients.get(window);
    if (!recipient) this.#recipients.set(window, (recipient = { pendingMessages: [] }));
    return recipient;
  }
}

export const pageMessages = new PageMessages();
