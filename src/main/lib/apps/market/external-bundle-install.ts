import type {
  AppOperation,
  OpenedBundle,
  OpenedBundleItem,
  PackageFailure,
  SelectedAppPackage,
} from '#shared/apps/installed-apps.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { packageInvalid } from '../packages/management/errors.ts';
import type { readLocalArchive } from '../packages/management/local-archives.ts';
import type { AppsService } from './apps-service.ts';
import type { OpenedPackages, OpenedPackagesRequest } from './opened-packages.ts';
import { AppsError, publicOperationError } from './public-error.ts';

interface Deps {
  readonly queue: Pick<OpenedPackages, 'getSnapshot' | 'finish' | 'onChanged'>;
  readonly apps: Pick<
    AppsService,
    'selectPackage' | 'installSelected' | 'discardSelected' | 'getOperation' | 'onChanged'
  >;
  /** Returns undefined while nothing can be installed. Each identity has another one. */
  readonly readHost: () => object | undefined;
  readonly readArchive: typeof readLocalArchive;
}

interface Item extends OpenedBundleItem {
  readonly path: string;
}

/** The packages of one request, as the user sees them. */
interface Session {
  readonly request: OpenedPackagesRequest;
  readonly host: object;
  items: readonly Item[];
  phase: OpenedBundle['phase'];
  /** Rises whenever the packages are read again. */
  revision: number;
  /** Set when the user has closed the question during the installation. */
  isStopping: boolean;
}

/** Asks about packages that were opened together, and installs those that the user chooses. */
export class ExternalBundleInstallWorkflow {
  readonly #deps: Deps;
  readonly #changed = new Emitter();
  readonly #stopFollowing: Dispose;
  #session: Session | undefined;
  #preparing: Promise<void> | undefined;
  #isDisposed = false;

  /** Fires when `reconcile` may return something else. */
  readonly onChanged = this.#changed.on;

  constructor(deps: Deps) {
    this.#deps = deps;
    this.#stopFollowing = deps.queue.onChanged(() => this.#changed.emit());
  }

  dispose(): void {
    this.#isDisposed = true;
    this.#session = undefined;
    this.#stopFollowing();
  }

  /** Returns the packages that the user is to be asked about now. Reads them if that has not been done. */
  async reconcile(): Promise<OpenedBundle | undefined> {
    while (!this.#isDisposed) {
      if (this.#session && !this.#isCurrent(this.#session)) this.#session = undefined;
      if (this.#session) return toBundle(this.#session);
      const request = this.#deps.queue.getSnapshot();
      const host = this.#deps.readHost();
      if (!host || !request || request.paths.length < 2) return undefined;
      this.#preparing ??= this.#prepare(request, host).finally(() => (this.#preparing = undefined));
      await this.#preparing;
    }
    return undefined;
  }

  async #prepare(request: OpenedPackagesRequest, host: object): Promise<void> {
    const unread = request.paths.map((path): Item => ({ path, id: path, status: 'failed' }));
    const session: Session = {
      request,
      host,
      items: unread,
      phase: 'select',
      revision: 1,
      isStopping: false,
    };
    session.items = await this.#inspectAll(session);
    if (this.#isCurrent(session)) this.#session = session;
  }

  /** Reads the packages again that are not installed yet. */
  async refresh(requestId: string, revision: number): Promise<OpenedBundle> {
    const session = this.#require(requestId, revision);
    if (this.#preparing) throw new AppsError('app-busy');
    const refreshing = this.#inspectAll(session).then((items) => {
      this.#assertCurrent(session);
      session.items = items;
      session.revision += 1;
      session.isStopping = false;
    });
    this.#preparing = refreshing.catch(() => {});
    try {
      await refreshing;
      return toBundle(session);
    } finally {
      this.#preparing = undefined;
      this.#changed.emit();
    }
  }

  async #inspectAll(session: Session): Promise<Item[]> {
    const items: Item[] = [];
    // One after another, since each package is read as a whole.
    for (const item of session.items) {
      items.push(item.status === 'installed' ? item : await this.#inspect(item));
    }
    return items;
  }

  async #inspect({ id, path }: Item): Promise<Item> {
    const { apps, readArchive } = this.#deps;
    try {
      const { token, ...selected } = await apps.selectPackage(await readArchive(path));
      // The user may take their time, so the package is staged again for the installation.
      await apps.discardSelected(token);
      return { id, path, status: 'ready', package: selected };
    } catch (error) {
      return { id, path, status: 'failed', failure: toFailure(publicOperationError(error)) };
    }
  }

  /** Installs the chosen packages, and returns how each has ended. */
  async install(
    requestId: string,
    revision: number,
    chosen: readonly string[],
  ): Promise<OpenedBundle> {
    const session = this.#require(requestId, revision);
    if (this.#preparing) throw new AppsError('app-busy');
    session.phase = 'installing';
    this.#changed.emit();
    try {
      for (const item of session.items) {
        if (session.isStopping || !this.#isCurrent(session)) break;
        if (item.status !== 'ready' || !chosen.includes(item.id)) continue;
        const result = await this.#installItem(session, item);
        session.items = session.items.map((each) => (each === item ? result : each));
      }
      return toBundle(session);
    } finally {
      session.phase = 'select';
      if (session.isStopping) this.#deps.queue.finish(requestId);
      this.#changed.emit();
    }
  }

  async #installItem(session: Session, item: Item): Promise<Item> {
    const { apps } = this.#deps;
    try {
      const selected = await this.stageItem(session, item);
      const { operationId } = apps.installSelected(selected);
      const { state, error } = await this.#waitFor(operationId);
      if (state === 'succeeded') return { ...item, status: 'installed' };
      await apps.discardSelected(selected.token).catch(() => {});
      return { ...item, status: 'failed', failure: toFailure(error) };
    } catch (error) {
      return { ...item, status: 'failed', failure: toFailure(publicOperationError(error)) };
    }
  }

  /** Stages a package for its installation. Throws unless it is still the one that the user has seen. */
  async stageItem(session: Session, item: Item, signal?: AbortSignal): Promise<SelectedAppPackage> {
    const { apps, readArchive } = this.#deps;
    this.#assertCurrent(session);
    const archive = await readArchive(item.path, signal);
    this.#assertCurrent(session);
    const selected = await apps.selectPackage(archive);
    try {
      this.#assertCurrent(session);
      const { appId, archiveSha256 } = item.package ?? {};
      if (selected.appId !== appId || selected.archiveSha256 !== archiveSha256) {
        throw packageInvalid('合集内容已变化');
      }
      // It replaces only the version that the user was told about.
      if (selected.installedRevision === item.package?.installedRevision) return selected;
      throw new AppsError('installation-changed');
    } catch (error) {
      await apps.discardSelected(selected.token).catch(() => {});
      throw error;
    }
  }

  async #waitFor(operationId: string): Promise<Pick<AppOperation, 'state' | 'error'>> {
    const { apps } = this.#deps;
    for (;;) {
      let stop: Dispose = () => {};
      const changed = new Promise<void>((resolve) => (stop = apps.onChanged(resolve)));
      try {
        const operation = apps.getOperation(operationId);
        if (!operation) return { state: 'failed' };
        if (operation.state !== 'queued' && operation.state !== 'running') return operation;
        await changed;
      } finally {
        stop();
      }
    }
  }

  /** Forgets the packages. During an installation, that ends after the current one. */
  close(requestId: string): void {
    const session = this.#session;
    if (session?.request.id === requestId && session.phase === 'installing') {
      session.isStopping = true;
      return;
    }
    this.#deps.queue.finish(requestId);
  }

  #require(requestId: string, revision: number): Session {
    const session = this.#session;
    if (session?.phase === 'installing') throw new AppsError('app-busy');
    const isShown = session?.request.id === requestId && session.revision === revision;
    if (!isShown) throw new AppsError('install-expired');
    this.#assertCurrent(session);
    return session;
  }

  #isCurrent({ request, host }: Session): boolean {
    const { queue, readHost } = this.#deps;
    return !this.#isDisposed && queue.getSnapshot() === request && readHost() === host;
  }

  #assertCurrent(session: Session): void {
    if (!this.#isCurrent(session)) throw new AppsError('install-expired');
  }
}

function toBundle({ request, items, phase, revision }: Session): OpenedBundle {
  const shown = items.map(({ path: _path, ...item }) => item);
  return { requestId: request.id, items: shown, phase, revision };
}

const failures: Readonly<Record<string, PackageFailure>> = {
  'app-incompatible': 'incompatible',
  'app-protected': 'protected',
  'app-package-protected': 'protected',
  'app-package-conflict': 'changed',
  'installation-changed': 'changed',
  'app-package-invalid': 'invalid',
};

const toFailure = (code: string | undefined): PackageFailure => failures[code ?? ''] ?? 'failed';
