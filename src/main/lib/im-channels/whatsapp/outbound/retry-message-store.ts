import { normalizeJid } from '../jids.ts';
import type { MessageContent, MessageKey, WhatsAppMessage } from '../library/whatsapp-library.ts';

interface StoredMessage {
  chatJid: string;
  message: MessageContent;
  expiry: NodeJS.Timeout;
}

export const RETENTION_MS = 10 * 60_000;
export const MAX_MESSAGES = 500;

/** Keeps sent messages for a while, because a recipient's device that cannot read one asks for it again. */
export class WhatsAppRetryMessageStore {
  readonly #getOwnJids: () => readonly string[];
  readonly #messages = new Map<string, StoredMessage>();

  constructor(getOwnJids: () => readonly string[]) {
    this.#getOwnJids = getOwnJids;
  }

  remember(messages: readonly WhatsAppMessage[]): void {
    for (const { key, message } of messages) {
      const chatJid = normalizeJid(key.remoteJid);
      if (!key.fromMe || !key.id || !chatJid || !message) continue;
      const { id } = key;
      this.remove(id);
      const expiry = setTimeout(() => this.remove(id), RETENTION_MS).unref();
      this.#messages.set(id, { chatJid, message, expiry });
      const [oldest] = this.#messages.keys();
      if (this.#messages.size > MAX_MESSAGES && oldest !== undefined) this.remove(oldest);
    }
  }

  find({ id, remoteJid, fromMe }: MessageKey): MessageContent | undefined {
    const stored = id && fromMe !== false ? this.#messages.get(id) : undefined;
    const asked = normalizeJid(remoteJid);
    if (!stored || !asked) return undefined;
    if (stored.chatJid === asked) return stored.message;
    // A message to oneself can be asked for under the account's other address.
    const own = this.#getOwnJids().map(normalizeJid);
    return own.includes(asked) && own.includes(stored.chatJid) ? stored.message : undefined;
  }

  remove(id: string): void {
    clearTimeout(this.#messages.get(id)?.expiry);
    this.#messages.delete(id);
  }

  clear(): void {
    for (const id of Array.from(this.#messages.keys())) this.remove(id);
  }
}
