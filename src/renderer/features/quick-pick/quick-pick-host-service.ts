import { getDesktopApi } from '#renderer/platform/desktop/desktop-api.ts';
import type { Dispose } from '#shared/async/disposable.ts';

type Listener = (event?: unknown) => void;

/** This member exists only where the feature behind it is installed. */
interface OptionalMembers {
  onBackgroundTaskComplete?: (listener: Listener) => Dispose;
}

interface Options {
  /** Read each time a task is opened. */
  readContext?: () => unknown;
}

const nothing: Dispose = () => {};

/** Connects the quick pick page to its window. Calls do nothing where the shell lacks them. */
export class QuickPickHostService {
  readonly #options: Options;

  constructor(options: Options = {}) {
    this.#options = options;
  }

  onShow(listener: () => void): Dispose {
    return getDesktopApi().onQuickPickShow?.(() => listener()) ?? nothing;
  }

  onBackgroundTaskComplete(listener: Listener): Dispose {
    return (getDesktopApi() as OptionalMembers).onBackgroundTaskComplete?.(listener) ?? nothing;
  }

  /** Opens the conversation in the main window. Without one, only that window comes to the front. */
  async openTask(chatId: string | null, subChatId: string | null): Promise<void> {
    const context = this.#options.readContext?.();
    const rest = context === undefined ? [] : [context];
    await getDesktopApi().quickPickOpenTask?.(chatId, subChatId, ...rest);
  }

  async hide(): Promise<void> {
    await getDesktopApi().quickPickHide?.();
  }

  async setContentHeight(pixels: number): Promise<void> {
    await getDesktopApi().quickPickSetContentHeight?.(pixels);
  }
}

export const quickPickHost = new QuickPickHostService();
