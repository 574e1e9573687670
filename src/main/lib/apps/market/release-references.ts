import { randomUUID } from 'node:crypto';
import type { NkappPackageManagementService } from '../packages/management/package-management.ts';
import type { AppPackageDownloader, AppRelease } from './market-ports.ts';
import { AppsError } from './public-error.ts';

const referenceTtlMs = 15 * 60_000;

/** Binds a later installation to the release that the user has seen. */
interface ReleaseReference {
  readonly packages: NkappPackageManagementService;
  readonly downloader: AppPackageDownloader;
  readonly appId: string;
  readonly release: AppRelease;
  /** The installation for which the release was offered, by its operation. */
  readonly replaces: string | undefined;
}

/** The releases that pages have been shown. They install one by its reference, which expires. */
export class ReleaseReferences {
  readonly #now: () => number;
  readonly #references = new Map<string, ReleaseReference & { readonly expiresAt: number }>();

  constructor(now: () => number) {
    this.#now = now;
  }

  add(reference: ReleaseReference): string {
    this.dropExpired();
    const id = randomUUID();
    this.#references.set(id, { ...reference, expiresAt: this.#now() + referenceTtlMs });
    return id;
  }

  /** Throws unless the reference is one to a release of the application. */
  require(id: string, appId: string): ReleaseReference {
    this.dropExpired();
    const reference = this.#references.get(id);
    if (reference?.appId !== appId) throw new AppsError('release-expired');
    return reference;
  }

  delete(id: string): void {
    this.#references.delete(id);
  }

  /** Drops the references that were made for other installed applications. */
  keepOnly(packages: NkappPackageManagementService | undefined): void {
    for (const [id, reference] of this.#references) {
      if (reference.packages !== packages) this.#references.delete(id);
    }
  }

  dropExpired(): void {
    const now = this.#now();
    for (const [id, { expiresAt }] of this.#references) {
      if (expiresAt <= now) this.#references.delete(id);
    }
  }
}
