import type { XEvent } from 'x11';
import { withDeadline } from '#shared/async/deadline.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ClipboardFormats } from '../../api.ts';
import type { X11Connection, X11Display } from './x11-display.ts';

const inputOnly = 2;
/** The longest property that is read, in units of four bytes. Longer content arrives in parts, which we do not need. */
const longestProperty = 1024 * 1024;
const answerTimeoutMs = 1000;

interface Deps {
  display: X11Display;
  log: CategoryLogger;
}

interface Atoms {
  clipboard: number;
  targets: number;
  atom: number;
  /** The property in which other programs leave what we ask for. */
  answer: number;
}

/** The window through which we exchange clipboard content on one connection. */
interface Exchange {
  connection: X11Connection;
  window: number;
  atoms: Atoms;
  /** What we have put on the clipboard, by the atom of its format. */
  offered: Map<number, Buffer>;
}

/** Reads and writes the formats of the X11 clipboard that browsers do not pass on, such as copied files. */
export class X11Clipboard implements ClipboardFormats {
  readonly #deps: Deps;
  #exchange: Promise<Exchange | undefined> | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
    deps.display.onLost(() => {
      this.#exchange = undefined;
    });
  }

  async list(): Promise<string[] | null> {
    const exchange = await this.#open();
    if (!exchange) return null;
    const { connection, atoms } = exchange;
    const targets = await this.#convert(exchange, atoms.targets);
    const names = Array.from({ length: Math.floor((targets?.length ?? 0) / 4) }, (_, index) =>
      connection.ask<string>((client, reply) =>
        client.GetAtomName(targets!.readUInt32LE(index * 4), reply),
      ),
    );
    return Promise.all(names);
  }

  async read(name: string): Promise<Uint8Array | null> {
    const exchange = await this.#open();
    return exchange ? this.#convert(exchange, await exchange.connection.atom(name)) : null;
  }

  async write(formats: Readonly<Record<string, Uint8Array>>): Promise<boolean> {
    const exchange = await this.#open();
    if (!exchange) return false;
    const { connection, window, atoms } = exchange;
    exchange.offered.clear();
    for (const [name, content] of Object.entries(formats)) {
      exchange.offered.set(await connection.atom(name), Buffer.from(content));
    }
    connection.tell((client) => client.SetSelectionOwner(window, atoms.clipboard));
    const owner = await connection.ask<number>((client, reply) =>
      client.GetSelectionOwner(atoms.clipboard, reply),
    );
    return owner === window;
  }

  #open(): Promise<Exchange | undefined> {
    this.#exchange ??= this.#create().catch((error: unknown) => {
      this.#exchange = undefined;
      this.#deps.log.warn('The X11 clipboard is unavailable', { error: errorMessage(error) });
      return undefined;
    });
    return this.#exchange;
  }

  async #create(): Promise<Exchange | undefined> {
    const connection = await this.#deps.display.connect();
    if (!connection) {
      this.#exchange = undefined;
      return undefined;
    }
    const names = ['CLIPBOARD', 'TARGETS', 'ATOM', 'NUVIKWORK_CLIPBOARD'];
    const [clipboard, targets, atom, answer] = await Promise.all(
      names.map((name) => connection.atom(name)),
    );
    const window = connection.client.AllocID();
    connection.tell((client) =>
      client.CreateWindow(window, connection.root, 0, 0, 1, 1, 0, 0, inputOnly, 0, {}),
    );
    const atoms = { clipboard: clipboard!, targets: targets!, atom: atom!, answer: answer! };
    const exchange: Exchange = { connection, window, atoms, offered: new Map() };
    connection.client.on('event', (event) => this.#serve(exchange, event));
    return exchange;
  }

  /** Asks the owner of the clipboard for a format. Returns null if it has none. */
  async #convert(exchange: Exchange, target: number): Promise<Buffer | null> {
    const { connection, window, atoms } = exchange;
    const { client } = connection;
    let stop = (): void => {};
    const answered = new Promise<number>((resolve) => {
      const hear = (event: XEvent): void => {
        const isOurs = event.requestor === window && event.target === target;
        if (event.name === 'SelectionNotify' && isOurs) resolve(event.property ?? 0);
      };
      client.on('event', hear);
      stop = () => client.off('event', hear);
    });
    try {
      connection.tell(() =>
        client.ConvertSelection(window, atoms.clipboard, target, atoms.answer, 0),
      );
      const property = await withDeadline(answerTimeoutMs, () => answered, {
        what: 'The clipboard',
      });
      if (property === 0) return null;
      const { data } = await connection.ask<{ data: Buffer }>((_client, reply) =>
        client.GetProperty(1, window, property, 0, 0, longestProperty, reply),
      );
      return data;
    } finally {
      stop();
    }
  }

  /** Gives other programs what we have put on the clipboard. */
  #serve({ connection, window, atoms, offered }: Exchange, event: XEvent): void {
    if (event.owner !== window) return;
    if (event.name === 'SelectionClear') offered.clear();
    if (event.name !== 'SelectionRequest') return;
    const { requestor = 0, selection = 0, target = 0, time = 0 } = event;
    // Old programs leave the property out and expect the answer under the format's name.
    const property = event.property || target;
    const content = offered.get(target);
    connection.tell((client) => {
      if (target === atoms.targets) {
        const formats = [atoms.targets, ...offered.keys()];
        client.ChangeProperty(0, requestor, property, atoms.atom, 32, formats);
      } else if (content) {
        client.ChangeProperty(0, requestor, property, target, 8, content);
      }
      const isAnswered = target === atoms.targets || content !== undefined;
      client.SendEvent(requestor, 0, 0, {
        name: 'SelectionNotify',
        seq: 0,
        time,
        requestor,
        selection,
        target,
        property: isAnswered ? property : 0,
      });
    });
  }
}
