import { randomUUID } from 'node:crypto';
import path from 'node:path';
import { deeplinkRoutes } from '#main/lib/desktop/deep-links/deep-links.ts';
import { pageMessages } from '#main/lib/desktop/deep-links/page-messages.ts';
import { windowManager } from '#main/lib/desktop/window-manager.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { listCollection } from '../packages/archive/collections.ts';
import { parseExternalAppPaths } from '../packages/management/local-archives.ts';

const maxPackages = 16;

/** Packages that were opened together. */
export interface OpenedPackagesRequest {
  readonly id: string;
  readonly paths: readonly string[];
  /** Names the application that offers them, if the user has not opened them. */
  readonly offeredBy?: string;
}

/** Holds packages that were opened outside the application until its window asks about them. */
export class OpenedPackages {
  readonly #platform: NodeJS.Platform;
  readonly #requests: OpenedPackagesRequest[] = [];
  readonly #changed = new Emitter();

  readonly onChanged = this.#changed.on;

  constructor(platform = process.platform) {
    this.#platform = platform;
  }

  /** Adds the packages among the arguments of a launch. Returns how many were added, and how many were too many. */
  enqueue(
    args: readonly string[],
    cwd: string,
    offeredBy?: string,
  ): { accepted: number; overflow: number } {
    const waiting = this.#requests.flatMap(({ paths }) => paths);
    const found = parseExternalAppPaths(args, cwd, this.#platform).filter(
      (file) => !waiting.includes(file),
    );
    const paths = found.slice(0, maxPackages - waiting.length);
    if (paths.length > 0) {
      this.#requests.push({ id: randomUUID(), paths, offeredBy });
      this.#changed.emit();
    }
    return { accepted: paths.length, overflow: found.length - paths.length };
  }

  /** Returns the packages that the user is asked about next. */
  getSnapshot(): OpenedPackagesRequest | undefined {
    return this.#requests[0];
  }

  /** Forgets the request if the user is being asked about it. */
  finish(requestId: string): void {
    if (this.#requests[0]?.id !== requestId) return;
    this.#requests.shift();
    this.#changed.emit();
  }

  /** Removes and returns the next package, unless it was opened together with others. */
  takeSingle(): { path: string; offeredBy?: string } | undefined {
    const [request] = this.#requests;
    const [file, ...others] = request?.paths ?? [];
    if (file === undefined || others.length > 0) return undefined;
    this.#requests.shift();
    if (this.#requests.length > 0) this.#changed.emit();
    return { path: file, offeredBy: request?.offeredBy };
  }
}

export const externalAppInstallService = new OpenedPackages();

/** Has the window ask about the packages of a collection. Returns false for any other file. */
export async function acceptCollection(file: string): Promise<boolean> {
  const members = await listCollection(file);
  if (members) externalAppInstallService.enqueue(members, path.dirname(file));
  return members !== undefined;
}

/**
 * Shows the screen that installs the packages, if there are any among the arguments of a launch. Returns how many were
 * too many, about which nobody is asked.
 */
export async function acceptOpenedPackages(
  args: readonly string[],
  cwd: string,
  source: 'startup' | 'second-instance' | 'build',
  offeredBy?: string,
): Promise<number> {
  const log = createCategoryLogger('Apps');
  const files = parseExternalAppPaths(args, cwd, process.platform);
  const packages = await Promise.all(
    files.map(async (file) => (await listCollection(file)) ?? file),
  );
  const { accepted, overflow } = externalAppInstallService.enqueue(packages.flat(), cwd, offeredBy);
  if (overflow > 0) log.warn('External app install queue is full', { source, overflow });
  if (accepted === 0) return overflow;
  log.info('External NKAPP file open accepted', { source, acceptedCount: accepted });
  await deeplinkRoutes.activateMainWindowForProfileDeeplink();
  const window = windowManager.getMainWorkspaceWindow();
  if (!window) return overflow;
  const event = { mainView: 'office-apps' };
  pageMessages.sendDeeplinkMessage(window, { channel: 'devizovev-connector:navigate', event });
  return overflow;
}
