import { randomUUID } from 'node:crypto';
import type * as z from 'zod';
import { DeadlineError, withDeadline } from '#shared/async/deadline.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { OneShot } from '#shared/async/one-shot.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { AsrDevEvent, SyncResponse } from '#shared/voice/asr-sdk-dev.ts';
import { joinPassages } from '#shared/voice/recognition-socket.ts';
import { TaskAbortController, type TaskAbortSignal } from '#shared/voice/task-abort.ts';
import {
  type AsrServiceMessage,
  type CompletedPayload,
  decodeServiceText,
  parseAsrServiceMessage,
  SentenceTable,
  validateAsrResultMessage,
} from '#shared/voice/task-messages.ts';
import { drainedSchema, VOICE_ROUTE } from '#shared/voice/voice-gateway.ts';
import { type AsrDevSyncRequest, normalize } from './sync-requests.ts';
import type { TaskRequest, VoiceChannel } from './voice-channel.ts';
import type { VoiceSync, VoiceSyncSnapshot } from './voice-sync.ts';

/** The page that has opened a task. */
interface TaskOwner {
  /** Changes when another document replaces the page's. */
  documentId: string;
  /** Whether the document may still use recognition tasks. */
  isTrusted: () => boolean;
  emit: (event: AsrDevEvent) => void;
  onUnloaded: (listener: () => void) => Dispose;
}

export interface TaskText {
  /** What the service is told. */
  request: TaskRequest;
  /** Turns the recognised text into the one to insert, and remembers it. */
  complete: (payload: CompletedPayload, signal: TaskAbortSignal) => Promise<CompletedPayload>;
  /** Remembers what was recognised so far for a page that has gone. */
  abandon: (rawText: string) => void;
  /** Remembers what the page inserts after the connection was lost, unless `complete` has done so. */
  recover: (rawText: string) => void;
}

interface Receipt {
  timer: NodeJS.Timeout;
  resolve: () => void;
  reject: (error: Error) => void;
}

interface BridgedSession {
  readonly openId: string;
  readonly token: string;
  readonly owner: TaskOwner;
  readonly snapshot: VoiceSyncSnapshot;
  readonly text: TaskText;
  readonly abort: TaskAbortController;
  readonly sentences: SentenceTable;
  readonly receipts: Map<number, Receipt>;
  /** Resolves once nothing more happens for the session. */
  readonly quiet: OneShot;
  readonly cleanup: Dispose;
  readonly audit: { isQuiet: boolean; failures: string[] };
  readonly channel: VoiceChannel;
  /** The id that the service has given the task. */
  transactionId: string | undefined;
  /** Whether the service has not acknowledged the task yet. */
  prePending: boolean;
  closed: boolean;
  /** The messages that still go to the page, one after the other. */
  deliveries: Promise<void>;
}

type Delivery = z.infer<typeof drainedSchema>['deliveries'][number];

interface Deps {
  voiceSync: Pick<VoiceSync, 'getVoiceSyncSnapshot' | 'onVoiceSyncChange' | 'refresh' | 'start'>;
  bindingMs?: number;
  receiptMs?: number;
  log: CategoryLogger;
}

/** Carries the recognition tasks of pages over voice sync. Each is bound to the connection under which it was opened. */
export class RecognitionBridge {
  readonly #deps: Deps;
  readonly #sessions = new Map<string, BridgedSession>();
  readonly #retiring = new Set<BridgedSession>();
  /** Their pages are about to ask the service for the text. */
  #lost: BridgedSession[] = [];
  readonly #bindingsChanged = new Emitter();
  #lastReceipt = 0;

  constructor(deps: Deps) {
    this.#deps = deps;
    deps.voiceSync.onVoiceSyncChange(() => {
      const current = deps.voiceSync.getVoiceSyncSnapshot();
      for (const session of this.#sessions.values())
        if (session.snapshot !== current) this.#lose(session, 'The connection has changed');
      this.#bindingsChanged.emit();
    });
  }

  /** Opens a task and returns its token. */
  async open(owner: TaskOwner, openId: string, prepare: () => TaskText): Promise<string> {
    const snapshot = await this.#deps.voiceSync.start();
    if (!owner.isTrusted()) throw new CodedError('ASR_DEV_FORBIDDEN');
    const text = prepare();
    const token = randomUUID();
    const channel = snapshot.client.openChannel(openId, {
      request: text.request,
      onMessage: (message) => this.#receive(session, message),
      onLost: (reason) => this.#lose(session, reason),
    });
    const subscriptions = [
      owner.onUnloaded(() => {
        this.close(session);
        text.abandon(heardIn(session));
      }),
    ];
    const session: BridgedSession = {
      openId,
      token,
      owner,
      snapshot,
      text,
      abort: new TaskAbortController(),
      sentences: new SentenceTable(),
      receipts: new Map(),
      quiet: new OneShot(),
      cleanup: () => disposeAll(subscriptions),
      audit: { isQuiet: false, failures: [] },
      channel,
      transactionId: undefined,
      prePending: true,
      closed: false,
      deliveries: Promise.resolve(),
    };
    this.#sessions.set(token, session);
    return token;
  }

  async send(documentId: string, token: string, message: string | Uint8Array): Promise<void> {
    await this.#own(documentId, token).channel.send(message);
  }

  /** The page has taken a message. */
  confirm(documentId: string, token: string, receipt: number): void {
    const session = this.#sessions.get(token);
    if (session?.owner.documentId === documentId) session.receipts.get(receipt)?.resolve();
  }

  closeTask(documentId: string, token: string): void {
    const session = this.#sessions.get(token);
    if (session?.owner.documentId === documentId) this.close(session);
  }

  async sync(request: AsrDevSyncRequest): Promise<SyncResponse> {
    const { method, ...body } = request;
    const lost = method === 'drain' ? this.#lost.splice(0) : [];
    let deliveries: Delivery[] = [];
    try {
      const snapshot = await this.#deps.voiceSync.start();
      const response = normalize(await snapshot.client.request(VOICE_ROUTE[method], body));
      if (method !== 'drain' || response.status !== 200) return response;
      deliveries = await this.#withoutOpenTasks(snapshot, response);
      return { ...response, payload: Buffer.from(JSON.stringify({ deliveries })) };
    } finally {
      // Without a final text, the page inserts what it has heard so far.
      for (const session of lost)
        session.text.recover(finalTextFor(session, deliveries) ?? heardIn(session));
    }
  }

  /** Resolves once it is known whether an open task has this id. */
  async waitBinding(snapshot: VoiceSyncSnapshot, transactionId: string): Promise<void> {
    const { voiceSync, bindingMs = 16_000 } = this.#deps;
    const settled = new OneShot();
    const check = (): void => {
      const sessions = [...this.#sessions.values()].filter((open) => open.snapshot === snapshot);
      const isSettled =
        voiceSync.getVoiceSyncSnapshot() !== snapshot ||
        sessions.some((session) => session.transactionId === transactionId) ||
        !sessions.some((session) => session.prePending && session.transactionId === undefined);
      if (isSettled) settled.resolve();
    };
    const stopListening = this.#bindingsChanged.on(check);
    check();
    try {
      await withDeadline(bindingMs, () => settled.promise);
    } catch (error) {
      if (error instanceof DeadlineError) throw new CodedError('ASR_DEV_BINDING_PENDING');
      throw error;
    } finally {
      stopListening();
    }
  }

  close(session: BridgedSession): void {
    if (session.closed) return;
    const { token, abort, channel, receipts, audit, quiet } = session;
    session.closed = true;
    this.#sessions.delete(token);
    this.#retiring.add(session);
    abort.abort();
    channel.abort();
    session.cleanup();
    for (const { timer, reject } of receipts.values()) {
      clearTimeout(timer);
      reject(new CodedError('ASR_DEV_STALE'));
    }
    receipts.clear();
    this.#bindingsChanged.emit();
    quiet.resolve();
    Promise.all([channel.quiesced, quiet.promise, session.deliveries])
      .then(
        () => void (audit.isQuiet = true),
        () => void audit.failures.push('native_cleanup_failed'),
      )
      .then(() => {
        this.#retiring.delete(session);
        if (audit.failures.length > 0)
          this.#deps.log.warn('A recognition task did not end cleanly', audit);
      })
      .catch(() => {});
  }

  #own(documentId: string, token: string): BridgedSession {
    this.#deps.voiceSync.refresh();
    const session = this.#sessions.get(token);
    if (session?.owner.documentId !== documentId) throw new CodedError('ASR_DEV_STALE');
    if (!session.owner.isTrusted()) {
      this.close(session);
      throw new CodedError('ASR_DEV_FORBIDDEN');
    }
    return session;
  }

  #receive(session: BridgedSession, text: string): void {
    let message: AsrServiceMessage;
    try {
      message = parseAsrServiceMessage(text);
      if (message.type === 'result') session.sentences.update(message.payload);
    } catch (error) {
      return this.#lose(session, errorMessage(error));
    }
    if (session.prePending) {
      session.prePending = false;
      session.transactionId = message.transactionId;
      this.#bindingsChanged.emit();
    }
    const before = session.deliveries;
    session.deliveries = (async () => {
      await before;
      const isLast = message.type === 'completed';
      await this.#deliver(session, isLast ? await this.#complete(session, message) : text);
    })().catch((error: unknown) => {
      if (!session.closed) this.#lose(session, errorMessage(error));
    });
  }

  async #complete({ text, abort }: BridgedSession, message: AsrServiceMessage): Promise<string> {
    const payload = await text.complete(message.payload as CompletedPayload, abort.signal);
    return JSON.stringify({ ...message, payload });
  }

  async #deliver({ closed, token, owner, receipts }: BridgedSession, text: string): Promise<void> {
    if (closed) return;
    const receipt = (this.#lastReceipt += 1);
    const { receiptMs = 10_000 } = this.#deps;
    try {
      await new Promise<void>((resolve, reject) => {
        const timer = setTimeout(() => reject(new Error('The page does not respond')), receiptMs);
        receipts.set(receipt, { timer, resolve, reject });
        owner.emit({ token, type: 'message', receipt, text });
      });
    } finally {
      clearTimeout(receipts.get(receipt)?.timer);
      receipts.delete(receipt);
    }
  }

  #lose(session: BridgedSession, reason: string): void {
    if (session.closed) return;
    this.#deps.log.info('A recognition task was lost', { reason });
    this.close(session);
    this.#lost.push(session);
    session.owner.emit({ token: session.token, type: 'closed' });
  }

  /** Leaves out what an open task receives by itself. */
  async #withoutOpenTasks(
    snapshot: VoiceSyncSnapshot,
    response: SyncResponse,
  ): Promise<Delivery[]> {
    const { data } = drainedSchema.safeParse(parseJson(decodeServiceText(response.payload)));
    if (!data) throw new CodedError('SYNC_INVALID_RESPONSE');
    const deliveries: Delivery[] = [];
    for (const delivery of data.deliveries) {
      const { transactionId } = validateAsrResultMessage(delivery.message);
      await this.waitBinding(snapshot, transactionId);
      const isOpen = [...this.#sessions.values()].some(
        (session) => session.transactionId === transactionId,
      );
      if (!isOpen) deliveries.push(delivery);
    }
    return deliveries;
  }
}

function heardIn({ sentences }: BridgedSession): string {
  return joinPassages(sentences.list().map(({ text }) => text));
}

function finalTextFor(
  { openId }: BridgedSession,
  deliveries: readonly Delivery[],
): string | undefined {
  const own = deliveries.find(({ deliveryId }) => deliveryId === openId);
  const message = own && parseAsrServiceMessage(own.message);
  return message?.type === 'completed'
    ? (message.payload as CompletedPayload).finalText
    : undefined;
}
