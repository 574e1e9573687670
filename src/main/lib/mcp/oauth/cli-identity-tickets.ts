import { randomBytes } from 'node:crypto';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';

/** The connector whose command-line tool presents a ticket. */
export interface TicketSubject {
  identityKey: string;
  connectorId: string;
  configRevision: number;
}

interface Deps {
  /** Fires after the system has slept. */
  onResumed: (listener: () => void) => Dispose;
}

/**
 * Issues the tickets with which the command-line tools of connectors prove for whom they run. A tool gets its ticket in
 * an environment variable.
 */
export class CliIdentityTicketOwner {
  readonly #tickets = new Map<string, TicketSubject>();
  readonly #cleanups: Dispose[] = [];
  #generation = 0;

  constructor({ onResumed }: Deps) {
    // Nobody can tell what has read a process's environment while the machine slept.
    this.#cleanups.push(onResumed(() => this.#invalidate()));
  }

  /** Increases when all tickets become invalid. Work that started under an earlier number is outdated. */
  get generation(): number {
    return this.#generation;
  }

  issue(subject: TicketSubject): string {
    const ticket = randomBytes(32).toString('base64url');
    this.#tickets.set(ticket, subject);
    return ticket;
  }

  /** Returns whom the ticket was issued for, or undefined if it is not valid any more. */
  resolve(ticket: string): TicketSubject | undefined {
    return this.#tickets.get(ticket);
  }

  revoke(ticket: string): void {
    this.#tickets.delete(ticket);
  }

  /** Runs `cleanup` when the owner is disposed. */
  onDispose(cleanup: Dispose): void {
    this.#cleanups.push(cleanup);
  }

  dispose(): void {
    disposeAll(this.#cleanups.splice(0));
    this.#invalidate();
  }

  #invalidate(): void {
    this.#generation++;
    this.#tickets.clear();
  }
}

let owner: CliIdentityTicketOwner | undefined;

/** Returns the single owner, which starts with no tickets. */
export function openCliIdentityTicketOwner(deps: Deps): CliIdentityTicketOwner {
  return (owner ??= new CliIdentityTicketOwner(deps));
}

export function disposeCliIdentityTicketOwner(): void {
  owner?.dispose();
  owner = undefined;
}
