import {
  assertLocalIdentityScope,
  captureLocalIdentityScope,
  runWithChatIdentityScope,
} from '#main/auth/identity/scope.ts';
import { CodedError } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { IS_LOCAL_IDENTITY_PHASE1A } from '#shared/identity-phase.ts';
import type { BrowserTaskSource } from '../cloud/task-source.ts';
import type { InAppBrowserTab } from '../tabs/tab-record.ts';

/** The identity under which a page was opened. */
export interface PageIdentityLease {
  readonly scope: LocalIdentityScope;
  /** Throws once that identity is no longer active. */
  assertCurrent(): void;
}

export function capturePageIdentityLease(): PageIdentityLease {
  const scope = captureLocalIdentityScope();
  return { scope, assertCurrent: () => assertLocalIdentityScope(scope) };
}

/** Runs the work of pages under the identity that opened them. */
export class PageIdentities {
  readonly #leases = new WeakMap<InAppBrowserTab, PageIdentityLease>();
  readonly #sources = new WeakMap<InAppBrowserTab, BrowserTaskSource>();

  bind(tab: InAppBrowserTab, lease: PageIdentityLease, source?: BrowserTaskSource): void {
    this.#leases.set(tab, lease);
    if (source) this.#sources.set(tab, source);
  }

  leaseOf(tab: InAppBrowserTab): PageIdentityLease | undefined {
    return this.#leases.get(tab);
  }

  sourceOf(tab: InAppBrowserTab): BrowserTaskSource | undefined {
    return this.#sources.get(tab);
  }

  /** Throws if the identity or the cloud task of the page is no longer current. */
  runWithPageIdentity<Result>(tab: InAppBrowserTab, work: () => Result): Result {
    if ('cloudSource' in tab) {
      const source = this.#sources.get(tab);
      if (!source) {
        throw new CodedError('BROWSER_SOURCE_UNAVAILABLE', {
          message: 'Browser cloud source is unavailable',
        });
      }
      source.assertCurrent();
    }
    const lease = this.#leases.get(tab);
    if (lease) {
      lease.assertCurrent();
      return runWithChatIdentityScope(lease.scope, work);
    }
    if (!IS_LOCAL_IDENTITY_PHASE1A) return work();
    throw new CodedError('BROWSER_IDENTITY_LEASE_UNAVAILABLE', {
      message: 'Browser page identity lease is unavailable',
    });
  }
}
