import { mkdir } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { isPathInside } from '#platform/system/path-inside.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import {
  type HarmonyAcknowledgement,
  type HarmonyOutgoingRequest,
  type HarmonyOutgoingResult,
  type HarmonyReceivedTransfer,
  type HarmonySharedFile,
  harmonySharedFileSchema,
  type HarmonyShareEvent,
  type HarmonyShareSupport,
} from '#shared/desktop-api/harmony-share.ts';
import { parseJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { OutgoingTransfers } from './outgoing-transfers.ts';
import { isPlainFileName, removeOwnedDirectory } from './owned-directories.ts';
import { ReceivedFiles } from './received-files.ts';
import type { ArkTsHarmonyShareBridge } from './share-bridge.ts';

interface Deps {
  isHarmony: boolean;
  bridge: ArkTsHarmonyShareBridge;
  /** Sends a share event to the pages. */
  emit: (event: HarmonyShareEvent) => void;
  /** The directory that holds the files in transit. */
  directory: string;
  wait?: (milliseconds: number) => Promise<void>;
  log: CategoryLogger;
}

/** What the system tells the registered listener. */
const systemEventSchema = z.discriminatedUnion('type', [
  z.object({
    type: z.literal('received'),
    transferId: z.string().refine(isPlainFileName),
    files: z.array(harmonySharedFileSchema).min(1),
  }),
  z.object({ type: z.literal('failed'), transferId: z.string(), reason: z.string() }),
]);

interface ReceivedRecord {
  directory: string;
  stagedDirectory?: string;
  files: HarmonySharedFile[];
}

/** Sends files to nearby devices and receives files from them, with the share feature of HarmonyOS. */
export class HarmonyShareService {
  readonly received: ReceivedFiles;
  readonly outgoing: OutgoingTransfers;
  readonly #deps: Deps;
  readonly #inboxDirectory: string;
  readonly #stageRoot: string;
  readonly #queue = new KeyedMutex();
  readonly #records = new Map<string, ReceivedRecord>();
  #initialization: { webContentsId?: number; result: Promise<HarmonyShareSupport> } | undefined;
  /** The received transfers that no page has taken yet. */
  #pending: string[] = [];

  constructor(deps: Deps) {
    const { bridge, directory, emit, wait, log } = deps;
    this.#deps = deps;
    this.#inboxDirectory = path.join(directory, 'inbox');
    this.#stageRoot = path.join(directory, 'received');
    this.received = new ReceivedFiles({
      inboxDirectory: this.#inboxDirectory,
      stageRoot: this.#stageRoot,
      ...(wait && { wait }),
      log,
    });
    const outboxDirectory = path.join(directory, 'outbox');
    this.outgoing = new OutgoingTransfers({ bridge, outboxDirectory, emit, log });
  }

  /** Registers the application with the system's share feature, on behalf of one page at a time. */
  async initialize(webContentsId?: number): Promise<HarmonyShareSupport> {
    if (!this.#deps.isHarmony) return { supported: false, reason: 'not-harmony' };
    const running = this.#initialization;
    if (running && (webContentsId === undefined || webContentsId === running.webContentsId)) {
      return running.result;
    }
    const result = this.#queue.run('', () => this.#initializeExclusively(webContentsId));
    const own = { ...(webContentsId !== undefined && { webContentsId }), result };
    this.#initialization = own;
    try {
      return await result;
    } finally {
      if (this.#initialization === own) this.#initialization = undefined;
    }
  }

  /** Returns the received files that no page has taken yet. */
  takePending(): HarmonyReceivedTransfer[] {
    const pending = this.#pending;
    this.#pending = [];
    return pending.flatMap((transferId) => {
      const record = this.#records.get(transferId);
      return record ? [{ transferId, files: record.files }] : [];
    });
  }

  prepareOutgoing(
    request: HarmonyOutgoingRequest,
    webContentsId: number,
  ): Promise<HarmonyOutgoingResult> {
    return this.outgoing.prepare(request, webContentsId);
  }

  clearOutgoing(transferId: string): Promise<boolean> {
    return this.outgoing.clear(transferId);
  }

  /** Ends a received transfer. The files that the page has accepted stay where it knows them. */
  async acknowledgeReceived(request: HarmonyAcknowledgement): Promise<boolean> {
    const { transferId, isAccepted } = request;
    const record = this.#records.get(transferId);
    if (!record) return false;
    if (isAccepted) delete record.stagedDirectory;
    await this.cleanupFailedReceivedTransfer(transferId);
    return true;
  }

  /** Deletes what a transfer has left behind. */
  async cleanupFailedReceivedTransfer(transferId: string): Promise<void> {
    if (!isPlainFileName(transferId)) return;
    const { log } = this.#deps;
    const record = this.#records.get(transferId);
    const directory = record?.directory ?? path.join(this.#inboxDirectory, transferId);
    if (!isPathInside(this.#inboxDirectory, directory)) return;
    this.#pending = this.#pending.filter((pending) => pending !== transferId);
    this.#records.delete(transferId);
    await removeOwnedDirectory(directory, this.#inboxDirectory, log);
    if (record?.stagedDirectory) {
      await removeOwnedDirectory(record.stagedDirectory, this.#stageRoot, log);
    }
  }

  dispose(): void {
    this.outgoing.dispose();
    this.#deps.bridge.stop();
  }

  async #initializeExclusively(webContentsId: number | undefined): Promise<HarmonyShareSupport> {
    const foreign = webContentsId === undefined ? [] : this.outgoing.listForeign(webContentsId);
    for (const { transferId, ownerWebContentsId } of foreign) {
      if (await this.outgoing.clear(transferId)) continue;
      const data = { transferId, previous: ownerWebContentsId, next: webContentsId };
      const message = 'Refused to rebind Harmony Share while an outgoing transfer is still active';
      this.#deps.log.warn(message, data);
      return { supported: false, reason: 'native-registration-failed' };
    }
    return this.#registerListener(webContentsId);
  }

  async #registerListener(webContentsId: number | undefined): Promise<HarmonyShareSupport> {
    const { bridge } = this.#deps;
    if (!(await bridge.isSupported())) return { supported: false, reason: 'not-supported' };
    await mkdir(this.#inboxDirectory, { recursive: true, mode: 0o700 });
    const { ok, error } = await bridge.start({
      inboxDirectory: this.#inboxDirectory,
      webContentsId,
      onEvent: (event) => void this.#receive(event),
    });
    if (!ok) return { supported: false, reason: error ?? 'native-registration-failed' };
    // A page that was reloaded has lost what it had taken.
    this.#pending = [...this.#records].flatMap(([id, { stagedDirectory }]) =>
      stagedDirectory ? id : [],
    );
    return { supported: true };
  }

  async #receive(event: unknown): Promise<void> {
    const { emit, log } = this.#deps;
    const value = typeof event === 'string' ? parseJson(event) : event;
    const { data } = systemEventSchema.safeParse(value);
    if (!data) {
      log.warn('Ignored an invalid Harmony Share event');
      return;
    }
    const { transferId } = data;
    const reason = data.type === 'failed' ? data.reason : await this.#admit(transferId, data.files);
    if (reason === undefined) {
      emit({ type: 'received', transferId });
      return;
    }
    await this.cleanupFailedReceivedTransfer(transferId);
    emit({ type: 'receive-failed', transferId, reason });
  }

  /** Makes the files available to pages. Returns the reason if that fails. */
  async #admit(transferId: string, files: HarmonySharedFile[]): Promise<string | undefined> {
    if (this.#records.has(transferId)) return undefined;
    const directory = path.join(this.#inboxDirectory, transferId);
    this.#records.set(transferId, { directory, files: [] });
    const settled = await this.received.waitForReceivedFilesToStabilize(transferId, files);
    if (!settled.ok) return settled.reason;
    const staged = await this.received.stageReceivedFiles(transferId, files);
    if (!staged.ok) return 'staging-failed';
    const { stagedDirectory } = staged;
    this.#records.set(transferId, { directory, stagedDirectory, files: staged.files });
    this.#pending.push(transferId);
    return undefined;
  }
}
