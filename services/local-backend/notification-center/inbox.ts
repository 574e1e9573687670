import { randomUUID } from 'node:crypto';
import path from 'node:path';
import * as z from 'zod';
import { parseJson } from '#shared/json.ts';
import {
  INBOX_PATH,
  INBOX_STREAM,
  type InboxMessage,
  inboxMessageSchema,
  notificationCardSchema,
} from '#shared/notification-center/inbox.ts';
import { json, type Route } from '../core/call.ts';
import { StateFile } from '../core/state-file.ts';
import type { DeviceService } from '../devices/device-service.ts';
import type { Accounts } from '../sign-in/accounts.ts';

export const newMessageSchema = z.strictObject({
  category: z.string().min(1),
  /** By language. */
  cards: z.record(z.string(), notificationCardSchema),
  /** Keeps the message at the top until then, in milliseconds since the epoch. */
  pinnedUntil: z.int().optional(),
});

interface Options {
  folder: string;
  accounts: Accounts;
  devices: Pick<DeviceService, 'push'>;
}

const maxMessages = 200;
const readRequestSchema = z.object({ message_ids: z.array(z.string()).max(1000) });

/** Keeps the messages of the service to each identity, and tells its computers about changes. */
export class Inbox {
  readonly #accounts: Accounts;
  readonly #devices: Options['devices'];
  readonly #messages: StateFile<Record<string, InboxMessage[]>>;

  constructor({ folder, accounts, devices }: Options) {
    this.#accounts = accounts;
    this.#devices = devices;
    this.#messages = new StateFile({
      file: path.join(folder, 'inbox.json'),
      schema: z.record(z.string(), z.array(inboxMessageSchema)),
      initial: () => ({}),
    });
  }

  get routes(): Route[] {
    return [
      this.#accounts.route('GET', INBOX_PATH, ({ identity }) =>
        json({ messages: this.#list(identity.id) }),
      ),
      this.#accounts.route('POST', `${INBOX_PATH}/read`, ({ identity }, { body }) => {
        const request = readRequestSchema.safeParse(parseJson(body.toString()));
        if (!request.success) return json({ code: 'INVALID_REQUEST' }, 400);
        const ids = new Set(request.data.message_ids);
        const isNew = ({ messageId, readAt }: InboxMessage): boolean =>
          ids.has(messageId) && readAt === undefined;
        const messages = this.#list(identity.id);
        if (!messages.some(isNew)) return json({});
        const readAt = Date.now();
        const changed = messages.map((one) => (isNew(one) ? { ...one, readAt } : one));
        this.#save(identity.id, changed);
        return json({});
      }),
    ];
  }

  send(
    identityId: string,
    { category, cards, pinnedUntil }: z.infer<typeof newMessageSchema>,
  ): InboxMessage {
    const contents = Object.entries(cards).map(([language, card]) => [
      language,
      { payload: JSON.stringify(card) },
    ]);
    const message: InboxMessage = {
      messageId: randomUUID(),
      channel: 'inbox',
      category,
      contentType: 'card',
      contentVersion: 1,
      contents: Object.fromEntries(contents) as InboxMessage['contents'],
      deliveredAt: Date.now(),
      ...(pinnedUntil !== undefined && { options: { pin: { expiresAt: pinnedUntil } } }),
    };
    this.#save(identityId, [...this.#list(identityId), message].slice(-maxMessages));
    return message;
  }

  #list(identityId: string): InboxMessage[] {
    return this.#messages.read()[identityId] ?? [];
  }

  #save(identityId: string, messages: InboxMessage[]): void {
    this.#messages.update((all) => ({ ...all, [identityId]: messages }));
    const event = { eventType: 'inbox_changed', eventKey: identityId, data: new Uint8Array() };
    this.#devices.push(identityId, [{ streamId: INBOX_STREAM, ...event }]);
  }
}
