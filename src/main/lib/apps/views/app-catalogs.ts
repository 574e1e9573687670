import { getLanguage } from '#main/lib/desktop/language.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { type NamedApp, nameOfApp } from '#shared/apps/app-name.ts';
import type { AppCatalogSnapshot, AppSidebarEntry, InstalledAppEntry } from '#shared/apps/views.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';

/** A list that is published as a whole, and is unknown until then. */
export class AppCatalog<Entry> {
  readonly #changed = new Emitter<AppCatalogSnapshot<Entry>>((error) => {
    createCategoryLogger('Apps').warn('A listener of the applications has failed', { error });
  });
  #snapshot: AppCatalogSnapshot<Entry> = Object.freeze({ status: 'pending', entries: [] });
  readonly subscribe = this.#changed.on;

  read(): AppCatalogSnapshot<Entry> {
    return this.#snapshot;
  }

  publish(entries: readonly Entry[], status: 'pending' | 'ready' = 'ready'): void {
    if (this.#snapshot.status === 'unsupported') return;
    this.#snapshot = Object.freeze({ status, entries: Object.freeze([...entries]) });
    this.#changed.emit(this.#snapshot);
  }

  markPending(): void {
    this.publish([], 'pending');
  }

  /** Says for good that applications cannot run on this computer. */
  markUnsupported(): void {
    this.#snapshot = Object.freeze({ status: 'unsupported', entries: [] });
    this.#changed.emit(this.#snapshot);
  }
}

/** The views that the sidebar offers. */
export class NkappSidebarCatalog extends AppCatalog<AppSidebarEntry> {}

export const nkappSidebarCatalog = new NkappSidebarCatalog();
/** The applications that the identity has installed. */
export const nkappInstalledDeskComponentCatalog = new AppCatalog<InstalledAppEntry>();

/** Names an installed application in a question. Its id tells it from another one whose name looks the same. */
export function nameInstalledApp(appId: string, app: NamedApp): string {
  const name = nameOfApp(app, getLanguage());
  const { entries } = nkappInstalledDeskComponentCatalog.read();
  return hasNamesake(appId, app, entries) ? `${name} (${appId})` : name;
}

/** Returns whether users would take another application for this one by its name. */
export function hasNamesake(
  appId: string,
  app: NamedApp,
  others: readonly (NamedApp & { readonly appId: string })[],
): boolean {
  const name = readableName(app);
  return others.some((other) => other.appId !== appId && readableName(other) === name);
}

function readableName(app: NamedApp): string {
  return nameOfApp(app, getLanguage())
    .normalize('NFKC')
    .toLowerCase()
    .replaceAll(/\s+/g, ' ')
    .trim();
}

/** A window shows its tabs again before the applications have started. */
const startTimeoutMs = 25_000;

/** Waits until the installed applications are known, but not for ever. */
export async function waitForInstalledApps(): Promise<void> {
  const catalog = nkappInstalledDeskComponentCatalog;
  if (catalog.read().status !== 'pending') return;
  await new Promise<void>((resolve) => {
    const finish = (): void => {
      clearTimeout(timer);
      stop();
      resolve();
    };
    const timer = setTimeout(finish, startTimeoutMs);
    const stop = catalog.subscribe(({ status }) => {
      if (status !== 'pending') finish();
    });
  });
}

/** Whether this identity may use applications. It is "pending" until that is decided. */
export interface PlatformAdmission {
  read: () => 'pending' | 'enabled' | 'disabled';
  subscribe: (listener: () => void) => Dispose;
}

export interface PlatformIdentity {
  /** Returns the number of the present identity, or undefined while it is not ready. */
  readGeneration: () => number | undefined;
  subscribe: (listener: () => void) => Dispose;
}

export interface Platform {
  readonly admission: PlatformAdmission;
  readonly identity: PlatformIdentity;
}
