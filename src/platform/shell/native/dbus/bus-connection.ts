import { existsSync } from 'node:fs';
import type { Socket } from 'node:net';
import type { DefinedInterface, InterfaceDefinition, MessageBus } from 'dbus-native';
import { Emitter } from '#shared/async/emitter.ts';
import { withDeadline } from '#shared/async/deadline.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

/** One method of another program, by its address on the bus. */
interface BusMethod {
  destination: string;
  path: string;
  interface: string;
  member: string;
  /** The types of the arguments, such as "su". */
  signature?: string;
}

const connectTimeout = 3000;

interface Deps {
  /** Without an address there is no bus. */
  address: string | undefined;
  log: CategoryLogger;
}

/** Returns the address of the bus that connects the programs of the user's desktop. */
export function sessionBusAddress(environment: NodeJS.ProcessEnv): string | undefined {
  const { DBUS_SESSION_BUS_ADDRESS, XDG_RUNTIME_DIR } = environment;
  // A systemd session has its bus at this path even without the first variable.
  const usual = XDG_RUNTIME_DIR && `unix:path=${XDG_RUNTIME_DIR}/bus`;
  return DBUS_SESSION_BUS_ADDRESS ?? usual;
}

/** Returns the address of the bus on which the system's own services are. */
export function systemBusAddress(environment: NodeJS.ProcessEnv): string {
  return environment.DBUS_SYSTEM_BUS_ADDRESS ?? 'unix:path=/var/run/dbus/system_bus_socket';
}

/** A connection to a message bus, opened at first use and again after a loss. */
export class BusConnection {
  readonly #deps: Deps;
  readonly #lost = new Emitter();
  #bus: Promise<MessageBus | undefined> | undefined;

  readonly onLost = this.#lost.on;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns the open bus, or undefined where there is none. */
  connect(): Promise<MessageBus | undefined> {
    const { address } = this.#deps;
    if (!address) return Promise.resolve(undefined);
    this.#bus ??= this.#open(address).catch((error: unknown) => {
      this.#bus = undefined;
      this.#deps.log.info('The message bus cannot be reached', { error: errorMessage(error) });
      return undefined;
    });
    return this.#bus;
  }

  /** Offers an interface to other programs and returns the functions that send its signals. */
  async offer(
    bus: MessageBus,
    path: string,
    definition: InterfaceDefinition,
  ): Promise<DefinedInterface['emit']> {
    const { default: dbus } = await import('dbus-native');
    const defined = dbus.defineInterface(definition);
    await bus.export(path, defined);
    return defined.emit;
  }

  async close(): Promise<void> {
    const bus = await this.#bus;
    this.#bus = undefined;
    await bus?.close();
  }

  async #open(busAddress: string): Promise<MessageBus> {
    const [, socket] = /^unix:path=([^%,;]+)$/.exec(busAddress) ?? [];
    // Without a bus, the package need not load.
    if (socket && !existsSync(socket)) throw new Error(`There is no ${socket}`);
    const { default: dbus } = await import('dbus-native');
    const bus = dbus.sessionBus({ busAddress, plainValues: true, timeout: 10_000 });
    // The connection alone must not keep the process running.
    (bus.connection.stream as Partial<Socket>).unref?.();
    // An unhandled error would end the process. Calls in flight fail by themselves.
    bus.connection.on('error', (error) => {
      this.#deps.log.debug('The message bus failed', { error: errorMessage(error) });
    });
    bus.connection.on('handlerError', (error) => {
      this.#deps.log.warn('A message of the bus failed', { error: errorMessage(error) });
    });
    const opened = this.#bus;
    bus.connection.on('close', () => {
      if (this.#bus === opened) this.#bus = undefined;
      this.#lost.emit();
    });
    try {
      await withDeadline(connectTimeout, async () => bus.getId());
      return bus;
    } catch (error) {
      bus.connection.end();
      throw error;
    }
  }
}

/** Calls another program's method and returns its reply. */
export async function callMethod<Reply>(
  bus: MessageBus,
  method: BusMethod,
  ...body: unknown[]
): Promise<Reply> {
  return bus.invoke<Reply>({ ...method, body });
}
