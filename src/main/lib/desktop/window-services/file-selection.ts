import { randomUUID } from 'node:crypto';
import type {
  FileSelectionClaim,
  FileSelectionMessage,
  FileSelectionOutcome,
  FileSelectionRequest,
  FileSelectionResponse,
  FileSelectionTarget,
} from '#shared/desktop-api/window-services.ts';

/** A page load, which can post and receive messages. */
export interface FileSelectionPort {
  id: string;
  isCurrent: () => boolean;
  post: (message: FileSelectionMessage) => void;
}

interface Ticket {
  id: string;
  request: FileSelectionRequest;
  source: FileSelectionPort;
  destination: FileSelectionPort;
  target: FileSelectionTarget | undefined;
  phase: 'preparing' | 'ready' | 'committing' | 'admitted' | 'done';
  /** Answers the source's current request. */
  settle: (outcome: FileSelectionOutcome) => void;
  expiry: NodeJS.Timeout | undefined;
}

interface Deps {
  /** Returns the page whose composer takes selections from the source. */
  findDestination: (source: FileSelectionPort) => FileSelectionPort | undefined;
  answerTimeoutMs?: number;
}

/** Hands a selection from the window that shows a file to the composer of another one, at most once. */
export class FileSelectionWindowService {
  readonly #deps: Deps;
  readonly #tickets = new Map<string, Ticket>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Looks for a composer. The source commits the selection with the ticket that it receives. */
  prepare(source: FileSelectionPort, request: FileSelectionRequest): Promise<FileSelectionOutcome> {
    const destination = this.#deps.findDestination(source);
    if (!destination?.isCurrent()) {
      return Promise.resolve({ ...request, status: 'rejected', reason: 'no-destination' });
    }
    const id = randomUUID();
    const ticket: Ticket = {
      id,
      request,
      source,
      destination,
      target: undefined,
      phase: 'preparing',
      settle() {},
      expiry: undefined,
    };
    this.#tickets.set(id, ticket);
    return this.#expectAnswer(ticket, { type: 'prepare', ticketId: id, chatId: request.chatId });
  }

  async commit(
    { id: portId }: FileSelectionPort,
    { ticketId }: { ticketId: string },
  ): Promise<FileSelectionOutcome | undefined> {
    const ticket = this.#tickets.get(ticketId);
    if (!ticket?.target || ticket.phase !== 'ready' || ticket.source.id !== portId)
      return undefined;
    ticket.phase = 'committing';
    const { payload } = ticket.request;
    return this.#expectAnswer(ticket, { type: 'commit', ticketId, payload, ...ticket.target });
  }

  /** Lets the destination take the selection, unless it has changed since it offered its composer. */
  claim(
    { id: portId }: Pick<FileSelectionPort, 'id'>,
    claim: FileSelectionClaim,
  ): { status: 'claimed' } | { status: 'rejected'; reason: 'stale' } {
    const stale = { status: 'rejected', reason: 'stale' } as const;
    const ticket = this.#tickets.get(claim.ticketId);
    if (
      ticket?.destination.id !== portId ||
      ticket.target?.destinationIncarnation !== claim.destinationIncarnation ||
      ticket.target.targetLease !== claim.targetLease
    ) {
      return stale;
    }
    const isCurrent = ticket.source.isCurrent() && ticket.destination.isCurrent();
    if (ticket.phase !== 'committing' || !isCurrent) {
      this.fail(ticket, 'stale');
      return stale;
    }
    ticket.phase = 'admitted';
    return { status: 'claimed' };
  }

  cancel({ id: portId }: Pick<FileSelectionPort, 'id'>, ticketId: string): void {
    const ticket = this.#tickets.get(ticketId);
    if (ticket?.source.id === portId) this.fail(ticket, 'cancelled');
  }

  respond({ id: portId }: Pick<FileSelectionPort, 'id'>, response: FileSelectionResponse): void {
    const ticket = this.#tickets.get(response.ticketId);
    if (ticket?.destination.id !== portId) return;
    const { request, phase } = ticket;
    if (response.type === 'target' && phase === 'preparing') {
      if (!response.target) {
        this.fail(ticket, 'no-composer');
        return;
      }
      ticket.target = response.target;
      ticket.phase = 'ready';
      ticket.settle({ ...request, status: 'ready', ticketId: ticket.id });
    } else if (response.type === 'receipt' && phase === 'admitted') {
      const outcome = response.isAccepted
        ? ({ status: 'accepted' } as const)
        : ({ status: 'rejected', reason: 'refused' } as const);
      this.#finish(ticket, { ...request, ...outcome });
    }
  }

  /** Ends the transfers to a page whose composers have changed. */
  invalidateTargets({ id: portId }: Pick<FileSelectionPort, 'id'>): void {
    for (const ticket of Array.from(this.#tickets.values())) {
      if (ticket.destination.id === portId) this.fail(ticket, 'stale');
    }
  }

  fail(ticket: Ticket, reason: string): void {
    const { request, phase, destination } = ticket;
    if (phase === 'done') return;
    if (phase === 'admitted') {
      // The destination has the selection already, so it cannot be taken back.
      const outcome = { status: 'unconfirmed', reason: 'receipt-unavailable' } as const;
      this.#finish(ticket, { ...request, ...outcome });
      return;
    }
    try {
      destination.post({ type: 'cancel', ticketId: ticket.id });
    } catch {
      // A page that has gone needs no message.
    }
    this.#finish(ticket, { ...request, status: 'rejected', reason });
  }

  #expectAnswer(ticket: Ticket, message: FileSelectionMessage): Promise<FileSelectionOutcome> {
    return new Promise((resolve) => {
      clearTimeout(ticket.expiry);
      const lifetime = this.#deps.answerTimeoutMs ?? 10_000;
      ticket.expiry = setTimeout(() => this.fail(ticket, 'timeout'), lifetime).unref();
      ticket.settle = resolve;
      try {
        ticket.destination.post(message);
      } catch {
        this.fail(ticket, 'stale');
      }
    });
  }

  #finish(ticket: Ticket, outcome: FileSelectionOutcome): void {
    ticket.phase = 'done';
    clearTimeout(ticket.expiry);
    this.#tickets.delete(ticket.id);
    ticket.settle(outcome);
  }
}
