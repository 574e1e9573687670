import type { Agent } from 'node:http';
import { waitAtMost, withDeadline } from '#shared/async/deadline.ts';
import { errorMessage } from '#shared/errors.ts';
import type { RunningChannel } from '../../framework/plugins/channel-plugin.ts';
import type { RunAsOwner, WhatsAppAuth } from '../auth/auth-state.ts';
import {
  extractReachoutTimelockFromUpdate,
  type ReachoutTimelocks,
} from '../auth/reachout-timelock.ts';
import type {
  ConnectionUpdate,
  ConnectOptions,
  SocketEvents,
  WhatsAppLibrary,
  WhatsAppSocket,
} from '../library/whatsapp-library.ts';
import { clearStaleSignalSessions } from '../outbound/signal-sessions.ts';
import { logWhatsAppSessionEvent } from './client-log.ts';
import { type Disconnection, explainDisconnection } from './connection-events.ts';
import type { CategoryLogger } from '#shared/logger.ts';

export interface SessionDeps {
  library: WhatsAppLibrary;
  auth: WhatsAppAuth;
  timelocks: ReachoutTimelocks;
  authDir: string;
  run: RunAsOwner;
  resolveProxyAgent: () => Promise<Agent | undefined>;
  connectOptions: Pick<ConnectOptions, 'getMessage' | 'cachedGroupMetadata'>;
  /** Called for each event of the current socket, apart from those of the connection itself. */
  listeners: {
    [Name in Exclude<keyof SocketEvents, 'connection.update' | 'creds.update'>]?: (
      data: SocketEvents[Name],
      socket: WhatsAppSocket,
    ) => void;
  };
  onConnecting: (reason?: string) => void;
  onConnected: (socket: WhatsAppSocket) => void;
  /** Called when the session has given up. */
  onDisconnected: (disconnection: Disconnection, reason: string) => void;
  log: CategoryLogger;
}

const reconnectDelaysMs = [1000, 3000, 9000];
const repairConnectTimeoutMs = 30_000;
const closeLimitMs = 2000;

/** Keeps a linked account connected. After some failures in a row it gives up, and its owner starts a new one. */
export class WhatsAppSession implements RunningChannel {
  readonly #deps: SessionDeps;
  /** Sockets that this session closed. Their end is no disconnection. */
  readonly #closedSockets = new WeakSet<WhatsAppSocket>();
  readonly #connectionWaiters = new Set<() => void>();
  #socket: WhatsAppSocket | undefined;
  #isConnected = false;
  #isStopped = false;
  #attempts = 0;
  /** Only the latest attempt to connect counts. */
  #openings = 0;
  #reconnectTimer: NodeJS.Timeout | undefined;
  #recreation: Promise<void> | undefined;

  constructor(deps: SessionDeps) {
    this.#deps = deps;
  }

  /** Returns the socket while it can send. */
  get connectedSocket(): WhatsAppSocket | undefined {
    return this.#isConnected ? this.#socket : undefined;
  }

  /** Returns whether the account is connected, or about to be. */
  get isActive(): boolean {
    return this.#socket !== undefined;
  }

  /** Returns the account's addresses with and without its phone number. */
  readonly getSelfJids = (): string[] => {
    const { id, lid } = this.#socket?.user ?? {};
    return [id, lid].filter((jid) => jid !== undefined);
  };

  async open(): Promise<void> {
    const { auth, authDir, library, run, resolveProxyAgent, connectOptions } = this.#deps;
    this.#openings += 1;
    const opening = this.#openings;
    const state = await auth.useIdentityWhatsAppAuthState(authDir, library, run);
    const agent = await resolveProxyAgent();
    if (this.#isStopped || opening !== this.#openings) return;
    const socket = library.connect({
      ...connectOptions,
      auth: state,
      agent,
      log: (...entry) => {
        const account = { authDir, ownJids: this.getSelfJids() };
        logWhatsAppSessionEvent(this.#deps, account, ...entry);
      },
    });
    this.#socket = socket;
    this.#isConnected = false;
    socket.ev.on('connection.update', (update) => this.#follow(socket, update));
    socket.ev.on('creds.update', () => {
      this.#settle('save the credentials', () =>
        auth.saveCreds(authDir, state.creds, library, run),
      );
    });
    this.#listen(socket);
  }

  /** Connects anew, because the way to WhatsApp has changed. */
  async reconnect(): Promise<void> {
    if (this.#isStopped || this.#recreation || !this.isActive) return;
    clearTimeout(this.#reconnectTimer);
    this.#deps.onConnecting();
    await this.#closeSocket(undefined);
    await this.#reopen();
  }

  /** Replaces the socket after deleting the sessions with the recipient's devices. Resolves once it is connected. */
  async recreateSocketForRepair(remoteJid: string | undefined): Promise<void> {
    if (this.#isStopped) return;
    this.#recreation ??= this.#recreateSocket(remoteJid).finally(() => {
      this.#recreation = undefined;
    });
    await this.#recreation;
  }

  async stop(): Promise<void> {
    this.#isStopped = true;
    clearTimeout(this.#reconnectTimer);
    this.#releaseWaiters();
    await this.#closeSocket(undefined);
    await this.#deps.auth.waitForCredsSaveQueueWithTimeout(this.#deps.authDir);
  }

  async #recreateSocket(remoteJid: string | undefined): Promise<void> {
    const { log } = this.#deps;
    log.info('Recreating WhatsApp socket for error 463 repair');
    clearTimeout(this.#reconnectTimer);
    const socket = this.#socket;
    await this.#closeSocket(new Error('Recreating socket after WhatsApp error 463'));
    if (remoteJid) await clearStaleSignalSessions(remoteJid, { ...this.#deps, socket });
    await withDeadline(repairConnectTimeoutMs, async () => {
      const connected = new Promise<void>((resolve) => void this.#connectionWaiters.add(resolve));
      await this.#reopen();
      await connected;
    });
    log.info('WhatsApp socket recreated for error 463 repair');
  }

  #listen(socket: WhatsAppSocket): void {
    const { listeners } = this.#deps;
    const forward = <Name extends keyof typeof listeners>(name: Name): void => {
      const listener = listeners[name] as
        | ((data: SocketEvents[Name], socket: WhatsAppSocket) => void)
        | undefined;
      socket.ev.on(name, (data) => {
        if (!this.#isStopped) listener?.(data, socket);
      });
    };
    for (const name of Object.keys(listeners) as (keyof typeof listeners)[]) forward(name);
  }

  #follow(socket: WhatsAppSocket, update: ConnectionUpdate): void {
    const { auth, authDir, run, timelocks, log } = this.#deps;
    const lock = extractReachoutTimelockFromUpdate(update);
    if (lock) {
      this.#settle('record a restriction', () => run(() => timelocks.record(lock, log, authDir)));
    }
    if (this.#closedSockets.has(socket) || socket !== this.#socket) return;
    if (update.connection === 'open') {
      this.#isConnected = true;
      this.#attempts = 0;
      this.#settle('back up the credentials', () => run(() => auth.backupCreds(authDir)));
      this.#releaseWaiters();
      this.#deps.onConnected(socket);
    } else if (update.connection === 'close') this.#handleClose(update);
  }

  #handleClose(update: ConnectionUpdate): void {
    this.#isConnected = false;
    const reason = errorMessage(update.lastDisconnect?.error ?? 'Connection closed');
    const disconnection = explainDisconnection(update);
    const canReconnect = disconnection === 'lost' || disconnection === 'restart-required';
    const isExpected = disconnection === 'restart-required' && this.#attempts === 0;
    const delayMs = isExpected ? 0 : reconnectDelaysMs[this.#attempts];
    if (!canReconnect || delayMs === undefined) {
      this.#socket = undefined;
      this.#deps.onDisconnected(disconnection, reason);
      return;
    }
    this.#attempts += 1;
    this.#deps.onConnecting(reason);
    this.#reconnectTimer = setTimeout(() => void this.#reopen(), delayMs);
  }

  /** Replaces the socket. If that fails, the session gives up. */
  async #reopen(): Promise<void> {
    try {
      await this.open();
    } catch (error) {
      this.#socket = undefined;
      this.#deps.onDisconnected('lost', errorMessage(error));
    }
  }

  async #closeSocket(error: Error | undefined): Promise<void> {
    const socket = this.#socket;
    this.#isConnected = false;
    if (!socket) return;
    this.#closedSockets.add(socket);
    try {
      // Without a network, the client waits half a minute for WhatsApp to agree. It receives nothing in that time.
      await waitAtMost(closeLimitMs, Promise.resolve(socket.end(error)));
    } catch (cause) {
      this.#deps.log.debug('Failed to end a WhatsApp socket', { error: errorMessage(cause) });
    }
  }

  #releaseWaiters(): void {
    for (const resolve of this.#connectionWaiters) resolve();
    this.#connectionWaiters.clear();
  }

  #settle(what: string, work: () => Promise<unknown>): void {
    const run = async (): Promise<unknown> => work();
    run().catch((error: unknown) => {
      this.#deps.log.warn(`Failed to ${what}`, { error: errorMessage(error) });
    });
  }
}
