import { mkdir, rm } from 'node:fs/promises';
import path from 'node:path';
import { choosePartialFile, placeUnderFreeName } from '#main/lib/system/place-new-file.ts';
import type { GuestDownload, GuestSession } from '#platform/shell/guests/api.ts';
import { cutText } from '#shared/cut-text.ts';
import { errorMessage } from '#shared/errors.ts';
import type { BrowserDownload } from '#shared/in-app-browser/records.ts';
import {
  getInAppBrowserSessionKey,
  type InAppBrowserSessionRef,
} from '#shared/in-app-browser/session-ref.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { trimText } from '#shared/trim-text.ts';
import type { BrowserEvents } from '../browser-events.ts';
import { type InAppBrowserTab, sessionRefOf } from '../tabs/tab-record.ts';
import type { TabStore } from '../tabs/tab-store.ts';
import type { ManagedPages } from './managed-navigation.ts';

interface Deps {
  tabs: TabStore;
  events: BrowserEvents;
  managedPages: ManagedPages;
  downloadsDirectory: string;
  log: Pick<CategoryLogger, 'warn'>;
}

interface RunningDownload {
  record: BrowserDownload;
  identityGeneration: number;
  /** The tab's number of navigations at the start. */
  navigationSeq: number;
  cancel: () => void;
}

const progressIntervalMs = 250;
/** Some pages prepare several files after a click. */
const gestureLastsMs = 60_000;
const maxKept = 100;
/** Three bytes a character still fit the 255 bytes that file systems allow. */
const maxStemLength = 70;

/** Saves the downloads of tabs in the user's downloads folder, and reports their progress to the window. */
export class BrowserDownloads {
  readonly #deps: Deps;
  readonly #hookedPartitions = new Set<string>();
  readonly #downloads = new Map<string, RunningDownload>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Follows the downloads of a partition, once. */
  installDownloadHook(partition: string, session: Pick<GuestSession, 'onDownload'>): void {
    if (this.#hookedPartitions.has(partition)) return;
    this.#hookedPartitions.add(partition);
    session.onDownload((download) => this.#onDownload(download));
  }

  /** Returns the downloads of the session's tabs, oldest first. */
  list(session: InAppBrowserSessionRef): BrowserDownload[] {
    const key = getInAppBrowserSessionKey(session);
    const records = Array.from(this.#downloads.values(), ({ record }) => record);
    return records.filter((record) => getInAppBrowserSessionKey(record) === key);
  }

  find(session: InAppBrowserSessionRef, downloadId: string): BrowserDownload | undefined {
    return this.list(session).find((record) => record.downloadId === downloadId);
  }

  cancel(session: InAppBrowserSessionRef, downloadId: string): void {
    if (this.find(session, downloadId)) this.#downloads.get(downloadId)?.cancel();
  }

  /** Forgets the downloads of earlier identities, and stops those that run. */
  releaseForIdentityChange(identityGeneration: number): void {
    for (const [id, download] of this.#downloads) {
      if (download.identityGeneration === identityGeneration) continue;
      download.cancel();
      this.#downloads.delete(id);
    }
  }

  #onDownload(download: GuestDownload): void {
    const { tabs, managedPages, log } = this.#deps;
    const guest = download.guestId === null ? undefined : tabs.findGuest(download.guestId);
    // Other areas have guests of their own.
    if (!guest) return;
    const tab = tabs.findTabOfGuest(guest.id);
    const managed = tab && managedPages.get(tab);
    if (managed?.policy.handlesDownloads) return;
    // Nothing else would keep a page from filling the disk.
    const isUnwanted = tab && !guest.hasUserGesture(gestureLastsMs) && this.#hasSavedFrom(tab);
    if (!tab || managed || isUnwanted) {
      download.cancel();
      return;
    }
    try {
      this.#track(tab, download);
    } catch (error) {
      download.cancel();
      log.warn('In-app browser download failed', { error: errorMessage(error) });
    }
  }

  #hasSavedFrom({ tabId, navigationSeq }: InAppBrowserTab): boolean {
    return Array.from(this.#downloads.values()).some(
      (download) => download.record.tabId === tabId && download.navigationSeq === navigationSeq,
    );
  }

  #track(tab: InAppBrowserTab, download: GuestDownload): void {
    const { id: downloadId, fileName } = download;
    const record: BrowserDownload = {
      ...sessionRefOf(tab),
      downloadId,
      tabId: tab.tabId,
      fileName: toSafeName(fileName),
      filePath: null,
      receivedBytes: 0,
      totalBytes: null,
      state: 'running',
      startedAt: Date.now(),
    };
    const { windowId, identityGeneration, navigationSeq } = tab;
    const cancel = (): void => download.cancel();
    this.#downloads.set(downloadId, { record, identityGeneration, navigationSeq, cancel });
    this.#forgetOldest();
    const report = (): void =>
      this.#deps.events.emit({ type: 'download', record: { ...record } }, windowId);
    let reportedAt = 0;
    download.onProgress(({ receivedBytes, totalBytes }) => {
      Object.assign(record, { receivedBytes, totalBytes });
      if (Date.now() - reportedAt < progressIntervalMs) return;
      reportedAt = Date.now();
      report();
    });
    const { downloadsDirectory } = this.#deps;
    const received = mkdir(downloadsDirectory, { recursive: true }).then(() =>
      choosePartialFile(downloadsDirectory),
    );
    download.saveTo(received);
    void this.#finish(record, received, download.finished).then(report);
    report();
  }

  /** Gives a complete file its name. One that another program has saved under this name meanwhile stays. */
  async #finish(
    record: BrowserDownload,
    receiving: Promise<string>,
    finished: GuestDownload['finished'],
  ): Promise<void> {
    let state: BrowserDownload['state'] = 'failed';
    let received: string | undefined;
    try {
      received = await receiving;
      const outcome = await finished;
      if (outcome === 'completed') {
        const wanted = path.join(path.dirname(received), record.fileName);
        record.filePath = await placeUnderFreeName(received, wanted);
        record.fileName = path.basename(record.filePath);
        record.totalBytes ??= record.receivedBytes;
      }
      state = outcome;
    } catch (error) {
      this.#deps.log.warn('In-app browser download failed', { error: errorMessage(error) });
    }
    if (received) await rm(received, { force: true }).catch(() => {});
    record.state = state;
  }

  #forgetOldest(): void {
    for (const [id, { record }] of this.#downloads) {
      if (this.#downloads.size <= maxKept) return;
      if (record.state !== 'running') this.#downloads.delete(id);
    }
  }
}

/** A site must not choose a hidden file, a device name or another folder. */
function toSafeName(fileName: string): string {
  const name = trimText(fileName.replace(/[/\\:*?"<>|\p{Cc}]/gu, '_'), /[.\s]/);
  const { name: stem, ext } = path.parse(name);
  const isReserved = /^(?:con|prn|aux|nul|com\d|lpt\d)?$/i.test(stem);
  return (isReserved ? `download${stem}` : cutText(stem, maxStemLength)) + ext.slice(0, 20);
}
