import type { PageShell } from '#platform/shell/api.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import {
  DESKTOP_API_ACCESS_CHANNEL,
  getDesktopApiDocumentIdentity,
} from '#shared/desktop-api/access.ts';

/** What the exposure needs of a page's global scope. */
interface PageScope extends Pick<EventTarget, 'addEventListener'> {
  readonly top: unknown;
  readonly location: Pick<Location, 'pathname'>;
  readonly shell: Pick<PageShell, 'invokeSync'>;
}

/**
 * Defines the global `desktopApi` if the main process grants this document access. Once the page is hidden
 * for good, the callbacks that `factory` added to the revocation set run, and every member throws.
 */
export function exposeDesktopApi(
  factory: (revocations: Set<Dispose>) => object,
  scope: PageScope = window,
): void {
  const revocations = new Set<Dispose>();
  const expose = (value: unknown): void => {
    Object.defineProperty(scope, 'desktopApi', { value });
  };
  const access = probeAccess(scope);
  if (access === 'unrestricted') {
    expose(factory(revocations));
    return;
  }
  let documentIdentity = getDesktopApiDocumentIdentity(scope.location.pathname);
  if (access !== 'allowed' || scope.top !== scope || !documentIdentity) return;

  const revoke = (): void => {
    documentIdentity = undefined;
    for (const callback of revocations) callback();
    revocations.clear();
  };
  scope.addEventListener('pagehide', revoke, { once: true });
  expose(gate(factory(revocations), () => documentIdentity !== undefined));
}

function probeAccess({ shell }: PageScope): unknown {
  try {
    return shell.invokeSync(DESKTOP_API_ACCESS_CHANNEL);
  } catch {
    // A refused probe means no access. The rest of the page must still load.
    return undefined;
  }
}

/** Returns a copy of `value` in which every function checks the access first. */
function gate(value: unknown, isAllowed: () => boolean): unknown {
  if (typeof value === 'function') {
    return (...args: unknown[]): unknown => {
      if (!isAllowed()) throw new Error('desktopApi access denied');
      return value(...args);
    };
  }
  if (typeof value !== 'object' || value === null) return value;
  if (Array.isArray(value)) return Object.freeze(value.map((item) => gate(item, isAllowed)));
  const members = Object.entries(value).map(([name, member]) => [name, gate(member, isAllowed)]);
  return Object.freeze(Object.fromEntries(members));
}
