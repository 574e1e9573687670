import type { Agent } from 'node:http';
import { toDataURL } from 'qrcode';
import { delay } from '#shared/async/abort.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import type { WhatsAppLoginProgress } from '#shared/im-channels/whatsapp-set-up.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { IdentityChannelContext } from '../../framework/identity/channel-context.ts';
import type { RunAsOwner, WhatsAppAuth } from '../auth/auth-state.ts';
import type { ReachoutTimelocks } from '../auth/reachout-timelock.ts';
import { logWhatsAppLoginEvent } from '../connection/client-log.ts';
import { explainDisconnection } from '../connection/connection-events.ts';
import { toE164 } from '../jids.ts';
import type {
  ConnectionUpdate,
  WhatsAppLibrary,
  WhatsAppMessage,
  WhatsAppSocket,
} from '../library/whatsapp-library.ts';

interface ActiveLogin {
  authDir: string;
  startedAt: number;
  status: 'waiting_scan' | 'reconnecting' | 'connected' | 'failed';
  qrDataUrl?: string;
  error?: string;
  /** The identity that started the login. */
  execution: Pick<IdentityChannelContext, 'isCurrent' | 'run'>;
  library: WhatsAppLibrary;
  socket?: WhatsAppSocket;
  socketClosed: boolean;
  /** Whether the credentials of an account that is no longer linked were deleted. */
  wasCleared?: boolean;
}

interface Deps {
  auth: WhatsAppAuth;
  timelocks: ReachoutTimelocks;
  /** Closes the channel's own connection. Two with the same credentials would throw each other out. */
  releaseAccount: () => Promise<void>;
  loadLibrary: () => Promise<WhatsAppLibrary>;
  resolveProxyAgent: () => Promise<Agent | undefined>;
  captureExecution: () => ActiveLogin['execution'];
  /** Called with the phone number once the account is linked. The socket of the login is still open. */
  onConnected: (phone: string | undefined) => void;
  now?: () => number;
  /** How long the linked account may still send its first records. */
  settleMs?: number;
  log: CategoryLogger;
}

export const LOGIN_TTL_MS = 3 * 60_000;
const defaultSettleMs = 1500;

/** Links an account to this computer by a code that the user scans. There is at most one login at a time. */
export class WhatsAppLogin {
  readonly #deps: Deps;
  readonly #now: () => number;
  #active: ActiveLogin | undefined;
  /** Counts the cancellations, because one can come before the login is active. */
  #cancellations = 0;
  /** The client has acknowledged these messages, so WhatsApp does not deliver them again. */
  #earlyMessages: WhatsAppMessage[] = [];

  constructor(deps: Deps) {
    this.#deps = deps;
    this.#now = deps.now ?? Date.now;
  }

  /** Replaces an earlier login. An account that is still linked connects without a code. */
  async startWhatsAppLogin(accountId?: unknown): Promise<void> {
    const { auth, captureExecution, releaseAccount, loadLibrary } = this.#deps;
    this.cancelWhatsAppLogin();
    const cancellations = this.#cancellations;
    const execution = captureExecution();
    const authDir = auth.files.getAuthDir(accountId);
    await releaseAccount();
    const library = await loadLibrary();
    await execution.run(() => auth.restoreCredsFromBackup(authDir)).catch(() => false);
    const state = await execution.run(() => auth.readAuthState(authDir));
    if (state === 'unstable')
      await auth.clearAuthData(authDir, (work) => execution.run(async () => work()));
    if (cancellations !== this.#cancellations) return;
    if (state !== 'linked') this.#earlyMessages = [];
    const login: ActiveLogin = {
      authDir,
      startedAt: this.#now(),
      status: 'waiting_scan',
      execution,
      library,
      socketClosed: false,
    };
    this.#active = login;
    await this.#connect(login);
  }

  waitWhatsAppLogin(): WhatsAppLoginProgress {
    const login = this.#active;
    if (!login) return { status: 'no_active_login', error: 'No active login session' };
    if (!this.#isOfCurrentIdentity(login)) {
      return { status: 'no_active_login', error: 'IDENTITY_QR_REGISTRATION_STALE' };
    }
    if (this.#now() - login.startedAt > LOGIN_TTL_MS) {
      this.cancelWhatsAppLogin();
      return { status: 'expired', error: 'Login session expired (3 minutes)' };
    }
    const { qrDataUrl, error } = login;
    const status = login.status === 'reconnecting' ? 'waiting_scan' : login.status;
    return { status, ...(qrDataUrl && { qrDataUrl }), ...(error && { error }) };
  }

  /** Ends a successful login and keeps the credentials. Throws if the identity has changed meanwhile. */
  async closeLoginSocketAfterSuccess(): Promise<void> {
    const login = this.#active;
    if (!login) return;
    const { auth, settleMs = defaultSettleMs, log } = this.#deps;
    const { execution, authDir } = login;
    execution.run(() => {});
    if (login.status !== 'connected') {
      log.warn('Finishing a WhatsApp login that is not connected', { status: login.status });
    }
    await auth.waitForCredsSaveQueueWithTimeout(authDir);
    await delay(settleMs);
    execution.run(() => {});
    if (this.#active !== login) throw new CodedError('IDENTITY_QR_REGISTRATION_STALE');
    const reason = 'Closing login socket after successful login (preserving auth data)';
    this.#closeSocket(login, reason);
    this.#active = undefined;
    await auth.waitForCredsSaveQueueWithTimeout(authDir);
    execution.run(() => {});
  }

  cancelWhatsAppLogin(): void {
    const login = this.#active;
    this.#cancellations += 1;
    this.#active = undefined;
    if (login) this.#closeSocket(login, 'WhatsApp login cancelled');
  }

  /** Returns, once, the messages that arrived for an account that was linked already. */
  takeEarlyMessages(): WhatsAppMessage[] {
    return this.#earlyMessages.splice(0);
  }

  #isOfCurrentIdentity({ execution, authDir }: ActiveLogin): boolean {
    try {
      const { files } = this.#deps.auth;
      files.assertIdentityAuthDirectory(authDir);
      return execution.isCurrent();
    } catch {
      return false;
    }
  }

  async #connect(login: ActiveLogin): Promise<void> {
    const { auth, resolveProxyAgent, log } = this.#deps;
    const { authDir, library, execution } = login;
    const run: RunAsOwner = (work) => execution.run(async () => work());
    const state = await auth.useIdentityWhatsAppAuthState(authDir, library, run);
    const agent = await resolveProxyAgent();
    if (this.#active !== login) return;
    const socket = library.connect({
      auth: state,
      agent,
      log: (...entry) => {
        const logged = { ...login, isActive: this.#active === login };
        logWhatsAppLoginEvent(this.#deps, logged, ...entry);
      },
    });
    login.socket = socket;
    socket.ev.on('creds.update', () => {
      auth.saveCreds(authDir, state.creds, library, run).catch((error: unknown) => {
        log.warn('Failed to save the credentials', { error: errorMessage(error) });
      });
    });
    socket.ev.on('messages.upsert', ({ messages }) => {
      if (this.#active === login) this.#earlyMessages.push(...messages);
    });
    socket.ev.on('connection.update', (update) => {
      if (this.#active !== login || login.socket !== socket) return;
      this.#follow(login, update).catch((error: unknown) => this.#fail(login, errorMessage(error)));
    });
  }

  async #follow(login: ActiveLogin, update: ConnectionUpdate): Promise<void> {
    if (update.qr) {
      const qrDataUrl = await toDataURL(update.qr, { margin: 1, width: 320 });
      Object.assign(login, { status: 'waiting_scan', qrDataUrl });
    } else if (update.connection === 'open') {
      Object.assign(login, { status: 'connected', qrDataUrl: undefined });
      const phone = toE164(login.socket?.user?.id);
      login.execution.run(() => this.#deps.onConnected(phone));
    } else if (update.connection === 'close') await this.#reconnect(login, update);
  }

  async #reconnect(login: ActiveLogin, update: ConnectionUpdate): Promise<void> {
    const { auth } = this.#deps;
    const reason = errorMessage(update.lastDisconnect?.error ?? 'Connection closed');
    const disconnection = explainDisconnection(update);
    // The user can have removed this computer on the phone, and now links it again.
    const isUnlinked = disconnection === 'logged-out' && !login.wasCleared;
    // WhatsApp hands out a limited number of codes for each connection.
    const hasRunOut = disconnection === 'lost' && login.qrDataUrl !== undefined;
    if (!isUnlinked && !hasRunOut && disconnection !== 'restart-required') {
      this.#fail(login, reason);
      return;
    }
    if (isUnlinked) {
      login.wasCleared = true;
      this.#earlyMessages = [];
      await auth.clearAuthData(login.authDir, (work) => login.execution.run(async () => work()));
    }
    Object.assign(login, { status: 'reconnecting', qrDataUrl: undefined });
    await this.#connect(login);
  }

  #fail(login: ActiveLogin, error: string): void {
    this.#deps.log.warn('WhatsApp login failed', { error });
    Object.assign(login, { status: 'failed', error, qrDataUrl: undefined });
    this.#closeSocket(login, 'WhatsApp login failed');
  }

  #closeSocket(login: ActiveLogin, reason: string): void {
    if (login.socketClosed) return;
    login.socketClosed = true;
    const end = async (): Promise<unknown> => login.socket?.end(new Error(reason));
    end().catch(() => {});
  }
}
