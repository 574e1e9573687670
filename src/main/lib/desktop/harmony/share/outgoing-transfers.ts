import { randomUUID } from 'node:crypto';
import { copyFile, mkdir, stat } from 'node:fs/promises';
import path from 'node:path';
import type {
  HarmonyOutgoingRequest,
  HarmonyOutgoingResult,
  HarmonyShareEvent,
} from '#shared/desktop-api/harmony-share.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { removeOwnedDirectory } from './owned-directories.ts';
import type { ArkTsHarmonyShareBridge } from './share-bridge.ts';

/** Files are offered to nearby devices for this long. */
export const OUTGOING_LIFETIME_MS = 10 * 60_000;

interface Deps {
  bridge: Pick<ArkTsHarmonyShareBridge, 'prepareOutgoing' | 'clearOutgoing'>;
  /** Where outgoing files are copied, so that the system gets access to nothing else. */
  outboxDirectory: string;
  emit: (event: HarmonyShareEvent) => void;
  log: Pick<CategoryLogger, 'warn'>;
}

interface OutgoingTransfer {
  directory: string;
  ownerWebContentsId: number;
  timer?: NodeJS.Timeout;
}

/** Offers copies of files to nearby devices, and removes them once they are no longer offered. */
export class OutgoingTransfers {
  readonly #deps: Deps;
  readonly #transfers = new Map<string, OutgoingTransfer>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns the transfers of every page but the given one. */
  listForeign(webContentsId: number): { transferId: string; ownerWebContentsId: number }[] {
    return Array.from(this.#transfers)
      .map(([transferId, { ownerWebContentsId }]) => ({ transferId, ownerWebContentsId }))
      .filter(({ ownerWebContentsId }) => ownerWebContentsId !== webContentsId);
  }

  async prepare(
    { title = '', files }: HarmonyOutgoingRequest,
    ownerWebContentsId: number,
  ): Promise<HarmonyOutgoingResult> {
    const { bridge, outboxDirectory, log } = this.#deps;
    const transferId = randomUUID();
    const directory = path.join(outboxDirectory, transferId);
    const remove = (): Promise<void> => removeOwnedDirectory(directory, outboxDirectory, log);
    try {
      const copies = await copyInto(directory, files);
      const { ok, error } = await bridge.prepareOutgoing({ transferId, title, files: copies });
      if (!ok) {
        await remove();
        return { ok: false, error: error ?? 'prepare-failed' };
      }
    } catch (error) {
      log.warn('Failed to stage outgoing Harmony Share files', { error: errorMessage(error) });
      await remove();
      return { ok: false, error: 'staging-failed' };
    }
    this.#transfers.set(transferId, { directory, ownerWebContentsId });
    this.#scheduleExpiry(transferId);
    return { ok: true, transferId };
  }

  /** Stops offering the files. Returns false if the system still needs them. */
  async clear(transferId: string): Promise<boolean> {
    const { bridge, outboxDirectory, log } = this.#deps;
    const transfer = this.#transfers.get(transferId);
    if (!transfer) return true;
    if (!(await bridge.clearOutgoing(transferId))) return false;
    clearTimeout(transfer.timer);
    this.#transfers.delete(transferId);
    await removeOwnedDirectory(transfer.directory, outboxDirectory, log);
    return true;
  }

  /** Ends a transfer whose time is over, or tries again later if the system is still sending. */
  async expireOutgoingTransfer(transferId: string): Promise<void> {
    const { emit, log } = this.#deps;
    if (!this.#transfers.has(transferId)) return;
    if (await this.clear(transferId)) {
      emit({ type: 'outgoing-expired', transferId });
      return;
    }
    const data = { transferId };
    log.warn('Delayed Harmony Share outgoing cleanup was deferred by native state', data);
    this.#scheduleExpiry(transferId);
  }

  /** Deletes the copies that an earlier run has left behind. Call it before any transfer is prepared. */
  async removeLeftovers(): Promise<void> {
    const { outboxDirectory, log } = this.#deps;
    await removeOwnedDirectory(outboxDirectory, path.dirname(outboxDirectory), log);
  }

  dispose(): void {
    for (const { timer } of this.#transfers.values()) clearTimeout(timer);
  }

  #scheduleExpiry(transferId: string): void {
    const transfer = this.#transfers.get(transferId);
    if (!transfer) return;
    clearTimeout(transfer.timer);
    const expire = (): void => void this.expireOutgoingTransfer(transferId);
    transfer.timer = setTimeout(expire, OUTGOING_LIFETIME_MS);
    transfer.timer.unref();
  }
}

async function copyInto(directory: string, files: readonly string[]) {
  await mkdir(directory, { recursive: true, mode: 0o700 });
  return Promise.all(
    files.map(async (file, index) => {
      // A folder for each file keeps equal names apart.
      const folder = path.join(directory, String(index));
      const name = path.basename(file);
      const copy = path.join(folder, name);
      await mkdir(folder);
      await copyFile(file, copy);
      return { name, path: copy, size: (await stat(copy)).size };
    }),
  );
}
