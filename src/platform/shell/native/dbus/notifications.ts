import type { MessageBus } from 'dbus-native';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { Notifications } from '../../api.ts';
import { callMethod, type BusConnection } from './bus-connection.ts';

type Outcome = Awaited<ReturnType<Notifications['show']>>;
type Request = Parameters<Notifications['show']>[0];

const name = 'org.freedesktop.Notifications';
const service = { destination: name, path: '/org/freedesktop/Notifications', interface: name };
const clickAction = 'default';

interface Deps {
  bus: BusConnection;
  /** The name of the desktop entry without its extension. */
  id: string;
  /** Returns the application's name as users know it. */
  name: () => string;
  /** Shows notifications where the desktop has no service for them. */
  fallback: Notifications;
  log: CategoryLogger;
}

/** Shows notifications through the desktop's notification service, under the application's own name. */
export class DesktopNotifications implements Notifications {
  readonly #deps: Deps;
  readonly #waiting = new Map<number, (outcome: Outcome) => void>();
  #service: Promise<{ bus: MessageBus; hasMarkup: boolean } | undefined> | undefined;
  #watchedBus: MessageBus | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
    deps.bus.onLost(() => this.#forgetService());
  }

  async show(request: Request): Promise<Outcome> {
    if (request.signal?.aborted) return 'closed';
    this.#service ??= this.#findService();
    const found = await this.#service;
    if (!found) {
      // The service may start later.
      this.#service = undefined;
      return this.#deps.fallback.show(request);
    }
    try {
      return await this.#notify(found.bus, found.hasMarkup, request);
    } catch (error) {
      this.#deps.log.warn('The desktop refused a notification', { error: errorMessage(error) });
      return this.#deps.fallback.show(request);
    }
  }

  async #findService(): Promise<{ bus: MessageBus; hasMarkup: boolean } | undefined> {
    const bus = await this.#deps.bus.connect();
    if (!bus) return undefined;
    try {
      const capabilities = await callMethod<string[]>(bus, {
        ...service,
        member: 'GetCapabilities',
      });
      if (this.#watchedBus !== bus) await this.#watch(bus);
      return { bus, hasMarkup: capabilities.includes('body-markup') };
    } catch (error) {
      this.#deps.log.info('The desktop shows no notifications', { error: errorMessage(error) });
      return undefined;
    }
  }

  async #watch(bus: MessageBus): Promise<void> {
    this.#watchedBus = bus;
    bus.connection.on('message', ({ interface: source, member, body = [] }) => {
      if (source === name) this.#receive(member, body);
      // The service has ended or was replaced, so no answer follows.
      else if (member === 'NameOwnerChanged' && body[0] === name) this.#forgetService();
    });
    await bus.addMatch(`type='signal',interface='${name}'`);
    await bus.addMatch(`type='signal',member='NameOwnerChanged',arg0='${name}'`);
  }

  #notify(
    bus: MessageBus,
    hasMarkup: boolean,
    { title, body = '', silent = false, signal }: Request,
  ): Promise<Outcome> {
    const { id, name: getName } = this.#deps;
    return new Promise((resolve, reject) => {
      const hints = { 'desktop-entry': ['s', id], 'suppress-sound': ['b', silent] };
      const request = {
        ...service,
        member: 'Notify',
        signature: 'susssasa{sv}i',
        body: [
          getName(),
          0,
          '',
          title,
          hasMarkup ? escapeMarkup(body) : body,
          [clickAction, ''],
          Object.entries(hints),
          -1,
        ],
      };
      // A callback runs before the next message is read, which may already be the click.
      bus.invoke(request, (error: Error | null, notice: number) => {
        if (error) {
          reject(error);
          return;
        }
        const dismiss = (): void =>
          void bus
            .invoke({ ...service, member: 'CloseNotification', signature: 'u', body: [notice] })
            .catch(() => {
              // It has closed in the meantime.
            });
        this.#waiting.set(notice, (outcome) => {
          this.#waiting.delete(notice);
          signal?.removeEventListener('abort', dismiss);
          // Some services leave a clicked notification on the screen.
          if (outcome === 'clicked') dismiss();
          resolve(outcome);
        });
        signal?.addEventListener('abort', dismiss, { once: true });
        if (signal?.aborted) dismiss();
      });
    });
  }

  #receive(member: string | undefined, [notice, detail]: unknown[]): void {
    const settle = this.#waiting.get(notice as number);
    if (member === 'ActionInvoked' && detail === clickAction) settle?.('clicked');
    if (member === 'NotificationClosed') settle?.('closed');
  }

  #forgetService(): void {
    this.#service = undefined;
    for (const settle of Array.from(this.#waiting.values())) settle('closed');
  }
}

/** Escapes text for services that read the body as markup. */
function escapeMarkup(text: string): string {
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;');
}
