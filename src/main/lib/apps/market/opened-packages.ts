import { deeplinkRoutes } from '#main/lib/desktop/deep-links/deep-links.ts';
import { pageMessages } from '#main/lib/desktop/deep-links/page-messages.ts';
import { windowManager } from '#main/lib/desktop/window-manager.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { parseExternalAppPaths } from '../packages/management/local-archives.ts';

const maxPackages = 16;

/** Holds packages that were opened outside the application until its window asks about them, one after another. */
export class OpenedPackages {
  readonly #platform: NodeJS.Platform;
  readonly #paths: string[] = [];
  readonly #changed = new Emitter();

  readonly onChanged = this.#changed.on;

  constructor(platform = process.platform) {
    this.#platform = platform;
  }

  /** Adds the packages among the arguments of a launch. Returns how many were added, and how many were too many. */
  enqueue(args: readonly string[], cwd: string): { accepted: number; overflow: number } {
    const paths = parseExternalAppPaths(args, cwd, this.#platform).filter(
      (file) => !this.#paths.includes(file),
    );
    const accepted = paths.slice(0, maxPackages - this.#paths.length);
    this.#paths.push(...accepted);
    if (accepted.length > 0) this.#changed.emit();
    return { accepted: accepted.length, overflow: paths.length - accepted.length };
  }

  /** Removes and returns the next package. */
  take(): string | undefined {
    return this.#paths.shift();
  }
}

export const openedPackages = new OpenedPackages();

/** Shows the screen that installs the packages, if there are any among the arguments of a launch. */
export async function acceptOpenedPackages(
  args: readonly string[],
  cwd: string,
  source: 'startup' | 'second-instance' | 'build',
): Promise<void> {
  const log = createCategoryLogger('Apps');
  const { accepted, overflow } = openedPackages.enqueue(args, cwd);
  if (overflow > 0) log.warn('External app install queue is full', { source, overflow });
  if (accepted === 0) return;
  log.info('External NKAPP file open accepted', { source, acceptedCount: accepted });
  await deeplinkRoutes.activateMainWindowForProfileDeeplink();
  const window = windowManager.getMainWorkspaceWindow();
  if (!window) return;
  const event = { mainView: 'office-apps' };
  pageMessages.sendDeeplinkMessage(window, { channel: 'devizovev-connector:navigate', event });
}
